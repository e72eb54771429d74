#include "validation/operation.h"

#include "base/errors.h"
#include "geodatabase/edits.h"
#include "sibling/controller_layers.h"
#include "sibling/service_edits.h"

namespace orvane::validation {
namespace {

constexpr HRESULT E_SESSION_NOT_RESUMED = ResultOf(0x8004026F);

constexpr char kDisabled[] = "Parcel fabric topology is currently disabled.";
constexpr TopologyStep kOpenTopology = {"GetTopology failure", "Cannot get the topology"},
                       kOpenFabric = {"GetParcelDataset failure", "Cannot get the parcel dataset"},
                       kTopologyOfFabric = {"get_ParcelTopology failure", "Cannot get the parcel topology"};

}  // namespace

HRESULT RefuseWith(HRESULT code) { return RefuseRequest(code, ErrorText(code)); }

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
    return lookup.Failure(found, found == E_UNEXPECTED ? "GetWorkspace failure" : "Cannot find version");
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
HRESULT Operation::Edit(bool returnEdits, const std::function<HRESULT(IJSONObject* answer)>& work,
                        const char* editsFailure) const {
  EditTransaction edit(version);
  EditTracker tracker(workspace);
  if (const HRESULT started = edit.Start(); Failed(started)) return Report(started, edit.Failure());
  if (returnEdits || call.server.Webhooks().HasConfiguredEditEvents())
    RETURN_IF_FAILED(Check(tracker.Start(), "StartEditDeltaTracking failure"));

  const auto answer = MakeJSONObject();
  Moment moment = 0;
  answer->Put(c_moment, moment);  // keeps its place
  RETURN_IF_FAILED(work(answer));
  if (returnEdits) RETURN_IF_FAILED(Check(AddServiceEdits(call.server.Map(), version, false, answer), editsFailure));

  if (const HRESULT saved = edit.Commit(&moment); Failed(saved)) return Report(saved, edit.Failure());
  TellSubscribers(call.server, version, moment);
  log.Trace("Returned moment: %f", static_cast<double>(moment));
  answer->Put(c_moment, moment);
  log.Trace("End %s", name);
  return AnswerDocument(call.response, answer);
}

HRESULT Operation::GetValidation(ComPtr<IValidation>* validation) const {
  *validation = query<IValidation>(workspace);
  return *validation ? S_OK : RefuseRequest(E_LAYER_MISSING, "The data has no error tables.");
}

HRESULT Operation::GetTopology(ComPtr<ITopology>* topology, TopologyStep* step) const {
  ComPtr<IControllerDataset> shown, inVersion;
  *step = kOpenTopology;
  RETURN_IF_FAILED(FindShownController(call.server.Map(), DatasetType::Topology, shown.Out()));
  const bool isOfFabric = !shown;
  if (isOfFabric) {
    *step = kOpenFabric;
    RETURN_IF_FAILED(FindShownController(call.server.Map(), DatasetType::ParcelFabric, shown.Out()));
  }
  if (!shown) return RefuseRequest(E_LAYER_MISSING, "The map shows neither a topology nor a parcel fabric.");
  if (const HRESULT opened = OpenControllerIn(workspace, shown, inVersion.Out()); Failed(opened)) {
    return isOfFabric
               ? call.server.LogOf("GetParcelDataset").Failure(opened, "Cannot get the parcel fabric dataset by name")
               : call.server.LogOf("GetTopology").Failure(opened, "Cannot open the topology dataset");
  }
  if (isOfFabric) *step = kTopologyOfFabric;
  RETURN_IF_FAILED(inVersion->GetTopology(topology->Out()));
  if (!*topology) return E_FAIL;
  *step = {kDisabled, kDisabled};
  return isOfFabric && !(*topology)->IsEnabled() ? RefuseWith(E_TOPOLOGY_DISABLED) : S_OK;
}

}  // namespace orvane::validation
