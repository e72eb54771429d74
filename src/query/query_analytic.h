#pragma once

#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// Only requests with "async" come here, and become a job; the map service answers the others.
HRESULT HandleREST_QueryAnalyticOperation(ServiceCall& call);

}  // namespace orvane
