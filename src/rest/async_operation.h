#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// The numbers are stable.
enum class AsyncOperationType : uint32_t { Calculate = 4, ApplyEdits = 5, QueryAnalytic = 6, Append = 7 };

// Submits the request as a job and answers {"statusUrl"}. The job runs the same operation with the same caller, without
// "async", on a service whose `inProcess` is set; what the handler answers there is the job's result. Authorise first.
// A negative id stands for the service as a whole.
HRESULT ProcessAsyncOperation(RestCall& call, AsyncOperationType type, int32_t layerId = -1);

}  // namespace orvane
