/*
 * Carries a request through its common steps: it logs the first line, parses the input, finds the
 * version by the GUID in the address, joins the client's session, and logs and answers the
 * outcome. Opening a version has to come before the session steps and the refusal of DEFAULT,
 * because it fills the version, workspace, info and session that they use. A reported failure is
 * written to the log and to the response in one go, and its code is returned for the caller to
 * give up with. The wording of the first and last lines is looked up by the operation's name.
 */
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

// Only names that depart from the defaults are listed. Any other name, such as "Post", is its own
// title, begins without the time and ends with it.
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

// The log's Begin is chosen here because it writes no time, not because a request starts: the last
// line of "PurgeLock" goes through it too.
void Trace(const MethodLog& log, bool withTime, const String& line) { withTime ? log.Trace(line) : log.Begin(line); }

}  // namespace

// With message M, description D and details 7 the line reads "M (D [7])". If the code has no
// description, the line is M alone and the details go only into the answer.
HRESULT Operation::Report(HRESULT failure, std::string_view message, std::string_view details) const {
  const String description = ErrorText(failure);
  const String ending = details.empty() ? "" : Format(" [%s]", details);
  return ReportPlainly(
      failure, description.empty() ? String(message) : Format("%s (%s%s)", message, description, ending), details);
}

HRESULT Operation::ReportPlainly(HRESULT failure, std::string_view message, std::string_view details) const {
  return AnswerObject(log.Failure(failure, message), details, nullptr, call.response);
}

ComPtr<IJSONObject> Operation::Begin() const {
  const Wording wording = WordingOf(name);
  if (WillLog(kLogEverything)) Trace(log, wording.timesBegin, "Begin " + wording.Title());
  return ParseInput(wording.parseFailure);
}

void Operation::LogEnd(std::string_view more) const {
  const Wording wording = WordingOf(name);
  Trace(log, wording.timesEnd, Format("End %s%s", wording.Title(), more));
}

ComPtr<IVersion> Operation::GetVersions() const {
  const ComPtr<IWorkspace> workspace =
      Check([&] { return call.server.Tables().GetWorkspace(); }, "GetWorkspace failure");
  // A workspace that does not offer IBranchSessions has no branch versions, and is refused before
  // it is used as a version.
  if (!query<IBranchSessions>(workspace)) Fail(Report(E_NOT_BRANCH_VERSIONED, "Not branch versioning"));
  return query<IVersion>(workspace);
}

void Operation::Answer(Members members) const {
  const auto answer = MakeJSONObject();
  for (const auto& [key, value] : members) answer->Put(key, value);
  AnswerDocument(call.response, answer);
}

void VersionOperation::Open(const char* failure) {
  const MethodLog lookup = call.server.LogOf("GetVersion");
  lookup.Begin("Start GetVersion");
  // The failure is held back so that the lookup's own log gets its last line in either case; it is
  // raised only after that.
  const HRESULT found = Guarded([&] { FindVersion(); });
  if (Failed(found))
    Ignore(lookup.Failure(found, found == E_UNEXPECTED ? "GetWorkspace failure" : "Cannot find version by GUID"));
  lookup.Trace("End GetVersion");
  failure ? Check(found, failure) : ThrowIfFailed(found);
  Check(session ? S_OK : E_NOT_BRANCH_VERSIONED, "Not branch versioning");
}

void VersionOperation::OpenByGuid() {
  Check([&] { FindVersion(); }, "GetVersion failure (version GUID: %s)", GuidInAddress());
  Check(session ? S_OK : E_NOT_BRANCH_VERSIONED, "Not branch versioning");
}

String VersionOperation::GuidInAddress() const {
  const std::string_view id = ResourceId(call, c_versions);
  return id.starts_with('{') ? String(id) : Format("{%s}", id);
}

// An address names a version by its GUID alone.
void VersionOperation::FindVersion() {
  const String guid = GuidInAddress();
  // Text that is not a GUID is looked up as kNullGuid instead of being refused here. The message
  // below quotes the text of the address, not the GUID looked up.
  const HRESULT found =
      GuardedOut(&version, [&] { return call.server.FindVersion(GuidText(GuidOf(guid).value_or(kNullGuid))); });
  if (found == E_NO_SUCH_VERSION) Fail(found, Format("There is no version %s.", guid));
  ThrowIfFailed(found);
  workspace = query<IWorkspace>(version);
  session.Attach(version);
  info = version->GetInfo();
}

void VersionOperation::RefuseDefault() const {
  if (info.isDefault) Fail(Report(E_DEFAULT_VERSION, "Not allowed on DEFAULT"));
}

void VersionOperation::RequireEditing() const {
  const SessionState state = session->GetState();
  if (!state.isEditing) Fail(E_SESSION_NOT_EDITING);
}

void VersionOperation::ResumeEditing() const {
  // Resume has to come first, since RequireEditing reads the state of the joined session.
  CheckSession([&] { Resume(); }, "ResumeServerSideSession");
  Check([&] { RequireEditing(); }, kNotEditing, name, info.name);
}

void VersionOperation::JoinAsReader() const {
  CheckSession([&] { session.JoinIfLocked(sessionId); }, "ResumeServerSideSessionWithoutLock");
  // Read after the join, so that the state is that of the caller's session and a lock of its own
  // is not taken for another's.
  const SessionState state = Check([&] { return session->GetState(); }, "get_HasSessionWriteLock failure");
  if (state.isLockedByOther) Fail(Report(E_LOCK_CONFLICT, "Lock conflicts"));
}

}  // namespace orvane::versions
