#pragma once

#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// Sets fields of all rows that match, in one edit; with "async" as a job.
HRESULT HandleREST_CalculateOperation(ServiceCall& call);

}  // namespace orvane
