#pragma once

#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// Counts, ids or features of the layers that "layerDefs" names. The features of all share one limit.
HRESULT HandleREST_QueryFromServiceOperation(ServiceCall& call);

}  // namespace orvane
