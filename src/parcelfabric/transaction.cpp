#include "parcelfabric/transaction.h"

#include "host/rest.h"
#include "parcelfabric/method_trace.h"

namespace orvane::parcelfabric {
namespace {

constexpr HRESULT E_SESSION_NOT_RESUMED = ResultOf(0x8004026F);

String MethodName(std::string_view name) { return Format("ParcelFabricUtil::MultiBranchTransaction::%s", name); }

ComPtr<IVersion> FindEditVersion(const MethodTrace& trace, IWorkspace* workspace, std::string_view name) {
  const auto published = query<IVersion>(workspace);
  if (!published) trace.Step("Cannot obtain version from the workspace", E_UNEXPECTED);
  const VersionInfo info = trace.Step("Cannot obtain current version name", [&] { return published->GetInfo(); });
  trace.Log("Published version: %s, edit version: %s", info.name, name);
  return trace.Step("Cannot find version", [&] { return published->FindVersion(name); });
}

void Resume(const MethodTrace& trace, const ServerSideSession& session, std::string_view sessionId) {
  if (!session) trace.Step("Not branch versioning", E_NOT_BRANCH_VERSIONED);
  const std::optional<Guid> id = GuidOf(sessionId);
  const HRESULT resumed = id ? Guarded([&] { session->Resume(*id, true); }) : E_INVALIDARG;
  if (Failed(ReportHResult(trace.Method(), resumed, "Resume service side session failure")))
    ThrowIfFailed(RefuseRequest(E_SESSION_NOT_RESUMED, "The edit session could not be resumed."));
  trace.Log("Resuming server side session succeeded.");
  if (WillLog(kLogEverything)) trace.Log(session->GetState().isEditing ? "isEditing is TRUE." : "isEditing is FALSE.");
}

}  // namespace

MultiBranchTransaction::~MultiBranchTransaction() {
  Ignore(Guarded([&] {
    const MethodTrace trace(MethodName("~MultiBranchTransaction"));
    if (!m_edit) return S_OK;
    m_edit.reset();
    trace.Log("Aborting edit operation succeeded.");
    trace.Log("Stopping editing without saving edits succeeded.");
    return S_OK;
  }));
}

void MultiBranchTransaction::StartTransaction(std::string_view gdbVersion, std::string_view sessionId,
                                              bool usePreviousEditMoment) {
  const MethodTrace trace(MethodName("StartTransaction"));
  const ComPtr<IVersion> version = FindEditVersion(trace, m_workspace, gdbVersion);
  m_workspace = query<IWorkspace>(version);
  m_session.Attach(version);
  Resume(trace, m_session, sessionId);
  if (usePreviousEditMoment) {
    trace.Step("Failed to ContinuePreviousEditOperation", [&] { m_session->ContinueOperation(); });
  }
  m_edit.emplace(version, [&](HRESULT result, std::string_view line) { trace.Step(line, result); });
  trace.Log("Starting multiuser editing succeeded.");
  trace.Log("Starting edit operation succeeded.");
}

Moment MultiBranchTransaction::GetCurrentMoment() const {
  const MethodTrace trace(MethodName("GetCurrentMoment"));
  return m_workspace->GetMoment();
}

void MultiBranchTransaction::CommitTransaction() {
  const MethodTrace trace(MethodName("CommitTransaction"));
  m_edit.value().Commit([&](HRESULT result, std::string_view line) {
    trace.Step(line.starts_with("StopEditing") ? "StopEditing(VARIANT_TRUE) failure" : line, result);
  });
  m_edit.reset();
  trace.Log("Stopping edit operation succeeded.");
  trace.Log("Stopping editing with saving edits succeeded.");
}

}  // namespace orvane::parcelfabric
