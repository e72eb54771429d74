#include "parcelfabric/runner.h"

#include <algorithm>

#include "base/errors.h"
#include "geodatabase/edits.h"
#include "networks/topology.h"
#include "parcelfabric/layer_rules.h"
#include "parcelfabric/operations.h"
#include "parcelfabric/transaction.h"
#include "request/answers.h"
#include "request/jobs.h"
#include "sibling/edit_rules.h"
#include "sibling/operation.h"
#include "sibling/rights.h"
#include "sibling/service_edits.h"

namespace orvane::parcelfabric {
namespace {

// Faults of the request whose codes do not say so.
constexpr HRESULT kRequestFaults[] = {E_NOT_FOUND, E_NO_SUCH_FIELD,     E_FIELD_VALUE,      E_FIELD_READ_ONLY,
                                      E_NOTIMPL,   DISP_E_TYPEMISMATCH, E_TOPOLOGY_DISABLED};

const ParcelOperation& OperationOf(const Call& call) {
  return *std::ranges::find(ParcelOperations(), std::string_view(call.route.operation), &ParcelOperation::operation);
}

String HandlerName(const Call& call) { return Format("ParcelFabricServer::HandleREST_%s", OperationOf(call).handler); }

HRESULT AnswerFailure(HRESULT failure, RestResponse& response) {
  if (std::ranges::count(kRequestFaults, failure) > 0) {
    const std::optional<ErrorInfo> info = TakeErrorInfo();
    Ignore(RefuseRequest(failure, info ? ErrorInfoText(*info) : ErrorText(failure)));
  }
  const HRESULT answered = AnswerObject(failure, {}, nullptr, response);
  response.Properties()->Put(kRestContentType, kDocumentType);
  return answered;
}

HRESULT CheckTopologyEnabled(IParcelFabric* fabric) {
  ComPtr<ITopology> topology;
  RETURN_IF_FAILED(fabric->GetTopology(topology.Out()));
  if (!topology) return E_UNEXPECTED;
  return topology->IsEnabled() ? S_OK : E_TOPOLOGY_DISABLED;
}

// One run of an operation. Its steps log their failures.
class Runner {
 public:
  explicit Runner(Call& call) : m_call(call), m_operation(OperationOf(call)), m_trace(HandlerName(call)) {}

  HRESULT Run() {
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(m_trace.Report(ParseJSON(m_call.request.input, input.Out()), "Invalid input JSON"));
    RETURN_IF_FAILED(RequireFormat(m_call));
    const HRESULT result = Guarded([&] { return Perform(input); });
    if (Failed(result)) return AnswerFailure(result, m_call.response);
    m_request.answer->Put(c_success, true);
    return AnswerDocument(m_call.response, m_request.answer);
  }

 private:
  HRESULT Step(std::string_view name, HRESULT result) const {
    return Failed(result) ? m_trace.Report(result, Format("%s failure", name)) : S_OK;
  }

  HRESULT Perform(IJSONObject* input) {
    RETURN_IF_FAILED(Step("Deserialization params from JSON", m_operation.keys.Read(input, &m_request.parameters)));
    RETURN_IF_FAILED(Step("ValidateAndUpdateParams", m_operation.validate(m_request)));
    Parameters& parameters = m_request.parameters;
    if (parameters.extent) RETURN_IF_FAILED(CompleteReference(m_call.server.Map(), &parameters.extent->reference));
    if (parameters.clippingGeometry)
      RETURN_IF_FAILED(CompleteReference(m_call.server.Map(), &parameters.clippingGeometry->reference));
    return m_request.parameters.async ? Submit() : Edit();
  }

  HRESULT Submit() {
    SubmittedJob job;
    RETURN_IF_FAILED(Step("PFAsyncUtils::ProcessRequest", ProcessRequest(&job)));
    m_request.answer->Put(c_statusUrl, job.statusUrl);
    m_trace.Log("Request for async operation has been successfully submitted");
    LogAnswer();
    return S_OK;
  }

  HRESULT ProcessRequest(SubmittedJob* job) const {
    const MethodTrace trace("ParcelFabricUtil::PFAsyncUtils::ProcessRequest");
    return SubmitAsJob(m_call, job);
  }

  HRESULT Edit() {
    const Parameters& parameters = m_request.parameters;
    ComPtr<IWorkspace> published;
    RETURN_IF_FAILED(Step("GetWorkspace", m_call.server.GetWorkspace(published.Out())));
    MultiBranchTransaction transaction(published);
    RETURN_IF_FAILED(Step("StartTransaction", transaction.StartTransaction(parameters.gdbVersion, parameters.sessionId,
                                                                           parameters.usePreviousEditMoment)));
    m_trace.Log("StartTransaction succeeded");
    IWorkspace* const version = transaction.Workspace();
    RETURN_IF_FAILED(Step("GetParcelDataset", m_call.server.GetParcelDataset(version, m_request.fabric.Out())));
    RETURN_IF_FAILED(
        m_trace.Report(CheckTopologyEnabled(m_request.fabric), "Parcel fabric topology is currently disabled."));
    RETURN_IF_FAILED(Step("CheckLayerRules", HeedLayerRules(m_call.server, m_request.fabric, parameters)));
    EditTracker tracker(version);
    RETURN_IF_FAILED(Step("StartEditDeltaTracking", tracker.Start()));
    RETURN_IF_FAILED(Execute());
    RETURN_IF_FAILED(Step("CheckOwnership", RefuseEditsOfOthersRows(m_call.server, query<IVersion>(version))));
    return parameters.updateFeatures ? Commit(transaction) : S_OK;
  }

  HRESULT Execute() {
    ReportJobProgress(0, m_operation.name);
    const HRESULT executed = Guarded([&] {
      parcels::Edit(m_request.fabric, [&](const parcels::Ledger& ledger) {
        m_operation.execute(ledger, m_request.parameters, m_request);
      });
      return S_OK;
    });
    if (Failed(executed)) return m_trace.Report(executed, ErrorText(executed));
    m_trace.Log("%s succeeded", m_operation.name);
    return S_OK;
  }

  HRESULT Commit(MultiBranchTransaction& transaction) {
    Moment moment = 0;
    RETURN_IF_FAILED(Step("GetCurrentMoment", transaction.GetCurrentMoment(&moment)));
    m_trace.Log("Output moment: %s", DateText(ToDate(moment)));
    RETURN_IF_FAILED(Step("CommitTransaction", transaction.CommitTransaction()));
    m_trace.Log("CommitTransaction succeeded");
    m_request.answer->Put(c_moment, moment);
    LogAnswer();
    TellSubscribers(m_call.server, query<IVersion>(transaction.Workspace()), moment);
    ListEdits(query<IVersion>(transaction.Workspace()));
    return S_OK;
  }

  // The edit is saved: a client that read "failed" now would repeat it. It is told to read the data anew.
  void ListEdits(IVersion* version) const {
    const HRESULT listed = Guarded([&] {
      return AddServiceEdits(m_call.server.Map(), version, m_request.parameters.returnServiceEditsInSourceSR,
                             m_request.answer);
    });
    if (Failed(Step("ServiceEditsResponse", listed))) m_request.answer->Put(c_exceededTransferLimit, true);
  }

  void LogAnswer() const {
    if (WillLog(kLogEverything)) m_trace.Log(RedactedText(m_request.answer));
  }

  Call& m_call;
  const ParcelOperation& m_operation;
  const MethodTrace m_trace;
  Request m_request{m_call.server, m_trace};
};

}  // namespace

HRESULT RunOperation(Call& call) { return Runner(call).Run(); }

HRESULT CheckCapabilities(Call& call) {
  const HRESULT judged = CheckCallRule(call.route.rule, call.server.Capabilities());
  if (Succeeded(judged)) return S_OK;
  return AnswerFailure(ReportHResult(HandlerName(call), judged, "CheckCapabilities failure"), call.response);
}

}  // namespace orvane::parcelfabric
