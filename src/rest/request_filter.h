#pragma once

#include "map/query_parameters.h"
#include "module/platform.h"

// From the parameters of a request to the filter that chooses its rows.
namespace orvane {

class GraphicFeatureLayer;

// The filter of a layer's query: the criteria, full text and time among them, with the geometry buffered by "distance";
// then distinct, fields, output reference, order and page. Condition and order name published fields only.
QueryFilter SetupQueryFilter(const QueryParameters& parameters, bool geoJsonOutput, const GraphicFeatureLayer& layer,
                             int32_t maxRecordCount);

// The criteria alone, for an edit. It refuses a time that a query of that layer would ignore.
QueryFilter SetupEditFilter(const RowCriteria& criteria, const GraphicFeatureLayer& layer);

}  // namespace orvane
