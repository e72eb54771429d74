#pragma once

#include "host/jobs.h"
#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

HRESULT HandleREST_JobResource(RestCall& call);

// What a client that polls is told at the moment `now`.
ComPtr<IJSONObject> JobStatusDocument(const JobInfo& job, Moment now);

}  // namespace orvane
