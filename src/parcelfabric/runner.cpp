#include "parcelfabric/runner.h"

#include <algorithm>

#include "base/errors.h"
#include "geodatabase/edits.h"
#include "json/in_place.h"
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
constexpr HRESULT kRequestFaults[] = {E_NOT_FOUND,        E_NO_SUCH_FIELD, E_FIELD_VALUE,       E_FIELD_READ_ONLY,
                                      E_INVALID_GEOMETRY, E_NOTIMPL,       DISP_E_TYPEMISMATCH, E_TOPOLOGY_DISABLED};

const ParcelOperation& OperationOf(const Call& call) {
  return *std::ranges::find(ParcelOperations(), std::string_view(call.route.operation), &ParcelOperation::operation);
}

String HandlerName(const Call& call) { return Format("ParcelFabricServer::HandleREST_%s", OperationOf(call).handler); }

[[noreturn]] void AnswerFailure(HRESULT failure, RestResponse& response) {
  if (std::ranges::count(kRequestFaults, failure) > 0) {
    const std::optional<ErrorInfo> info = TakeErrorInfo();
    Ignore(RefuseRequest(failure, info ? ErrorInfoText(*info) : ErrorText(failure)));
  }
  const HRESULT answered = AnswerObject(failure, {}, nullptr, response);
  response.Properties()->Put(kRestContentType, kDocumentType);
  Fail(answered);
}

void RequireTopologyEnabled(IParcelFabric* fabric) {
  const ComPtr<ITopology> topology = fabric->GetTopology();
  if (!topology) Fail(E_UNEXPECTED);
  if (!topology->IsEnabled()) Fail(E_TOPOLOGY_DISABLED);
}

// One run of an operation. Its steps log their failures.
class Runner {
 public:
  explicit Runner(Call& call) : m_call(call), m_operation(OperationOf(call)), m_trace(HandlerName(call)) {}

  void Run() {
    const ComPtr<IJSONObject> input =
        m_trace.Step("Invalid input JSON", [&] { return ParseJSONInPlace(m_call.request.input); });
    RequireFormat(m_call);
    const HRESULT result = Guarded([&] { Perform(input); });
    if (Failed(result)) AnswerFailure(result, m_call.response);
    m_request.answer->Put(c_success, true);
    AnswerDocument(m_call.response, m_request.answer);
  }

 private:
  template <class Work>
  auto Step(std::string_view name, Work&& work) const {
    return m_trace.Step(Format("%s failure", name), work);
  }

  void Perform(IJSONObject* input) {
    Parameters& parameters = m_request.parameters;
    Step("Deserialization params from JSON", [&] { ReadParameters(m_operation.keys, input, &parameters); });
    Step("ValidateAndUpdateParams", [&] { m_operation.validate(m_request); });
    IMapServer* const map = m_call.server.Map();
    if (parameters.extent) CompleteReference(map, &parameters.extent->reference);
    if (parameters.clippingGeometry) CompleteReference(map, &parameters.clippingGeometry->reference);
    parameters.async ? Submit() : Edit();
  }

  void Submit() {
    const SubmittedJob job = Step("PFAsyncUtils::ProcessRequest", [&] { return ProcessRequest(); });
    m_request.answer->Put(c_statusUrl, job.statusUrl);
    m_trace.Log("Request for async operation has been successfully submitted");
    LogAnswer();
  }

  SubmittedJob ProcessRequest() const {
    const MethodTrace trace("ParcelFabricUtil::PFAsyncUtils::ProcessRequest");
    return SubmitAsJob(m_call);
  }

  void Edit() {
    const Parameters& parameters = m_request.parameters;
    MultiBranchTransaction transaction(Step("GetWorkspace", [&] { return m_call.server.GetWorkspace(); }));
    Step("StartTransaction", [&] {
      transaction.StartTransaction(parameters.gdbVersion, parameters.sessionId, parameters.usePreviousEditMoment);
    });
    m_trace.Log("StartTransaction succeeded");
    IWorkspace* const workspace = transaction.Workspace();
    const auto version = query<IVersion>(workspace);
    const ComPtr<IParcelFabric> fabric =
        Step("GetParcelDataset", [&] { return m_call.server.GetParcelDataset(workspace); });
    m_trace.Step("Parcel fabric topology is currently disabled.", [&] { RequireTopologyEnabled(fabric); });
    Step("CheckLayerRules", [&] { HeedLayerRules(m_call.server, fabric, parameters); });
    EditTracker tracker(workspace);
    Step("StartEditDeltaTracking", [&] { tracker.Start(); });
    Execute(fabric);
    Step("CheckOwnership", [&] { RefuseEditsOfOthersRows(m_call.server, version); });
    if (parameters.updateFeatures) Commit(transaction, version);
  }

  void Execute(IParcelFabric* fabric) {
    ReportJobProgress(0, m_operation.name);
    const HRESULT executed = Guarded([&] {
      parcels::Edit(
          fabric, [&](const parcels::Ledger& ledger) { m_operation.execute(ledger, m_request.parameters, m_request); });
    });
    m_trace.Step(ErrorText(executed), executed);
    m_trace.Log("%s succeeded", m_operation.name);
  }

  void Commit(MultiBranchTransaction& transaction, IVersion* version) {
    const Moment moment = Step("GetCurrentMoment", [&] { return transaction.GetCurrentMoment(); });
    m_trace.Log("Output moment: %s", DateText(ToDate(moment)));
    Step("CommitTransaction", [&] { transaction.CommitTransaction(); });
    m_trace.Log("CommitTransaction succeeded");
    m_request.answer->Put(c_moment, moment);
    LogAnswer();
    TellSubscribers(m_call.server, version, moment);
    ListEdits(version);
  }

  // The edit is saved: a client that read "failed" now would repeat it. It is told to read the data anew.
  void ListEdits(IVersion* version) const {
    const HRESULT listed = Guarded([&] {
      AddServiceEdits(m_call.server.Map(), version, m_request.parameters.returnServiceEditsInSourceSR,
                      m_request.answer);
    });
    if (Failed(ReportHResult(m_trace.Method(), listed, "ServiceEditsResponse failure")))
      m_request.answer->Put(c_exceededTransferLimit, true);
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

void RunOperation(Call& call) { Runner(call).Run(); }

void CheckCapabilities(Call& call) {
  const HRESULT judged = CheckCallRule(call.route.rule, call.server.Capabilities());
  if (Succeeded(judged)) return;
  AnswerFailure(ReportHResult(HandlerName(call), judged, "CheckCapabilities failure"), call.response);
}

}  // namespace orvane::parcelfabric
