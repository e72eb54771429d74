/*
 * Hands a REST call over as a job, answers with the address for its status, and later turns the
 * stored job into what the client is told. A status call finds the job by its id, and OutcomeOf
 * maps its status and texts to a state, a result and an error.
 */
#include "request/jobs.h"

#include "base/enum_values.h"
#include "host/environment.h"
#include "module/log.h"
#include "request/answers.h"

namespace orvane {
namespace {

constexpr const char* kStateTexts[] = {"Pending", "InProgress", "Completed", "Failed"};
// The texts stand in the order of JobState's values. This checks their number but not their order.
static_assert(std::size(kStateTexts) == ValueCount<JobState>());

JobState StateOf(JobStatus status) {
  // Relies on the order of JobStatus: what comes before Executing is waiting, and what comes after
  // it is finished, with Succeeded as the single good end.
  if (status < JobStatus::Executing) return JobState::Pending;
  if (status == JobStatus::Executing) return JobState::InProgress;
  return status == JobStatus::Succeeded ? JobState::Completed : JobState::Failed;
}

// Null for a text that is no object, or an empty one.
ComPtr<IJSONObject> ObjectOf(std::string_view text) {
  ComPtr<IJSONObject> object = TryParseJSON(text);
  return object && object->Count() > 0 ? object : nullptr;
}

}  // namespace

SubmittedJob SubmitAsJob(const RestCall& call, bool onlyReads) {
  const String server = Property<String>(GetServerEnvironment(), kExtensionTypeKey).value_or("");
  SubmittedJob job;
  job.id = SubmitJob({.extension = server,
                      .operation = call.route.operation,
                      .resource = String(call.request.resource),
                      .input = String(call.request.input),
                      .capabilities = String(call.request.capabilities),
                      .onlyReads = onlyReads || call.route.rule.callers == Callers::Readers});
  job.statusUrl = Format("%s/jobs/%s", ServiceUrl(server), job.id);
  return job;
}

void AnswerWithJob(RestCall& call, std::string_view method, int32_t logCode, bool onlyReads) {
  const SubmittedJob job = SubmitAsJob(call, onlyReads);
  LogMessage(kLogSummary, method, logCode, "JobID: %s. jobURL: %s", job.id, job.statusUrl);
  const auto answer = MakeJSONObject();
  answer->Put(c_statusUrl, job.statusUrl);
  AnswerDocument(call.response, answer);
}

JobInfo FindJob(RestCall& call, std::string_view method, const Work<void(std::string_view operation)>& judgeCaller) {
  const std::string_view id = ResourceId(call, "jobs");
  std::optional<JobInfo> job;
  if (const HRESULT read = GuardedOut(&job, [&] { return GetJob(id); }); Failed(read)) Ignore(LogFailure(read, method));
  // Runs even when no job was found, with an empty operation, so the caller is judged before the
  // answer tells whether the id exists.
  if (judgeCaller) judgeCaller(job ? job->request.operation : "");
  if (!job) Fail(AnswerError(call.response, 403, id.empty() ? "Missing job id." : "Error while obtaining job status."));
  return std::move(*job);
}

const char* StateText(JobState state) { return kStateTexts[static_cast<size_t>(state)]; }

JobOutcome OutcomeOf(const JobInfo& job, Moment now) {
  JobOutcome outcome{.state = StateOf(job.status),
                     .lastUpdated = job.status == JobStatus::Succeeded ? job.updated : now};
  if (outcome.state == JobState::Completed) {
    outcome.result = ObjectOf(job.result);
    // A job that succeeded without a usable result, such as {}, is told as failed. The next test
    // is no "else", so its error text is still read.
    if (!outcome.result) outcome.state = JobState::Failed;
  }
  if (outcome.state == JobState::Failed) {
    outcome.result = ObjectOf(job.result);
    outcome.error = ObjectOf(job.error);
  }
  return outcome;
}

}  // namespace orvane
