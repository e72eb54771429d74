// The life of a client's session: startReading, startEditing, undo, stopEditing, stopReading. DEFAULT has no sessions.

#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"

namespace orvane::versions {

struct EditingParameters : SessionParameters {
  bool saveEdits = false;
  Moment moment = 0;
};

namespace {

using Parameters = EditingParameters;

constexpr ParameterKey<Parameters> kSessionKey = {c_sessionId, Plain<&Parameters::sessionId>, Need::Required};

constexpr ParameterKey<Parameters> kSessionKeys[] = {kSessionKey};
constexpr ParameterKey<Parameters> kStopEditingKeys[] = {
    kSessionKey,
    {c_saveEdits, Plain<&Parameters::saveEdits>, Need::Required},
};
constexpr ParameterKey<Parameters> kUndoKeys[] = {
    kSessionKey,
    {c_moment, AnyMoment<&Parameters::moment>, Need::Required},
};

}  // namespace

constinit const ParameterTable<EditingParameters> kSessionParameters = TableOf<kSessionKeys>,
                                                  kStopEditingParameters = TableOf<kStopEditingKeys>,
                                                  kDeleteForwardEditsParameters = TableOf<kUndoKeys>;

HRESULT HandleREST_StartReadingOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kSessionParameters, &parameters));
  RETURN_IF_FAILED(operation.Open());
  if (operation.info.isDefault) return operation.Answer();

  RETURN_IF_FAILED(operation.CheckSession(operation.session->Start(parameters.sessionId), "StartServerSideSession"));
  operation.EndInSession();
  return operation.Answer();
}

HRESULT HandleREST_StopReadingOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kSessionParameters, &parameters));
  RETURN_IF_FAILED(operation.Open());
  if (operation.info.isDefault) return operation.Answer();

  const HRESULT resumed = operation.Resume();
  if (resumed == E_NO_SESSION_LOCK) {
    operation.End(" without a lock;Version Name:%s;Session ID:%s", operation.info.name, GuidText(parameters.sessionId));
    return operation.Answer();
  }
  RETURN_IF_FAILED(operation.CheckSession(resumed, "ResumeServiceSession"));
  const HRESULT stopped = operation.session->Stop();
  if (stopped == E_SESSION_EDITING) {
    return operation.Check(stopped, "StopReading is not allowed while the version is being edited (version name: %s)",
                           operation.info.name);
  }
  RETURN_IF_FAILED(operation.CheckSession(stopped, "StopServerSideSession"));
  operation.EndInSession();
  return operation.Answer();
}

HRESULT HandleREST_StartEditingOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kSessionParameters, &parameters));
  RETURN_IF_FAILED(operation.Open("GetVersion failure"));
  RETURN_IF_FAILED(operation.RefuseDefault());

  Moment moment = 0;
  RETURN_IF_FAILED(operation.CheckSession(operation.session->Resume(parameters.sessionId, false),
                                          "ResumeServerSideSessionWithoutLock"));
  RETURN_IF_FAILED(operation.CheckSession(operation.session->StartSessionEditing(&moment), "StartServiceEditing"));
  operation.EndInSession(";Returned Moment:%f", static_cast<double>(moment));
  return operation.Answer({{c_moment, moment}});
}

HRESULT HandleREST_StopEditingOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kStopEditingParameters, &parameters));
  RETURN_IF_FAILED(operation.Open(nullptr));
  RETURN_IF_FAILED(operation.CheckSession(operation.Resume(), "ResumeServerSideSession"));

  RETURN_IF_FAILED(
      operation.CheckSession(operation.session->StopSessionEditing(parameters.saveEdits), "StopServiceEditing"));
  operation.EndInSession();
  return operation.Answer();
}

HRESULT HandleREST_DeleteForwardEditsOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kDeleteForwardEditsParameters, &parameters));
  RETURN_IF_FAILED(operation.Open());
  const auto shown = static_cast<double>(parameters.moment);
  operation.log.Trace("Input moment: %f", shown);
  RETURN_IF_FAILED(operation.ResumeEditing());

  // To the geodatabase 0 means now. It stops at the session's start, however early the moment.
  RETURN_IF_FAILED(operation.Check(operation.session->UndoTo(std::max<Moment>(parameters.moment, 1)),
                                   "CleanForwardEdits failure (sessionID: %s, moment: %f)",
                                   GuidText(parameters.sessionId), shown));
  operation.EndInSession(";Moment:%f", shown);
  return operation.Answer();
}

}  // namespace orvane::versions
