#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// Every REST request comes in here. Renderers, statistics, distinct values, analytic queries, dynamic layers and
// questions for a layer's updates go on to the map service, all else to its route.
HRESULT EnterRESTRequest(GraphicOrvane& service, const RestRequest& request, RestResponse& response);

}  // namespace orvane
