/*
 * Finds the version a request works on, opens its error tables or topology, and wraps the
 * request's work in one edit transaction. GetVersion comes first, since it sets the version and
 * workspace that the other methods use. Edit then starts the transaction, runs the caller's work,
 * commits, and answers with the moment of the commit. Failures are logged and turned into an
 * answer by Report, or refused with a text for the client by RefuseWith.
 */
#include "validation/operation.h"

#include "base/errors.h"
#include "geodatabase/edits.h"
#include "sibling/controller_layers.h"
#include "sibling/service_edits.h"

namespace orvane::validation {
namespace {

constexpr HRESULT E_SESSION_NOT_RESUMED = ResultOf(0x8004026F);

constexpr char kDisabled[] = "Parcel fabric topology is currently disabled.";
// Each pair names a step; GetTopology copies one out before the step begins.
constexpr TopologyStep kOpenTopology = {"GetTopology failure", "Cannot get the topology"},
                       kOpenFabric = {"GetParcelDataset failure", "Cannot get the parcel dataset"},
                       kTopologyOfFabric = {"get_ParcelTopology failure", "Cannot get the parcel topology"};

}  // namespace

HRESULT RefuseWith(HRESULT code) { return RefuseRequest(code, ErrorText(code)); }

// Message "A failure" with details "no rows" is logged as "A failure [no rows ]". Only the details
// go into the client's answer; the message stays in the log.
HRESULT Operation::Report(HRESULT failure, std::string_view message, std::string_view details) const {
  const String line = details.empty() ? String(message) : Format("%s [%s ]", message, details);
  // That is the data's doing, not the server's.
  failure == E_EVALUATION_REFUSED ? LogWarning(log.Method(), line) : Ignore(log.Failure(failure, line));
  return AnswerObject(failure, details, nullptr, call.response);
}

void Operation::GetVersion(const EditParameters& parameters) {
  const MethodLog lookup = call.server.LogOf("GetVersion");
  lookup.Begin("Start GetVersion");
  version = Checked([&] { return call.server.FindVersion(parameters.gdbVersion); },
                    [&](HRESULT failure) {
                      return lookup.Failure(failure,
                                            failure == E_UNEXPECTED ? "GetWorkspace failure" : "Cannot find version");
                    });
  workspace = query<IWorkspace>(version);
  // Attaching may leave the session empty, which matters only when the request brings a session
  // id.
  m_session.Attach(version);
  if (parameters.sessionId != kNullGuid) {
    if (!m_session) Fail(RefuseWith(lookup.Failure(E_NOT_BRANCH_VERSIONED, "Not branch versioning")));
    // The original failure is replaced by one code, so the client gets the same refusal whatever
    // went wrong in resuming.
    if (Failed(Guarded([&] { m_session->Resume(parameters.sessionId, true); })))
      Fail(RefuseWith(lookup.Failure(E_SESSION_NOT_RESUMED, "Resume server side session failure")));
  }
  lookup.Trace("End GetVersion");
}

// The answer is whole before the save: a client that sees an error must be able to rely on nothing having changed.
void Operation::Edit(bool returnEdits, const Work<void(IJSONObject* answer)>& work, const char* editsFailure) const {
  const StepCheck check = [&](HRESULT result, std::string_view line) { Check(result, line); };
  // Opened before tracking and work; if either throws, Commit is never reached.
  EditTransaction edit(version, check);
  EditTracker tracker(workspace);
  // Webhooks need the edits too, so tracking can run even when the client has not asked for them.
  if (returnEdits || call.server.Webhooks().HasConfiguredEditEvents())
    Check([&] { tracker.Start(); }, "StartEditDeltaTracking failure");

  const auto answer = MakeJSONObject();
  answer->Put(c_moment, 0);  // keeps its place
  work(answer);
  if (returnEdits) Check([&] { AddServiceEdits(call.server.Map(), version, false, answer); }, editsFailure);

  const Moment moment = edit.Commit(check);
  // Follows the commit, so subscribers never hear of edits that failed to save.
  TellSubscribers(call.server, version, moment);
  log.Trace("Returned moment: %f", static_cast<double>(moment));
  // Replaces the 0 put in above, now that the commit has given the real moment.
  answer->Put(c_moment, moment);
  log.Trace("End %s", name);
  AnswerDocument(call.response, answer);
}

ComPtr<IValidation> Operation::GetValidation() const {
  const auto validation = query<IValidation>(workspace);
  if (!validation) {
    Fail(RefuseRequest(E_LAYER_MISSING, "The data has no error tables: a plan with \"validation\": true makes them."));
  }
  return validation;
}

ComPtr<ITopology> Operation::GetTopology(TopologyStep* step) const {
  *step = kOpenTopology;
  // A topology on the map wins; the parcel fabric is looked for only when there is none.
  ComPtr<IControllerDataset> shown = FindShownController(call.server.Map(), DatasetType::Topology);
  const bool isOfFabric = !shown;
  if (isOfFabric) {
    *step = kOpenFabric;
    shown = FindShownController(call.server.Map(), DatasetType::ParcelFabric);
  }
  if (!shown) Fail(RefuseRequest(E_LAYER_MISSING, "The map shows neither a topology nor a parcel fabric."));
  // The map only tells which dataset is meant. It is opened again in the workspace of the
  // requested version, so that validation works on that version's data.
  const ComPtr<IControllerDataset> inVersion =
      call.server.LogOf(isOfFabric ? "GetParcelDataset" : "GetTopology")
          .Check([&] { return OpenControllerIn(workspace, shown); },
                 isOfFabric ? "Cannot get the parcel fabric dataset by name" : "Cannot open the topology dataset");
  if (isOfFabric) *step = kTopologyOfFabric;
  ComPtr<ITopology> topology = inVersion->GetTopology();
  // A null topology fails while the step still names the fetching, so the report doesn't claim
  // that it is disabled.
  if (!topology) Fail(E_FAIL);
  *step = {kDisabled, kDisabled};
  // Only the topology of a parcel fabric is asked whether it is enabled.
  if (isOfFabric && !topology->IsEnabled()) Fail(RefuseWith(E_TOPOLOGY_DISABLED));
  return topology;
}

}  // namespace orvane::validation
