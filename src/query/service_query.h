#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// Counts, ids or features of the layers that "layerDefs" names. The features of all share one limit.
HRESULT HandleREST_QueryFromServiceOperation(RestCall& call);

}  // namespace orvane
