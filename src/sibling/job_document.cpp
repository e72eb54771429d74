#include "base/time.h"
#include "json/writer.h"
#include "request/jobs.h"
#include "sibling/operation.h"

namespace orvane {
namespace {

constexpr int32_t kServerError = 500;

void WriteError(const JobOutcome& outcome, std::string_view description, JSONWriter& writer) {
  if (outcome.error) return writer.Write(c_error, outcome.error.Get());
  writer.StartObject(c_error);
  writer.Write(c_code, kServerError);
  writer.Write(c_description, description);
  writer.EndObject();
}

}  // namespace

void AnswerJobDocument(SiblingCall& call, std::string_view tools) {
  const MethodLog log = call.server.LogOf("HandleREST_JobResource");
  log.Begin("Begin Job Resource");
  const JobInfo job = FindJob(call, log.Method());
  JobOutcome outcome = OutcomeOf(job, NowMoment());
  // Here an empty answer is a result too: a version without differences.
  if (job.status == JobStatus::Succeeded) outcome.state = JobState::Completed;

  JSONWriter writer;
  writer.StartObject();
  if (outcome.result) outcome.result->WriteContent(&writer);
  writer.Write(c_status, StateText(outcome.state));
  writer.Write(c_submissionTime, job.submitted);
  writer.Write(c_lastUpdatedTime, outcome.lastUpdated);
  if (outcome.state == JobState::InProgress && job.percent >= 0) {
    writer.Write(c_percentComplete, job.percent);
    writer.Write(c_progressMessage, job.progress);
  }
  if (outcome.state == JobState::Failed)
    WriteError(outcome, Format("%s service error (%s).", tools, job.error), writer);
  writer.EndObject();
  log.Trace("End Job Resource");
  AnswerDocument(call.response, writer);
}

}  // namespace orvane
