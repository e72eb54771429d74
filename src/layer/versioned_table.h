#pragma once

#include "com/date.h"
#include "geodatabase/table.h"
#include "module/platform.h"

// A layer's table in the version and at the moment that a request names.
namespace orvane {

class GraphicFeatureLayer;

// The layer's table in a version (empty: the published one) at a moment (negative: now). What the data does not offer
// is ignored with a trace line under `method`. A past state is an object of its own, which no other reader sees.
ComPtr<ITable> GetTableInVersionAndMoment(const GraphicFeatureLayer& layer, std::string_view method,
                                          std::string_view version, Moment moment);

}  // namespace orvane
