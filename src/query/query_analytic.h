#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// Only requests with "async" come here, and become a job; the map service answers the others.
HRESULT HandleREST_QueryAnalyticOperation(RestCall& call);

}  // namespace orvane
