#include "rest/jobs.h"

#include "base/time.h"
#include "host/environment.h"
#include "json/serialize.h"
#include "json/vocabulary.h"
#include "request/answers.h"
#include "request/jobs.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr int32_t kTimedOut = 408;
constexpr char kRecordCount[] = "recordCount";
constexpr char kResultUrl[] = "resultUrl";

void CopyEditMoment(IJSONObject* result, IJSONObject* document) {
  if (const auto moment = Member<int64_t>(result, "editMoment")) document->Put("editMoment", *moment);
}

// The members that depend on the operation.
using AddOwnMembers = void (*)(const JobInfo& job, const JobOutcome& outcome, IJSONObject* document);

void AddWholeResult(const JobInfo&, const JobOutcome& outcome, IJSONObject* document) {
  IJSONObject* const result = outcome.result;
  if (!result) return;
  for (auto& [key, node] : result->Members()) {
    if (key != c_status && key != kResultUrl) document->Put(key, node.Value());
  }
  if (const auto url = Member<String>(result, kResultUrl)) document->Put(kResultUrl, *url);
}

void AddAppended(const JobInfo& job, const JobOutcome& outcome, IJSONObject* document) {
  IJSONObject* const result = outcome.result;
  // Its progress begins with the number of records that it has come to.
  const int64_t soFar = outcome.state == JobState::InProgress ? LeadingInteger(job.progress) : 0;
  document->Put(kRecordCount, Member<int64_t>(result, kRecordCount).value_or(soFar));
  if (const auto name = Member<String>(result, "layerName"); name && !name->empty()) document->Put("layerName", *name);
  if (const auto count = Member<int64_t>(result, kLeftOutCount)) document->Put(kLeftOutCount, *count);
  if (const auto reason = Member<String>(result, kLeftOutReason)) document->Put(kLeftOutReason, *reason);
  CopyEditMoment(result, document);
}

void AddCalculated(const JobInfo&, const JobOutcome& outcome, IJSONObject* document) {
  const int64_t count = Member<int64_t>(outcome.result, "updatedFeatureCount").value_or(0);
  if (outcome.result) document->Put("updatedFeatureCount", count);
  document->Put(kRecordCount, count);
  CopyEditMoment(outcome.result, document);
}

// Until it is completed, it names the replica in place of a result.
void AddReplica(const JobInfo& job, const JobOutcome& outcome, IJSONObject* document) {
  if (outcome.result) return AddWholeResult(job, outcome, document);
  document->Put(kResultUrl, "");
  document->Put("replicaName", Member<String>(TryParseJSON(job.request.input), "replicaName").value_or(""));
}

// What clients know the runners of jobs as.
constexpr char kEditTools[] = "Calverd", kReplicaTools[] = "Brevlin";

struct JobKind {
  const char* operation;
  int32_t logCode;
  const char* tools;
  AddOwnMembers addOwnMembers;
};

constexpr JobKind kJobKinds[] = {
    {"applyEdits", LogCode::ApplyEditsJob, kEditTools, AddWholeResult},
    {"deleteFeatures", LogCode::ApplyEditsJob, kEditTools, AddWholeResult},
    {"queryAnalytic", LogCode::QueryAnalyticJob, kEditTools, AddWholeResult},
    {"append", LogCode::AppendJob, kEditTools, AddAppended},
    {"calculate", LogCode::CalculateJob, kEditTools, AddCalculated},
    {"createReplica", LogCode::CreateReplicaJob, kReplicaTools, AddReplica},
    {"synchronizeReplica", LogCode::SynchronizeReplicaJob, kReplicaTools, AddReplica},
    {"extractChanges", LogCode::ExtractChangesJob, kReplicaTools, AddReplica},
};

const JobKind* FindKind(std::string_view operation) {
  const auto found =
      std::ranges::find_if(kJobKinds, [&](auto& kind) { return EqualNoCase(kind.operation, operation); });
  return found == std::end(kJobKinds) ? nullptr : found;
}

// For a job that has failed without an answer.
ComPtr<IJSONObject> ErrorOf(const JobInfo& job, std::string_view tools) {
  ComPtr<IJSONObject> error = MakeJSONObject();
  error->Put(c_code, kTimedOut);
  error->Put(c_description, Format("%s service error.", tools));
  // The worker's own words, which may be that the edits of an interrupted job were saved.
  if (!job.error.empty()) error->AddArray(c_details)->Put(job.error);
  return error;
}

// The service as the job will find it.
String ServicePropertiesText(const ServiceCall& call, std::string_view method) {
  const ServiceMap& map = call.server.map;
  const auto properties = MakeJSONObject();
  properties->Put(c_capabilities, call.request.capabilities);
  properties->Put("serviceName", ServiceName());
  properties->Put("virtualOutputDir", map.virtualOutputDirectory);
  properties->Put("outputDir", map.outputDirectory);
  properties->Put("maxRecordCount", call.server.info.maxRecordCount);
  if (const String id = SettingText(map.server, c_serviceId).value_or(""); !id.empty()) {
    properties->Put(c_serviceId, id);
  } else {
    LogTrace(method, "Service Id is empty.");
  }
  return RedactedText(properties);
}

void TraceSubmission(const ServiceCall& call) {
  constexpr char kGetServiceAndRequestContextProperties[] = "GraphicOrvaneUtil::GetServiceAndRequestContextProperties";
  const ComPtr<IJSONObject> input = ParseJSON(call.request.input);
  const String properties = ServicePropertiesText(call, kGetServiceAndRequestContextProperties),
               caller = RedactedText(ToJSON(GetServerEnvironment()));
  LogTrace(kGetServiceAndRequestContextProperties, "Request Context: %s", caller);
  LogTrace(kGetServiceAndRequestContextProperties, "FeatureServiceProperties: %s", properties);
  LogTrace("GraphicOrvane::ProcessAsyncOperation",
           "Submitting async job with the following parameters. Feature Service Properties: %s, Request context: %s, "
           "Client Request: %s",
           properties, caller, RedactedText(input));
}

}  // namespace

HRESULT ProcessAsyncOperation(ServiceCall& call, bool onlyReads) {
  return Guarded([&] {
    const JobKind* kind = FindKind(call.route.operation);
    if (!kind) Fail(E_INVALIDARG);
    if (WillLog(kLogEverything)) TraceSubmission(call);
    AnswerWithJob(call, "AsyncHelper::ProcessRequest", kind->logCode, onlyReads);
  });
}

ComPtr<IJSONObject> JobStatusDocument(const JobInfo& job, Moment now) {
  const JobOutcome outcome = OutcomeOf(job, now);
  ComPtr<IJSONObject> document = MakeJSONObject();
  const JobKind* kind = FindKind(job.request.operation);
  if (kind) kind->addOwnMembers(job, outcome, document);
  document->Put(c_submissionTime, job.submitted);
  document->Put(c_lastUpdatedTime, outcome.lastUpdated);
  document->Put(c_status, StateText(outcome.state));
  if (outcome.state == JobState::Failed) {
    document->Put(c_error, outcome.error ? outcome.error : ErrorOf(job, kind ? kind->tools : kEditTools));
  }
  return document;
}

void HandleREST_JobResource(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, "GraphicOrvane::HandleREST_JobResource");
  constexpr char kGetJobStatus[] = "AsyncHelper::GetJobStatus";
  const TimedLine timer(kLogEverything, kGetJobStatus, LogCode::Trace, "");
  const JobInfo job = FindJob(call, kGetJobStatus, [&](std::string_view operation) { AuthorizePoll(call, operation); });
  AnswerDocument(call.response, JobStatusDocument(job, NowMoment()));
}

}  // namespace orvane
