#pragma once

#include "layer/graphic_feature_layer.h"

namespace orvane {

// After the types: takes over the map's templates, then gives a default one to each place that has none.
void AddLayerTableTemplate(GraphicFeatureLayer& layer);

// A free copy of the map's layer whose templates hold published values only; made at the first call.
ComPtr<IMapLayer> GetFeatureLayer(GraphicFeatureLayer& layer);

}  // namespace orvane
