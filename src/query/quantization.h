#pragma once

#include "geodatabase/filter.h"
#include "geometry/encoding.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;

// The grid that a request's "quantizationParameters" ask for, in the filter's output reference. A grid for viewing
// lies over the layer's extent unless the request has its own. E_QUANTIZATION_NOT_SUPPORTED for a layer that has none;
// every failure has its words.
Grid ReadQuantization(const GraphicFeatureLayer& layer, IJSONObject* parameters, const QueryFilter& filter);

}  // namespace orvane
