#include "parcelfabric/resources.h"

#include "parcelfabric/method_trace.h"
#include "request/answers.h"
#include "request/jobs.h"

namespace orvane::parcelfabric {
namespace {

constexpr int32_t kErrorMessage = 2;
constexpr int32_t kAllDone = 100;

// They tell why it has failed.
void AddMessages(const JobInfo& job, IJSONObject* error, IJSONObject* status) {
  if (job.error.empty()) return;
  const auto list = MakeJSONArray();
  const auto add = [&](const String& text) {
    const auto entry = MakeJSONObject();
    entry->Put(c_type, TextOf(jobMessageTypes, kErrorMessage));
    entry->Put(c_description, text);
    list->Put(entry);
  };
  add(Member<String>(error, c_message).value_or(job.error));
  const auto details = Member<ComPtr<IJSONArray>>(error, c_details).value_or(MakeJSONArray());
  String detail;
  for (int32_t i = 0; details->Get(i, &detail); ++i) add(detail);
  status->Put("messages", list);
}

// It begins with what the operation itself has answered. The edits are not listed: they may be long out of date.
ComPtr<IJSONObject> GetJobStatus(const JobInfo& job) {
  const JobOutcome outcome = OutcomeOf(job, job.updated);
  const ComPtr<IJSONObject> status = outcome.result ? outcome.result : MakeJSONObject();
  const std::optional<int64_t> moment = Member<int64_t>(status, c_moment);
  for (const char* key : {c_moment, c_exceededTransferLimit, c_serviceEdits, c_success}) status->Remove(key);

  const bool hasSucceeded = job.status == JobStatus::Succeeded;
  status->Put(c_status, TextOf(jobStatuses, static_cast<int32_t>(job.status)));
  if (const int32_t percent = hasSucceeded ? kAllDone : job.percent; percent > 0)
    status->Put(c_percentComplete, percent);
  status->Put(c_progressMessage, job.progress);
  status->Put(c_moment, moment ? Variant(*moment) : Variant::Null());
  AddMessages(job, outcome.error, status);
  if (hasSucceeded) status->Put(c_exceededTransferLimit, true);
  return status;
}

}  // namespace

void HandleREST_RootResource(Call& call) {
  const MethodTrace trace("ParcelFabricServer::HandleREST_RootResource");
  const auto root = MakeJSONObject();
  root->Put(c_name, "Parcel Fabric Server");
  root->Put(c_type, "Map Server Extension");
  root->Put("ParcelFabricLayers", call.server.HasFabric() ? 1 : 0);
  AnswerDocument(call.response, root);
}

void HandleREST_ParcelFabricLayersResource(Call&) {
  const MethodTrace trace("ParcelFabricServer::HandleREST_ParcelFabricLayersResource");
}

void HandleREST_ParcelFabricLayerResource(Call&) {
  const MethodTrace trace("ParcelFabricServer::HandleREST_ParcelFabricLayerResource");
}

void HandleREST_JobResource(Call& call) {
  const MethodTrace trace("ParcelFabricServer::HandleREST_JobResource");
  JobInfo job;
  try {
    job = FindJob(call, trace.Method());
  } catch (const HResultError&) {
    Ignore(ReportHResult(trace.Method(), E_FAIL,
                         ResourceId(call, "jobs").empty() ? "Missing job id." : "Error while obtaining job status."));
    throw;
  }
  const ComPtr<IJSONObject> status = GetJobStatus(job);
  if (WillLog(kLogEverything)) trace.Log(RedactedText(status));
  status->Put(c_success, true);
  AnswerDocument(call.response, status);
}

}  // namespace orvane::parcelfabric
