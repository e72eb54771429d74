#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

HRESULT HandleREST_ApplyEditsOperation(RestCall& call);
HRESULT HandleREST_ApplyEditsRootLevelOperation(RestCall& call);

HRESULT HandleREST_AddFeaturesOperation(RestCall& call);
HRESULT HandleREST_UpdateFeaturesOperation(RestCall& call);
HRESULT HandleREST_DeleteFeaturesOperation(RestCall& call);

}  // namespace orvane
