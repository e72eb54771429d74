#pragma once

#include "layer/graphic_feature_layer.h"

// A layer's attachments and relationships.
namespace orvane {

void InitializeAttachmentInfo(GraphicFeatureLayer& layer);
void InitializeRelateInfos(GraphicFeatureLayer& layer);

// The first with that relationship id, or null. Its `relatedId` is the layer on the other side.
const RelateInfo* FindRelateInfo(const GraphicFeatureLayer& layer, int32_t relationshipId);

}  // namespace orvane
