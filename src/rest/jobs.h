#pragma once

#include "host/jobs.h"
#include "module/platform.h"
#include "service/service_call.h"

// The jobs of the feature service.
namespace orvane {

// In the result and the status of an append that did not store all its rows.
inline constexpr char kLeftOutCount[] = "leftOutCount", kLeftOutReason[] = "leftOutReason";

// Submits the request as a job and answers {"statusUrl"}; its operation must have a row in the table of kinds. The job
// runs on a service whose `inProcess` is set.
HRESULT ProcessAsyncOperation(ServiceCall& call, bool onlyReads = false);

void HandleREST_JobResource(ServiceCall& call);

// What a client that polls is told at the moment `now`.
ComPtr<IJSONObject> JobStatusDocument(const JobInfo& job, Moment now);

}  // namespace orvane
