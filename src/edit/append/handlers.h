#pragma once

#include "module/platform.h"
#include "service/service_call.h"

// An append is always a job: a client's request is authorised and submitted, and inside the job these do the work.
namespace orvane {

HRESULT HandleREST_AppendOperation(ServiceCall& call);
HRESULT HandleREST_AppendRootLevelOperation(ServiceCall& call);

}  // namespace orvane
