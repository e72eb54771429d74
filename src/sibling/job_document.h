#pragma once

#include "request/jobs.h"
#include "sibling/method_log.h"

namespace orvane {

// Answers jobs/*: the members of the result, "status", "submissionTime", "lastUpdatedTime", the progress of a job
// that tells it, and of a failed job "error". `tools` names the server where a job has failed without an error
// document: "Validation Tools".
void AnswerJobDocument(RestCall& call, const MethodLog& log, std::string_view tools);

}  // namespace orvane
