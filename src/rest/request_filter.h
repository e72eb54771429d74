#pragma once

#include "geodatabase/filter.h"
#include "module/platform.h"

// From the parameters of a request to the filter that chooses its rows.
namespace orvane {

class GraphicFeatureLayer;
struct ZRNRestParameters;

// The filter of a layer's query or deleteFeatures, from parameters that were read: condition, ids, geometry (buffered
// by "distance"), time, full text, distinct, fields, output reference, order and page. `fallback` (the service's
// reference, may be null) stands in for a missing inSR or outSR. Condition and order name published fields only.
HRESULT SetupQueryFilter(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer,
                         ISpatialReference* fallback, int32_t maxRecordCount, IQueryFilter** filter);

// The same for an edit, which knows no page. It refuses a time that a query of that layer would ignore.
HRESULT SetupEditFilter(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer,
                        ISpatialReference* fallback, QueryFilter* filter);

// Only the geometry and its relation, for a request over several layers.
HRESULT SetupPlaceFilter(const ZRNRestParameters& parameters, ISpatialReference* fallback, QueryFilter* filter);

}  // namespace orvane
