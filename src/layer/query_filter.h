#pragma once

#include "geodatabase/filter.h"
#include "geometry/projection.h"
#include "module/platform.h"

// Pieces of a filter that depend on the layer: its order, its fields and the datum transformation.
namespace orvane {

class GraphicFeatureLayer;

// Published fields, each with or without ASC or DESC, as QueryFilter::orderBy takes them. Anything else is
// E_INVALIDARG with "Invalid value for parameter: orderByFields."
String PrepareOrderBy(const GraphicFeatureLayer& layer, std::string_view orderByFields);

// Whether the list between commas names the field, case ignored. "*" names none.
bool IsInSubFields(std::string_view subFields, std::string_view name);

// Which reference of a filter counts when it has both.
enum class PreferReference { OfOutput, OfGeometry };
// Gives it, and then the other too, the datum transformation to the layer's: `given` (may be null), else the map's.
// Nothing happens for a table or a filter without a reference.
void SetupGeoTransformation(const GraphicFeatureLayer& layer, PreferReference prefer, IGeoTransformation* given,
                            QueryFilter& filter);
// The same for one reference; nothing happens when it is null or unknown.
void SetupGeoTransformation(const GraphicFeatureLayer& layer, IGeoTransformation* given,
                            ComPtr<ISpatialReference>& reference);

}  // namespace orvane
