#pragma once

#include <string_view>

#include "layer/edit_call.h"

namespace orvane {

// Runs "UPDATE t SET a = ..., b = ... [WHERE ...]" over the published fields, row by row; an assignment sees what those
// before it gave. Only rows that the user may update are met, so the statement needs no ownership clause, and it must
// not set the tracking fields, which the store fills. Gives rowCount and editMoment; the first row that fails ends it.
// `chosen` has the criteria beside the condition. As with a delete, the layer's definition holds unless rows are named
// by id and the service does not enforce it.
void Calculate(const GraphicFeatureLayer& layer, std::string_view updateStatement, const QueryFilter& chosen,
               const EditOptions& options, EditOutcome& outcome);

}  // namespace orvane
