#include "rest/job_resource.h"

#include "base/time.h"
#include "rest/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kRecordCount[] = "recordCount";
constexpr char kResultUrl[] = "resultUrl";

enum class JobState { Pending, InProgress, Completed, Failed };
constexpr const char* kStateTexts[] = {"Pending", "InProgress", "Completed", "Failed"};

JobState StateOf(JobStatus status) {
  if (status < JobStatus::Executing) return JobState::Pending;
  if (status == JobStatus::Executing) return JobState::InProgress;
  return status == JobStatus::Succeeded ? JobState::Completed : JobState::Failed;
}

// Null for a text that is no object, or an empty one.
ComPtr<IJSONObject> ObjectIn(std::string_view text) {
  ComPtr<IJSONObject> object;
  if (Failed(ParseJSON(text, object.Out()))) ClearErrorInfo();
  return object && object->Count() > 0 ? object : nullptr;
}

void CopyEditMoment(IJSONObject* result, IJSONObject* document) {
  if (const auto moment = Member<int64_t>(result, "editMoment")) document->Add("editMoment", *moment);
}

// The members that depend on the operation; `result` is null unless the job is completed.
using AddResult = void (*)(IJSONObject* result, IJSONObject* document);

void AddWholeResult(IJSONObject* result, IJSONObject* document) {
  String key;
  Variant value;
  for (int32_t i = 0; result && result->GetAt(i, &key, &value) == S_OK; ++i) {
    if (key != c_status && key != kResultUrl) document->Add(key, value);
  }
  if (const auto url = Member<String>(result, kResultUrl)) document->Add(kResultUrl, *url);
}

void AddAppended(IJSONObject* result, IJSONObject* document) {
  document->Add(kRecordCount, Member<int64_t>(result, kRecordCount).value_or(0));
  if (const auto name = Member<String>(result, "layerName"); name && !name->empty()) document->Add("layerName", *name);
  CopyEditMoment(result, document);
}

void AddCalculated(IJSONObject* result, IJSONObject* document) {
  const int64_t count = Member<int64_t>(result, "updatedFeatureCount").value_or(0);
  if (result) document->Add("updatedFeatureCount", count);
  document->Add(kRecordCount, count);
  CopyEditMoment(result, document);
}

constexpr std::pair<std::string_view, AddResult> kResults[] = {
    {"applyEdits", AddWholeResult},
    {"queryAnalytic", AddWholeResult},
    {"append", AddAppended},
    {"calculate", AddCalculated},
};

ComPtr<IJSONObject> ErrorOf(const JobInfo& job) {
  if (ComPtr<IJSONObject> answered = ObjectIn(job.error)) return answered;
  ComPtr<IJSONObject> error = MakeJSONObject();
  error->Add(c_code, 408);
  error->Add("description", "Calverd service error.");
  // The worker's own words, which may be that the edits of an interrupted job were saved.
  if (ComPtr<IJSONArray> details; !job.error.empty() && Succeeded(error->AddArray(c_details, details.Out()))) {
    details->Add(job.error);
  }
  return error;
}

}  // namespace

ComPtr<IJSONObject> JobStatusDocument(const JobInfo& job, Moment now) {
  JobState state = StateOf(job.status);
  const ComPtr<IJSONObject> result = state == JobState::Completed ? ObjectIn(job.result) : nullptr;
  if (state == JobState::Completed && !result) state = JobState::Failed;

  ComPtr<IJSONObject> document = MakeJSONObject();
  for (const auto& [operation, addResult] : kResults) {
    if (EqualNoCase(operation, job.request.operation)) addResult(result, document);
  }
  // The progress that an append reports begins with the number of records that it has come to.
  if (state == JobState::InProgress && EqualNoCase(job.request.operation, "append")) {
    document->Add(kRecordCount, LeadingInteger(job.progress));
  }
  document->Add("submissionTime", job.submitted);
  document->Add("lastUpdatedTime", job.status == JobStatus::Succeeded ? job.updated : now);
  document->Add(c_status, kStateTexts[static_cast<size_t>(state)]);
  if (state == JobState::Failed) document->Add(c_error, ErrorOf(job));
  return document;
}

HRESULT HandleREST_JobResource(RestCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_JobResource");
  const std::string_view id = ResourceId(call, "jobs");
  JobInfo job;
  const HRESULT found = GetJob(id, &job);
  if (Failed(found) && found != E_NOT_FOUND) LogFailure(found, "AsyncHelper::GetJobStatus");
  RETURN_IF_FAILED(AuthorizePoll(call, job.request.operation));
  if (id.empty()) return AnswerError(call.response, 403, "Missing job id.");
  if (Failed(found)) return AnswerError(call.response, 403, "Error while obtaining job status.");
  return AnswerDocument(call.response, JobStatusDocument(job, NowMoment()));
}

}  // namespace orvane
