#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// Sets fields of all rows that match, in one edit; with "async" as a job.
HRESULT HandleREST_CalculateOperation(RestCall& call);

}  // namespace orvane
