#pragma once

#include "assets3d/converted_models.h"
#include "layer/edit_call.h"

// The "assetMaps" of applyEdits.
namespace orvane {

// Gives each feature that the list names the model that its asset maps make up, in place of the one before; adds and
// updates are alike. Without `mayReplace` a feature that has a model keeps it. Single asset maps and features fail
// alone, whatever rollbackOnFailure says. A failure of the call leaves nothing written.
EditOutcome ApplyAssetMapsEdits(const GraphicFeatureLayer& layer, IJSONArray* edits, bool mayReplace,
                                const EditOptions& options, ConvertedModels& models);

}  // namespace orvane
