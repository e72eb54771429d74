#pragma once

#include "host/rest.h"
#include "module/platform.h"

// Counts and extents from what the store has recorded, without a query.
namespace orvane {

// Of the layer in the path, as a count or an extent answer.
HRESULT HandleREST_GetEstimates(RestCall& call);
// Of "layers", else of all. Those that cannot estimate are left out.
HRESULT HandleREST_GetEstimatesFromService(RestCall& call);

}  // namespace orvane
