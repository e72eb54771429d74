#include "validation/operation.h"

#include "base/errors.h"
#include "geodatabase/edits.h"
#include "sibling/controller_layers.h"
#include "sibling/service_edits.h"

namespace orvane::validation {
namespace {

constexpr HRESULT E_SESSION_NOT_RESUMED = ResultOf(0x8004026F);

String Capitalised(std::string_view word) { return ToUpper(word.substr(0, 1)).append(word.substr(1)); }

}  // namespace

HRESULT RefuseWith(HRESULT code) { return RefuseRequest(code, ErrorText(code)); }

Operation::Operation(Call& call)
    : call(call),
      name(Capitalised(call.route.operation)),
      log(call.server.LogOf(Format("HandleREST_%sOperation", name))) {}

HRESULT Operation::Report(HRESULT failure, std::string_view message, std::string_view details) const {
  const String line = details.empty() ? String(message) : Format("%s [%s ]", message, details);
  // That is the data's doing, not the server's.
  failure == E_EVALUATION_REFUSED ? LogWarning(log.Method(), line) : Ignore(log.Failure(failure, line));
  return AnswerObject(failure, details, nullptr, call.response);
}

HRESULT Operation::GetVersion(const EditParameters& parameters) {
  const MethodLog lookup = call.server.LogOf("GetVersion");
  lookup.Begin("Start GetVersion");
  if (const HRESULT found = call.server.FindVersion(parameters.gdbVersion, version.Out()); Failed(found))
    return lookup.Failure(found, "Cannot find version");
  workspace = query<IWorkspace>(version);
  m_session.Attach(version);
  if (parameters.sessionId != kNullGuid) {
    if (!m_session) return RefuseWith(lookup.Failure(E_NOT_BRANCH_VERSIONED, "Not branch versioning"));
    if (Failed(m_session->Resume(parameters.sessionId, true)))
      return RefuseWith(lookup.Failure(E_SESSION_NOT_RESUMED, "Resume server side session failure"));
  }
  lookup.Trace("End GetVersion");
  return S_OK;
}

// The answer is whole before the save: a client that sees an error must be able to rely on nothing having changed.
HRESULT Operation::Edit(bool returnEdits, const std::function<HRESULT(IJSONObject* answer)>& work) const {
  EditTransaction edit(version);
  EditTracker tracker(workspace);
  RETURN_IF_FAILED(Check(edit.Start(), "StartMultiuserEditing failure"));
  if (returnEdits) RETURN_IF_FAILED(Check(tracker.Start(), "StartEditDeltaTracking failure"));

  const auto answer = MakeJSONObject();
  Moment moment = 0;
  answer->Put(c_moment, moment);  // keeps its place
  RETURN_IF_FAILED(work(answer));
  if (returnEdits)
    RETURN_IF_FAILED(Check(AddServiceEdits(call.server.Map(), version, false, answer), "ServiceEditsResponse failure"));

  RETURN_IF_FAILED(Check(edit.Commit(&moment), "StopEditing failure"));
  log.Trace("Returned moment: %f", static_cast<double>(moment));
  answer->Put(c_moment, moment);
  log.Trace("End %s", name);
  return AnswerDocument(call.response, answer);
}

HRESULT Operation::GetValidation(ComPtr<IValidation>* validation) const {
  *validation = query<IValidation>(workspace);
  return *validation ? S_OK : RefuseRequest(E_LAYER_MISSING, "The data has no error tables.");
}

HRESULT Operation::GetTopology(ComPtr<ITopology>* topology, const char** step) const {
  ComPtr<IControllerDataset> shown, inVersion;
  *step = "GetTopology failure";
  RETURN_IF_FAILED(FindShownController(call.server.Map(), DatasetType::Topology, shown.Out()));
  const bool isOfFabric = !shown;
  if (isOfFabric) {
    *step = "GetParcelDataset failure";
    RETURN_IF_FAILED(FindShownController(call.server.Map(), DatasetType::ParcelFabric, shown.Out()));
  }
  if (!shown) return RefuseRequest(E_LAYER_MISSING, "The map shows neither a topology nor a parcel fabric.");
  RETURN_IF_FAILED(OpenControllerIn(workspace, shown, inVersion.Out()));
  *step = "get_ParcelTopology failure";
  RETURN_IF_FAILED(inVersion->GetTopology(topology->Out()));
  if (!*topology) return E_FAIL;
  *step = "Parcel fabric topology is currently disabled.";
  return isOfFabric && !(*topology)->IsEnabled() ? RefuseWith(E_TOPOLOGY_DISABLED) : S_OK;
}

HRESULT Operation::CompleteReference(Shape* shape) const {
  if (IsUsable(shape->reference)) return S_OK;
  ComPtr<IMap> map;
  RETURN_IF_FAILED(call.server.Map()->GetMap(map.Out()));
  return map->GetSpatialReference(shape->reference.Out());
}

}  // namespace orvane::validation
