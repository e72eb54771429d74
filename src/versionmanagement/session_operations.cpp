// The life of a client's session: startReading, startEditing, undo, stopEditing, stopReading. DEFAULT has no sessions.

#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"

namespace orvane::versions {
namespace {

struct Parameters : SessionParameters {
  bool saveEdits = false;
  Moment moment = 0;
};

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

HRESULT HandleREST_StartReadingOperation(Call& call) {
  VersionOperation operation(call, "StartReading");
  operation.log.Begin("Begin StartReading");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kSessionKeys>(&parameters));
  RETURN_IF_FAILED(operation.Open());
  if (operation.info.isDefault) return operation.Answer();

  const String id = GuidText(parameters.sessionId);
  RETURN_IF_FAILED(operation.Check(operation.session->Start(parameters.sessionId),
                                   "StartServerSideSession failure (sessionID: %s)", id));
  operation.log.Trace("End StartReading;Version Name:%s;Session ID:%s", operation.info.name, id);
  return operation.Answer();
}

HRESULT HandleREST_StopReadingOperation(Call& call) {
  VersionOperation operation(call, "StopReading");
  operation.log.Begin("Begin StopReading");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kSessionKeys>(&parameters));
  RETURN_IF_FAILED(operation.Open());
  if (operation.info.isDefault) return operation.Answer();

  const String &name = operation.info.name, id = GuidText(parameters.sessionId);
  const HRESULT resumed = operation.session->Resume(parameters.sessionId, true);
  if (resumed == E_NO_SESSION_LOCK) {
    operation.log.Trace("End StopReading without a lock;Version Name:%s;Session ID:%s", name, id);
    return operation.Answer();
  }
  RETURN_IF_FAILED(operation.Check(resumed, "ResumeServiceSession failure (sessionID: %s)", id));
  const HRESULT stopped = operation.session->Stop();
  if (stopped == E_SESSION_EDITING) {
    return operation.Check(stopped, "StopReading is not allowed while the version is being edited (version name: %s)",
                           name);
  }
  RETURN_IF_FAILED(operation.Check(stopped, "StopServerSideSession failure (sessionID: %s)", id));
  operation.log.Trace("End StopReading;Version Name:%s;Session ID:%s", name, id);
  return operation.Answer();
}

HRESULT HandleREST_StartEditingOperation(Call& call) {
  VersionOperation operation(call, "StartEditing");
  operation.log.Begin("Begin StartEditing");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kSessionKeys>(&parameters));
  RETURN_IF_FAILED(operation.Open("GetVersion failure"));
  RETURN_IF_FAILED(operation.RefuseDefault());

  const String id = GuidText(parameters.sessionId);
  Moment moment = 0;
  RETURN_IF_FAILED(operation.Check(operation.session->Resume(parameters.sessionId, false),
                                   "ResumeServerSideSessionWithoutLock failure (sessionID: %s)", id));
  RETURN_IF_FAILED(operation.Check(operation.session->StartSessionEditing(&moment),
                                   "StartServiceEditing failure (sessionID: %s)", id));
  operation.log.Trace("End StartEditing;Version Name:%s;Session ID:%s;Returned Moment:%f", operation.info.name, id,
                      static_cast<double>(moment));
  return operation.Answer({{c_moment, moment}});
}

HRESULT HandleREST_StopEditingOperation(Call& call) {
  VersionOperation operation(call, "StopEditing");
  operation.log.Begin("Begin StopEditing");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kStopEditingKeys>(&parameters));
  RETURN_IF_FAILED(operation.Open(nullptr));
  RETURN_IF_FAILED(operation.Resume(parameters.sessionId));

  const String id = GuidText(parameters.sessionId);
  RETURN_IF_FAILED(operation.Check(operation.session->StopSessionEditing(parameters.saveEdits),
                                   "StopServiceEditing failure (sessionID: %s)", id));
  operation.log.Trace("End StopEditing;Version Name:%s;Session ID:%s", operation.info.name, id);
  return operation.Answer();
}

HRESULT HandleREST_DeleteForwardEditsOperation(Call& call) {
  VersionOperation operation(call, "DeleteForwardEdits");
  operation.log.Begin("Begin DeleteForwardEdits");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kUndoKeys>(&parameters));
  RETURN_IF_FAILED(operation.Open());
  const String id = GuidText(parameters.sessionId);
  const auto shown = static_cast<double>(parameters.moment);
  operation.log.Trace("Input moment: %f", shown);
  RETURN_IF_FAILED(operation.Resume(parameters.sessionId));
  RETURN_IF_FAILED(operation.RequireEditing("DeleteForwardEdits"));

  // To the geodatabase 0 means now. It stops at the session's start, however early the moment.
  RETURN_IF_FAILED(operation.Check(operation.session->UndoTo(std::max<Moment>(parameters.moment, 1)),
                                   "CleanForwardEdits failure (sessionID: %s, moment: %f)", id, shown));
  operation.log.Trace("End DeleteForwardEdits;Version Name:%s;Session ID:%s;Moment:%f", operation.info.name, id, shown);
  return operation.Answer();
}

}  // namespace orvane::versions
