#pragma once

#include "module/platform.h"
#include "service/service_call.h"

// What the data of "layers", else of all layers and tables, may hold.
namespace orvane {

// Each domain once, in the place of its first use.
HRESULT HandleREST_QueryDomainsOperation(ServiceCall& call);
// The combinations of values that field groups allow, as JSON or PBF.
HRESULT HandleREST_QueryContingentValuesOperation(ServiceCall& call);
// The definitions of the datasets, as far as the service publishes them.
HRESULT HandleREST_QueryDataElements(ServiceCall& call);

}  // namespace orvane
