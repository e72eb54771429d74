#pragma once

#include <map>

#include "geodatabase/filter.h"
#include "geometry/projection.h"
#include "module/platform.h"

namespace kelvo {
struct IJSONObject;
}

namespace orvane {

class GraphicFeatureLayer;
struct ZRNRestParameters;

// The filter of a layer's query or deleteFeatures, from parameters that were read: condition, ids, geometry (buffered
// by "distance"), time, distinct, fields, output reference, order and page. `fallback` (the service's reference, may be
// null) stands in for a missing inSR or outSR. Condition and order name published fields only.
HRESULT SetupQueryFilter(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer,
                         ISpatialReference* fallback, int32_t maxRecordCount, IQueryFilter** filter);

// Published fields, each with or without ASC or DESC, as QueryFilter::orderBy takes them. Anything else is
// E_INVALIDARG with "Invalid value for parameter: orderByFields."
HRESULT PrepareOrderBy(const GraphicFeatureLayer& layer, std::string_view orderByFields, String* order);

// Whether the list between commas names the field, case ignored. "*" names none.
bool IsInSubFields(std::string_view subFields, std::string_view name);

struct LayerDefinition {
  // Neither is checked yet, since that takes the layer: see PrepareQuery and GetSubFieldsList.
  String where;
  String outFields = "*";
};
struct LayerDefinitions {
  // The first definition of a layer counts.
  std::map<int32_t, LayerDefinition> byLayer;
  // Of all that were met.
  int32_t count = 0;
};
// "layerDefs", else "layerDefinitions": {"0": "a=1"}, [{"layerId", "where", "outFields"}] or "0:a=1;2:b=2". Absent is
// S_OK; a condition that is no text E_INVALIDARG.
HRESULT ParseLayerDefs(IJSONObject* input, LayerDefinitions* definitions);

// Which reference of a filter counts when it has both.
enum class PreferReference { OfOutput, OfGeometry };
// Puts the transformation between the layer's datum and the filter's in force while `scope` lives: `given` (may be
// null), else the map's. Nothing happens for a table or a filter without a reference.
HRESULT SetupGeoTransformation(const GraphicFeatureLayer& layer, const QueryFilter& filter, PreferReference prefer,
                               IGeoTransformation* given, DatumScope* scope);
// The same between two references; nothing happens when one is null or unknown.
HRESULT SetupGeoTransformation(const GraphicFeatureLayer& layer, ISpatialReference* from, ISpatialReference* to,
                               IGeoTransformation* given, DatumScope* scope);

}  // namespace orvane
