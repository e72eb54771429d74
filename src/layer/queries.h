#pragma once

#include <vector>

#include "layer/data_objects.h"
#include "layer/query_preparation.h"

// The reads of one layer. Each runs PrepareQuery, and fails when a row cannot be read.
namespace orvane {

// E_OPERATION_NOT_SUPPORTED for a table that its network keeps to itself.
HRESULT RequireQueries(const GraphicFeatureLayer& layer);

// A recycling cursor over the filter's sub-fields. It gives one row beyond the filter's page, which tells that more is
// left. Shapes come in the filter's output reference, or else in the map's; `outputReference`, which may be null, is
// told which, and is null for a table.
HRESULT QueryCursor(const GraphicFeatureLayer& layer, LayerQuery query, ICursor** cursor,
                    ISpatialReference** outputReference = nullptr);

// The same rows as objects. The filter's sub-fields and time reference take the place of those in `options`.
HRESULT Query(const GraphicFeatureLayer& layer, LayerQuery query, DataObjectOptions options, DataObjects* objects,
              bool* exceededTransferLimit);

// A page is ignored; with `distinct` the different values of the sub-fields are counted. The lone condition
// "9999=9999" asks for an estimate, which plain data without restrictions answers at once.
HRESULT GetCount(const GraphicFeatureLayer& layer, const LayerQuery& query, int64_t* count);

// In the filter's order; without a page, all of them.
HRESULT QueryIDs(const GraphicFeatureLayer& layer, LayerQuery query, std::vector<int64_t>* ids,
                 bool* exceededTransferLimit);

// Round the features that have a shape, which `count` counts unless it is null; in the filter's output reference, else
// in the data's.
HRESULT QueryExtent(const GraphicFeatureLayer& layer, LayerQuery query, int64_t* count, Envelope* extent);

// For all rows that the user sees: from the data's statistics where these speak of no others, else from the rows.
// Either may be null.
HRESULT EstimateRows(const GraphicFeatureLayer& layer, const String& userName, int64_t* count, Envelope* extent);

// The ids of the rows that it selects, in its order and with its page.
HRESULT SearchIds(const GraphicFeatureLayer& layer, const PreparedQuery& prepared, std::vector<int64_t>* ids);
// The same for a filter that was made from its own.
HRESULT SearchIds(const GraphicFeatureLayer& layer, ITable* table, QueryFilter filter, std::vector<int64_t>* ids);

// Those of `ids` that exist and that the user may touch under `rules`.
HRESULT FilterAccessibleIds(const GraphicFeatureLayer& layer, const LayerRequest& request, const QueryRules& rules,
                            const IdSet& ids, IdSet* accessible);

}  // namespace orvane
