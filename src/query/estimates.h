#pragma once

#include "module/platform.h"
#include "service/service_call.h"

// Counts and extents from what the store has recorded, without a query.
namespace orvane {

// Of the layer in the path, as a count or an extent answer.
HRESULT HandleREST_GetEstimates(ServiceCall& call);
// Of "layers", else of all. Those that cannot estimate are left out.
HRESULT HandleREST_GetEstimatesFromService(ServiceCall& call);

}  // namespace orvane
