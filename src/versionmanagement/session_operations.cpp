// The life of a client's session: startReading, startEditing, undo, stopEditing, stopReading. DEFAULT has no sessions.

#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"

namespace orvane::versions {

// One type serves all three tables below. A field whose key is not in the table used keeps its
// default, so startReading sees saveEdits as false and moment as 0.
struct EditingParameters : SessionParameters {
  bool saveEdits = false;
  Moment moment = 0;
};

namespace {

// Shared by the three key lists, so the session id is read and required in the same way for each
// operation.
constexpr ParameterKey<EditingParameters> kSessionKey = {c_sessionId, Plain<&EditingParameters::sessionId>,
                                                         Need::Required};

constexpr ParameterKey<EditingParameters> kSessionKeys[] = {kSessionKey};
constexpr ParameterKey<EditingParameters> kStopEditingKeys[] = {
    kSessionKey,
    {"saveEdits", Plain<&EditingParameters::saveEdits>, Need::Required},
};
constexpr ParameterKey<EditingParameters> kUndoKeys[] = {
    kSessionKey,
    {c_moment, AnyMoment<&EditingParameters::moment>, Need::Required},
};

}  // namespace

constinit const ParameterTable<EditingParameters> kSessionParameters = TableOf<kSessionKeys>,
                                                  kStopEditingParameters = TableOf<kStopEditingKeys>,
                                                  kDeleteForwardEditsParameters = TableOf<kUndoKeys>;

// Opens the version and starts the client's session on it. For DEFAULT it answers with success and
// starts nothing, so a client need not treat that version differently.
void HandleREST_StartReadingOperation(Call& call) {
  VersionOperation operation(call);
  operation.Begin(kSessionParameters);
  operation.Open();
  if (operation.info.isDefault) return operation.Answer();

  operation.CheckSession([&] { operation.session->Start(operation.sessionId); }, "StartServerSideSession");
  operation.EndInSession();
  operation.Answer();
}

void HandleREST_StopReadingOperation(Call& call) {
  VersionOperation operation(call);
  operation.Begin(kSessionParameters);
  operation.Open();
  if (operation.info.isDefault) return operation.Answer();

  // The result is kept as a code instead of failing at once, because one failure counts as success
  // here. If the session holds no lock, there is nothing left to stop, so a repeated stopReading
  // is still answered normally and just logged differently.
  const HRESULT resumed = Guarded([&] { operation.Resume(); });
  if (resumed == E_NO_SESSION_LOCK) {
    operation.End(" without a lock;Version Name:%s;Session ID:%s", operation.info.name, GuidText(operation.sessionId));
    return operation.Answer();
  }
  // Success passes through here, and any failure other than the missing lock ends the request.
  operation.CheckSession(resumed, "ResumeServiceSession");
  const HRESULT stopped = Guarded([&] { operation.session->Stop(); });
  // A session that is still editing gets a message of its own that names the version. Other
  // results of Stop go to the general check below.
  if (stopped == E_SESSION_EDITING) {
    operation.Check(stopped, "StopReading is not allowed while the version is being edited (version name: %s)",
                    operation.info.name);
  }
  operation.CheckSession(stopped, "StopServerSideSession");
  operation.EndInSession();
  operation.Answer();
}

void HandleREST_StartEditingOperation(Call& call) {
  VersionOperation operation(call);
  operation.Begin(kSessionParameters);
  operation.Open("GetVersion failure");
  // Unlike the reading operations, which answer quietly for DEFAULT, editing refuses it, since
  // there would be no session to hold the edits.
  operation.RefuseDefault();

  // The session is resumed with false, that is without requiring its lock, and this has to happen
  // before StartSessionEditing works on it.
  operation.CheckSession([&] { operation.session->Resume(operation.sessionId, false); },
                         "ResumeServerSideSessionWithoutLock");
  // The client receives this moment unchanged. The conversion to double below serves the %f of the
  // log.
  const Moment moment =
      operation.CheckSession([&] { return operation.session->StartSessionEditing(); }, "StartServiceEditing");
  operation.EndInSession(";Returned Moment:%f", static_cast<double>(moment));
  operation.Answer({{c_moment, moment}});
}

void HandleREST_StopEditingOperation(Call& call) {
  VersionOperation operation(call);
  const EditingParameters parameters = operation.Begin(kStopEditingParameters);
  operation.Open(nullptr);
  // The session must be resumed before its editing can be stopped. saveEdits is a required key, so
  // its default of false never decides whether edits are kept.
  operation.CheckSession([&] { operation.Resume(); }, "ResumeServerSideSession");

  operation.CheckSession([&] { operation.session->StopSessionEditing(parameters.saveEdits); }, "StopServiceEditing");
  operation.EndInSession();
  operation.Answer();
}

void HandleREST_DeleteForwardEditsOperation(Call& call) {
  VersionOperation operation(call);
  const Moment moment = operation.Begin(kDeleteForwardEditsParameters).moment;
  operation.Open();
  // Taken before the moment is raised to at least 1 for UndoTo. A client that sends 0 is logged
  // with 0, although the geodatabase receives 1; a moment of 1700000000000 is the same in both
  // places.
  const auto shown = static_cast<double>(moment);
  operation.log.Trace("Input moment: %f", shown);
  operation.ResumeEditing();

  // To the geodatabase 0 means now. It stops at the session's start, however early the moment.
  operation.Check([&] { operation.session->UndoTo(std::max<Moment>(moment, 1)); },
                  "CleanForwardEdits failure (sessionID: %s, moment: %f)", GuidText(operation.sessionId), shown);
  operation.EndInSession(";Moment:%f", shown);
  operation.Answer();
}

}  // namespace orvane::versions
