#pragma once

#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// The features, ids, count or extent of what one layer's rows match, as JSON, GeoJSON or PBF.
HRESULT HandleREST_QueryOperation(ServiceCall& call);
HRESULT HandleREST_Query3DOperation(ServiceCall& call);

}  // namespace orvane
