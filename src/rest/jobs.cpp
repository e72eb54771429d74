#include "rest/jobs.h"

#include "base/time.h"
#include "json/vocabulary.h"
#include "request/answers.h"
#include "request/jobs.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kRecordCount[] = "recordCount";
constexpr char kResultUrl[] = "resultUrl";

void CopyEditMoment(IJSONObject* result, IJSONObject* document) {
  if (const auto moment = Member<int64_t>(result, "editMoment")) document->Put("editMoment", *moment);
}

// The members that depend on the operation; `result` is null unless the job is completed.
using AddResult = void (*)(IJSONObject* result, IJSONObject* document);

void AddWholeResult(IJSONObject* result, IJSONObject* document) {
  String key;
  Variant value;
  for (int32_t i = 0; result && result->GetAt(i, &key, &value) == S_OK; ++i) {
    if (key != c_status && key != kResultUrl) document->Put(key, value);
  }
  if (const auto url = Member<String>(result, kResultUrl)) document->Put(kResultUrl, *url);
}

void AddAppended(IJSONObject* result, IJSONObject* document) {
  document->Put(kRecordCount, Member<int64_t>(result, kRecordCount).value_or(0));
  if (const auto name = Member<String>(result, "layerName"); name && !name->empty()) document->Put("layerName", *name);
  if (const auto count = Member<int64_t>(result, kLeftOutCount)) document->Put(kLeftOutCount, *count);
  if (const auto reason = Member<String>(result, kLeftOutReason)) document->Put(kLeftOutReason, *reason);
  CopyEditMoment(result, document);
}

void AddCalculated(IJSONObject* result, IJSONObject* document) {
  const int64_t count = Member<int64_t>(result, "updatedFeatureCount").value_or(0);
  if (result) document->Put("updatedFeatureCount", count);
  document->Put(kRecordCount, count);
  CopyEditMoment(result, document);
}

struct JobKind {
  const char* operation;
  int32_t logCode;
  AddResult addResult = AddWholeResult;
  // Its progress begins with the number of records that it has come to.
  bool countsRecords = false;
  // Until it is completed, it names the replica in place of a result.
  bool isOfReplicas = false;
};

constexpr JobKind OfReplicas(const char* operation, int32_t logCode) {
  return {.operation = operation, .logCode = logCode, .isOfReplicas = true};
}

constexpr JobKind kJobKinds[] = {
    {"applyEdits", LogCode::ApplyEditsJob},
    {"queryAnalytic", LogCode::QueryAnalyticJob},
    {"append", LogCode::AppendJob, AddAppended, true},
    {"calculate", LogCode::CalculateJob, AddCalculated},
    OfReplicas("createReplica", LogCode::CreateReplicaJob),
    OfReplicas("synchronizeReplica", LogCode::SynchronizeReplicaJob),
    OfReplicas("extractChanges", LogCode::ExtractChangesJob),
};

const JobKind* FindKind(std::string_view operation) {
  const auto found =
      std::ranges::find_if(kJobKinds, [&](auto& kind) { return EqualNoCase(kind.operation, operation); });
  return found == std::end(kJobKinds) ? nullptr : found;
}

void AddPendingReplica(const JobInfo& job, IJSONObject* document) {
  ComPtr<IJSONObject> input;
  if (Failed(ParseJSON(job.request.input, input.Out()))) ClearErrorInfo();
  document->Put(kResultUrl, "");
  document->Put("replicaName", Member<String>(input, "replicaName").value_or(""));
}

// For a job that has failed without an answer.
ComPtr<IJSONObject> ErrorOf(const JobInfo& job) {
  const JobKind* kind = FindKind(job.request.operation);
  ComPtr<IJSONObject> error = MakeJSONObject();
  error->Put(c_code, 408);
  error->Put(c_description, kind && kind->isOfReplicas ? "Brevlin service error." : "Calverd service error.");
  // The worker's own words, which may be that the edits of an interrupted job were saved.
  if (ComPtr<IJSONArray> details; !job.error.empty() && Succeeded(error->AddArray(c_details, details.Out()))) {
    details->Put(job.error);
  }
  return error;
}

}  // namespace

HRESULT ProcessAsyncOperation(ServiceCall& call) {
  const JobKind* kind = FindKind(call.route.operation);
  return kind ? AnswerWithJob(call, "AsyncHelper::ProcessRequest", kind->logCode) : E_INVALIDARG;
}

ComPtr<IJSONObject> JobStatusDocument(const JobInfo& job, Moment now) {
  const JobOutcome outcome = OutcomeOf(job, now);
  ComPtr<IJSONObject> document = MakeJSONObject();
  if (const JobKind* kind = FindKind(job.request.operation)) {
    kind->addResult(outcome.result, document);
    if (kind->isOfReplicas && !outcome.result) AddPendingReplica(job, document);
    if (kind->countsRecords && outcome.state == JobState::InProgress) {
      document->Put(kRecordCount, LeadingInteger(job.progress));
    }
  }
  document->Put(c_submissionTime, job.submitted);
  document->Put(c_lastUpdatedTime, outcome.lastUpdated);
  document->Put(c_status, StateText(outcome.state));
  if (outcome.state == JobState::Failed) document->Put(c_error, outcome.error ? outcome.error : ErrorOf(job));
  return document;
}

HRESULT HandleREST_JobResource(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_JobResource");
  JobInfo job;
  const HRESULT found = FindJob(call, "AsyncHelper::GetJobStatus", &job);
  // Who may poll no job must not learn which ones there are.
  const RestResponse notFound = std::exchange(call.response, {});
  RETURN_IF_FAILED(AuthorizePoll(call, job.request.operation));
  call.response = notFound;
  RETURN_IF_FAILED(found);
  return AnswerDocument(call.response, JobStatusDocument(job, NowMoment()));
}

}  // namespace orvane
