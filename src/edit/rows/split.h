#pragma once

#include "layer/edit_call.h"
#include "module/table_edit.h"

namespace orvane {

// Cuts each feature along its geometry and fills the edit's `results`: the feature's own id, then those of the new
// pieces. A feature that is not there, or that the user may not update, keeps none. The first failure ends it.
void SplitFeatures(const GraphicFeatureLayer& layer, std::span<SplitEdit> splits, const EditOptions& options,
                   EditOutcome& outcome);

}  // namespace orvane
