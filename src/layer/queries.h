#pragma once

#include <vector>

#include "layer/data_objects.h"
#include "layer/query_preparation.h"

// The reads of one layer. Each runs PrepareQuery, and fails when a row cannot be read.
namespace orvane {

// E_OPERATION_NOT_SUPPORTED for a table that its network keeps to itself.
void RequireQueries(const GraphicFeatureLayer& layer);

// A recycling cursor over the filter's sub-fields. It gives one row beyond the filter's page, which tells that more is
// left. Shapes come in the filter's output reference. Where that is unknown it becomes the map's, and for a table null.
ComPtr<ICursor> QueryCursor(const GraphicFeatureLayer& layer, LayerQuery& query);

// The same rows as objects. The filter's sub-fields and time reference take the place of those in `options`.
DataObjects Query(const GraphicFeatureLayer& layer, LayerQuery query, DataObjectOptions options);

// A page is ignored; with `distinct` the different values of the sub-fields are counted. The lone condition
// "9999=9999" asks for an estimate, which plain data without restrictions answers at once.
int64_t GetCount(const GraphicFeatureLayer& layer, const LayerQuery& query);

struct IdPage {
  std::vector<int64_t> ids;
  bool exceeded = false;
};
// In the filter's order; without a page, all of them.
IdPage QueryIDs(const GraphicFeatureLayer& layer, LayerQuery query);

// Round the features that have a shape, which `count` counts unless it is null; in the filter's output reference, else
// in the data's.
Envelope QueryExtent(const GraphicFeatureLayer& layer, LayerQuery query, int64_t* count = nullptr);

// For all rows that the user sees: from the data's statistics where these speak of no others, else from the rows.
// Either may be null.
void EstimateRows(const GraphicFeatureLayer& layer, const String& userName, int64_t* count, Envelope* extent);

// The ids of the rows that it selects, in its order and with its page.
std::vector<int64_t> SearchIds(const GraphicFeatureLayer& layer, const PreparedQuery& prepared);
// The same for a filter that was made from its own.
std::vector<int64_t> SearchIds(const GraphicFeatureLayer& layer, ITable* table, QueryFilter filter);

// Those of `ids` that exist and that the user may touch under `rules`.
IdSet FilterAccessibleIds(const GraphicFeatureLayer& layer, const LayerRequest& request, const QueryRules& rules,
                          const IdSet& ids);

}  // namespace orvane
