#pragma once

#include "layer/graphic_feature_layer.h"

// A layer's tracking fields, and what callers may do with the rows of others.
namespace orvane {

struct LayerInit;

// After the fields and the time settings. E_FAIL when a tracking date is a time field and the two zones differ.
void InitializeEditorTrackingAndAccessControl(GraphicFeatureLayer& layer, const LayerInit& init);

// What users may do with the rows of other creators: everything, unless ownership is on and a creator is recorded.
bool AllowOthersToQuery(const GraphicFeatureLayer& layer);
bool AllowOthersToUpdate(const GraphicFeatureLayer& layer);
bool AllowOthersToDelete(const GraphicFeatureLayer& layer);

void PutEditorTrackingFieldsEditable(GraphicFeatureLayer& layer, bool editable);
// False when the map hides one of them.
bool HasAllEditorTrackingFields(const GraphicFeatureLayer& layer);

}  // namespace orvane
