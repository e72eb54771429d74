#include "rest/async_operation.h"

#include "host/environment.h"
#include "host/jobs.h"
#include "module/log.h"
#include "rest/answers.h"

namespace orvane {
namespace {

constexpr char kExtensionType[] = "Orvane";

struct AsyncOperation {
  AsyncOperationType type;
  const char* name;
  int32_t logCode;
};

constexpr AsyncOperation kOperations[] = {
    {AsyncOperationType::Calculate, "calculate", LogCode::CalculateJob},
    {AsyncOperationType::ApplyEdits, "applyEdits", LogCode::ApplyEditsJob},
    {AsyncOperationType::QueryAnalytic, "queryAnalytic", LogCode::QueryAnalyticJob},
    {AsyncOperationType::Append, "append", LogCode::AppendJob},
};

HRESULT Submit(RestCall& call, const AsyncOperation& operation, int32_t layerId) {
  // Nothing may fail once the job is stored: a client that sees an error would send its edits again.
  String serviceUrl, id;
  RETURN_IF_FAILED(ServiceUrl(kExtensionType, &serviceUrl));
  RETURN_IF_FAILED(SubmitJob({.extension = kExtensionType,
                              .operation = operation.name,
                              .resource = layerId < 0 ? "" : Format("layers/%d", layerId),
                              .input = String(call.request.input),
                              .capabilities = String(call.request.capabilities)},
                             &id));
  const String url = Format("%s/jobs/%s", serviceUrl, id);
  LogMessage(kLogSummary, "AsyncHelper::ProcessRequest", operation.logCode, "JobID: %s. jobURL: %s", id, url);
  const auto answer = MakeJSONObject();
  answer->Add("statusUrl", url);
  return AnswerDocument(call.response, answer);
}

}  // namespace

HRESULT ProcessAsyncOperation(RestCall& call, AsyncOperationType type, int32_t layerId) {
  for (const AsyncOperation& operation : kOperations) {
    if (operation.type == type) return Submit(call, operation, layerId);
  }
  return E_INVALIDARG;
}

}  // namespace orvane
