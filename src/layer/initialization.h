#pragma once

#include "layer/graphic_feature_layer.h"

// Fills a layer's state from the map.
namespace orvane {

// What only the start of a layer needs; what it keeps stands in `layer.settings`.
struct LayerInit {
  IMapServer* mapServer = nullptr;
  // It gives id and name.
  IMapLayer* mapLayer = nullptr;
  // The service's zone for them; null for UTC.
  ITimeReference* editorTrackingTimeReference = nullptr;
  String editorTrackingTimeZone;
};

// Once for each object; neither reads rows. After a failure the object is of no use.
void InitByLayer(GraphicFeatureLayer& layer, const LayerInit& init);
// An attachment table is E_FAIL.
void InitByTable(GraphicFeatureLayer& table, const LayerInit& init);

}  // namespace orvane
