#pragma once

#include "host/rest.h"
#include "module/platform.h"

// An append is always a job: a client's request is authorised and submitted, and inside the job these do the work.
namespace orvane {

HRESULT HandleREST_AppendOperation(RestCall& call);
HRESULT HandleREST_AppendRootLevelOperation(RestCall& call);

}  // namespace orvane
