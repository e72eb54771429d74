#pragma once

#include "host/routes.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// What a REST handler of the feature service is handed. Its caller has passed the rule of the route.
using ServiceCall = ServerCall<GraphicOrvane>;

}  // namespace orvane
