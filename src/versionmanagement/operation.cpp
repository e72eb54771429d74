#include "versionmanagement/operation.h"

#include <algorithm>

#include "base/errors.h"

namespace orvane::versions {
namespace {

// The first line of a request is "Begin" and its name, without the time; the last is "End" and its name, with it.
// These differ.
struct Wording {
  std::string_view name;
  bool namesHandler = false, timesBegin = false, timesEnd = true;
  const char* parseFailure = "ParseString failure";

  String Title() const { return namesHandler ? Format("HandleREST_%sOperation", name) : String(name); }
};

constexpr Wording kWordings[] = {
    {.name = "VersionInfos", .namesHandler = true},
    {.name = "LockInfos", .namesHandler = true, .timesEnd = false},
    {.name = "DiagnosticsVerify", .namesHandler = true, .timesBegin = true},
    {.name = "RestoreRows", .timesBegin = true},
    {.name = "LocksResource", .timesEnd = false},
    {.name = "PurgeLock", .timesEnd = false, .parseFailure = "JSON ParseString failure"},
};

Wording WordingOf(std::string_view name) {
  const Wording* found = std::ranges::find(kWordings, name, &Wording::name);
  return found == std::end(kWordings) ? Wording{name} : *found;
}

void Trace(const MethodLog& log, bool withTime, const String& line) { withTime ? log.Trace(line) : log.Begin(line); }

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

HRESULT Operation::Begin(IJSONObject** input) const {
  const Wording wording = WordingOf(name);
  if (WillLog(kLogEverything)) Trace(log, wording.timesBegin, "Begin " + wording.Title());
  return ParseInput(input, wording.parseFailure);
}

void Operation::LogEnd(std::string_view more) const {
  const Wording wording = WordingOf(name);
  Trace(log, wording.timesEnd, Format("End %s%s", wording.Title(), more));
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
