#pragma once

#include <string_view>

#include "edit/rows/edit_source.h"
#include "layer/edit_call.h"

// Adds, updates and deletes. Without input every layer lets them pass; else one that cannot be edited refuses with
// E_OPERATION_NOT_SUPPORTED. Rows of other owners are out of reach where the layer says so, and so are rows outside
// the definition expression where the service enforces it during edits.
namespace orvane {

// Rows keep their global ids with useGlobalIds or useObjectIdsForAdds, which are E_FAIL on a layer without such a
// field. With rollbackOnFailure the rows behind the failed one have no result.
void Add(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options, EditOutcome& outcome);

// By object id, or with useGlobalIds by global id. Several inputs for one row take effect in their order.
void Update(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options, EditOutcome& outcome);

// All that the filter selects within the layer's definition expression and `definitionExpression`, or nothing; no
// results. Refused as a query is, also for want of criteria.
void Delete(const GraphicFeatureLayer& layer, std::string_view definitionExpression, QueryFilter filter,
            const EditOptions& options, EditOutcome& outcome);

// Condition, geometry, time and full text of `filter` (may be null) narrow the ids. An id that names no such row has no
// result.
void DeleteByID(const GraphicFeatureLayer& layer, std::span<const int64_t> ids, const QueryFilter* filter,
                const EditOptions& options, EditOutcome& outcome);

// A result for each text; a global id that names no row is a success. E_FAIL on a layer that does not support edits
// by global id.
void DeleteByGlobalID(const GraphicFeatureLayer& layer, std::span<const String> globalIds, const EditOptions& options,
                      EditOutcome& outcome);

}  // namespace orvane
