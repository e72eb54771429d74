#pragma once

#include "json/parameters.h"
#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// Counts, ids or features of the layers that "layerDefs" names. The features of all share one limit.
HRESULT HandleREST_QueryFromServiceOperation(ServiceCall& call);

struct ServiceQueryParameters;
extern const ParameterTable<ServiceQueryParameters> kServiceQueryParameters;

}  // namespace orvane
