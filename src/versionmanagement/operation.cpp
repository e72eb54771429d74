#include "versionmanagement/operation.h"

#include <algorithm>

#include "base/errors.h"

namespace orvane::versions {
namespace {

// Those whose first and last lines have the whole name of the handler.
constexpr std::string_view kLongTitles[] = {"VersionInfos", "LockInfos", "DiagnosticsVerify"};

}  // namespace

HRESULT Operation::Report(HRESULT failure, std::string_view message, std::string_view details) const {
  const String description = ErrorText(failure);
  const String ending = details.empty() ? "" : Format(" [%s]", details);
  return ReportPlainly(
      failure, description.empty() ? String(message) : Format("%s (%s%s)", message, description, ending), details);
}

HRESULT Operation::ReportPlainly(HRESULT failure, std::string_view message, std::string_view details) const {
  return AnswerObject(log.Failure(failure, message), details, nullptr, call.response);
}

String Operation::Title() const {
  return std::ranges::count(kLongTitles, name) > 0 ? Format("HandleREST_%sOperation", name) : name;
}

HRESULT Operation::Begin(IJSONObject** input) const {
  if (WillLog(kLogEverything)) log.Begin("Begin %s", Title());
  return name == "PurgeLock" ? ParseInput(input, "JSON ParseString failure") : ParseInput(input);
}

HRESULT Operation::GetVersions(IVersion** versions) const {
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(Check(call.server.Tables().GetWorkspace(workspace.Out()), "GetWorkspace failure"));
  if (!query<IBranchSessions>(workspace)) return Report(E_NOT_BRANCH_VERSIONED, "Not branch versioning");
  return query<IVersion>(workspace).CopyTo(versions);
}

HRESULT Operation::Answer(Members members) const {
  const auto answer = MakeJSONObject();
  for (const auto& [key, value] : members) RETURN_IF_FAILED(answer->Add(key, value));
  return AnswerDocument(call.response, answer);
}

HRESULT VersionOperation::Open(const char* failure) {
  const MethodLog lookup = call.server.LogOf("GetVersion");
  lookup.Begin("Start GetVersion");
  const HRESULT found = FindVersion();
  if (Failed(found))
    Ignore(lookup.Failure(found, found == E_UNEXPECTED ? "GetWorkspace failure" : "Cannot find version by GUID"));
  lookup.Trace("End GetVersion");
  RETURN_IF_FAILED(failure ? Check(found, failure) : found);
  return Check(session ? S_OK : E_NOT_BRANCH_VERSIONED, "Not branch versioning");
}

HRESULT VersionOperation::OpenByGuid() {
  RETURN_IF_FAILED(Check(FindVersion(), "GetVersion failure (version GUID: %s)", GuidInAddress()));
  return Check(session ? S_OK : E_NOT_BRANCH_VERSIONED, "Not branch versioning");
}

String VersionOperation::GuidInAddress() const {
  const std::string_view id = ResourceId(call, c_versions);
  return id.starts_with('{') ? String(id) : Format("{%s}", id);
}

// An address names a version by its GUID alone.
HRESULT VersionOperation::FindVersion() {
  const String guid = GuidInAddress();
  const HRESULT found = call.server.FindVersion(GuidText(GuidOf(guid).value_or(kNullGuid)), version.Out());
  if (found == E_NO_SUCH_VERSION) return Refuse(found, Format("There is no version %s.", guid));
  RETURN_IF_FAILED(found);
  workspace = query<IWorkspace>(version);
  session.Attach(version);
  return version->GetInfo(&info);
}

HRESULT VersionOperation::RefuseDefault() const {
  return info.isDefault ? Report(E_DEFAULT_VERSION, "Not allowed on DEFAULT") : S_OK;
}

HRESULT VersionOperation::CheckSession(HRESULT result, std::string_view step) const {
  return Check(result, "%s failure (sessionID: %s)", step, GuidText(sessionId));
}

HRESULT VersionOperation::IsEditing() const {
  SessionState state;
  RETURN_IF_FAILED(session->GetState(&state));
  return state.isEditing ? S_OK : E_SESSION_NOT_EDITING;
}

HRESULT VersionOperation::ResumeEditing() const {
  RETURN_IF_FAILED(CheckSession(Resume(), "ResumeServerSideSession"));
  return Check(IsEditing(), kNotEditing, name, info.name);
}

HRESULT VersionOperation::JoinAsReader() const {
  RETURN_IF_FAILED(CheckSession(session.JoinIfLocked(sessionId), "ResumeServerSideSessionWithoutLock"));
  SessionState state;
  RETURN_IF_FAILED(Check(session->GetState(&state), "get_HasSessionWriteLock failure"));
  return state.isLockedByOther ? Report(E_LOCK_CONFLICT, "Lock conflicts") : S_OK;
}

}  // namespace orvane::versions
