#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// The features, ids, count or extent of what one layer's rows match, as JSON, GeoJSON or PBF.
HRESULT HandleREST_QueryOperation(RestCall& call);
HRESULT HandleREST_Query3DOperation(RestCall& call);

}  // namespace orvane
