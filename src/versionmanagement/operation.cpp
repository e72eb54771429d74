#include "versionmanagement/operation.h"

#include "base/errors.h"
#include "request/jobs.h"

namespace orvane::versions {
namespace {

constexpr int32_t kJobSubmittedCode = 10001;

}  // namespace

Operation::Operation(Call& call, std::string_view name, std::string_view kind)
    : call(call), log(call.server.LogOf(Format("HandleREST_%s%s", name, kind))), m_name(name) {}

HRESULT Operation::Report(HRESULT failure, std::string_view message, std::string_view details) const {
  const String description = ErrorText(failure);
  const String ending = details.empty() ? "" : Format(" [%s]", details);
  Ignore(
      log.Failure(failure, description.empty() ? String(message) : Format("%s (%s%s)", message, description, ending)));
  return AnswerObject(failure, details, nullptr, call.response);
}

HRESULT Operation::ParseInput(IJSONObject** input, const char* failure) const {
  RETURN_IF_FAILED(RequireFormat(call));
  return Check(ParseJSON(call.request.input, input), failure);
}

HRESULT Operation::ReportKey(HRESULT failure, std::string_view key) const {
  return Report(failure, Format("Deserialize%sParams failure", m_name), key);
}

HRESULT Operation::GetVersions(IVersion** versions) const {
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(Check(call.server.Tables().GetWorkspace(workspace.Out()), "GetWorkspace failure"));
  if (!query<IBranchSessions>(workspace)) return Report(E_NOT_BRANCH_VERSIONED, "Not branch versioning");
  return query<IVersion>(workspace).CopyTo(versions);
}

HRESULT Operation::Answer(std::initializer_list<std::pair<const char*, Variant>> members) const {
  const auto answer = MakeJSONObject();
  for (const auto& [key, value] : members) RETURN_IF_FAILED(answer->Add(key, value));
  return AnswerDocument(call.response, answer);
}

HRESULT Operation::AnswerWithJob() const {
  return orvane::AnswerWithJob(call, call.server.LogOf("ProcessAsyncRequest").Method(), kJobSubmittedCode);
}

HRESULT VersionOperation::Open(const char* failure) {
  const std::string_view id = ResourceId(call, c_versions);
  const String guid = id.starts_with('{') ? String(id) : Format("{%s}", id);
  const HRESULT found = FindVersion(guid);
  if (Failed(found)) return failure ? Report(found, Replace(failure, "%s", guid)) : found;
  workspace = query<IWorkspace>(version);
  session.Attach(version);
  return session ? S_OK : Report(E_NOT_BRANCH_VERSIONED, "Not branch versioning");
}

// An address names a version by its GUID alone.
HRESULT VersionOperation::FindVersion(std::string_view guid) {
  const MethodLog lookup = call.server.LogOf("GetVersion");
  lookup.Begin("Start GetVersion");
  HRESULT result = call.server.FindVersion(GuidText(GuidOf(guid).value_or(kNullGuid)), version.Out());
  if (Succeeded(result)) result = version->GetInfo(&info);
  if (Failed(result)) Ignore(lookup.Failure(result, "Cannot find version by GUID"));
  lookup.Trace("End GetVersion");
  return result == E_NO_SUCH_VERSION ? Refuse(result, Format("There is no version %s.", guid)) : result;
}

HRESULT VersionOperation::RefuseDefault() const {
  return info.isDefault ? Report(E_DEFAULT_VERSION, "Not allowed on DEFAULT") : S_OK;
}

HRESULT VersionOperation::Resume(const Guid& sessionId, const char* failure) const {
  const HRESULT resumed = session->Resume(sessionId, true);
  return Failed(resumed) ? Report(resumed, Replace(failure, "%s", GuidText(sessionId))) : S_OK;
}

HRESULT VersionOperation::RequireEditing(std::string_view operation) const {
  SessionState state;
  const HRESULT read = session->GetState(&state);
  if (Succeeded(read) && state.isEditing) return S_OK;
  return Check(Failed(read) ? read : E_SESSION_NOT_EDITING,
               "%s must be in an edit session (StartEditing) (version name: %s)", operation, info.name);
}

HRESULT VersionOperation::JoinAsReader(const Guid& sessionId) const {
  RETURN_IF_FAILED(Check(session.JoinIfLocked(sessionId), "ResumeServerSideSessionWithoutLock failure (sessionID: %s)",
                         GuidText(sessionId)));
  SessionState state;
  RETURN_IF_FAILED(Check(session->GetState(&state), "get_HasSessionWriteLock failure"));
  return state.isLockedByOther ? Report(E_LOCK_CONFLICT, "Lock conflicts") : S_OK;
}

}  // namespace orvane::versions
