#include "parcelfabric/transaction.h"

#include "host/rest.h"
#include "parcelfabric/method_trace.h"

namespace orvane::parcelfabric {
namespace {

constexpr HRESULT E_SESSION_NOT_RESUMED = ResultOf(0x8004026F);

String MethodName(std::string_view name) { return Format("ParcelFabricUtil::MultiBranchTransaction::%s", name); }

HRESULT FindEditVersion(const MethodTrace& trace, IWorkspace* workspace, std::string_view name, IVersion** version) {
  const auto published = query<IVersion>(workspace);
  if (!published) return trace.Report(E_UNEXPECTED, "Cannot obtain version from the workspace");
  VersionInfo info;
  RETURN_IF_FAILED(trace.Report(published->GetInfo(&info), "Cannot obtain current version name"));
  trace.Log("Published version: %s, edit version: %s", info.name, name);
  return trace.Report(published->FindVersion(name, version), "Cannot find version");
}

HRESULT Resume(const MethodTrace& trace, const ServerSideSession& session, std::string_view sessionId) {
  if (!session) return trace.Report(E_NOT_BRANCH_VERSIONED, "Not branch versioning");
  const std::optional<Guid> id = GuidOf(sessionId);
  const HRESULT resumed =
      trace.Report(id ? session->Resume(*id, true) : E_INVALIDARG, "Resume service side session failure");
  if (Failed(resumed)) return RefuseRequest(E_SESSION_NOT_RESUMED, "The edit session could not be resumed.");
  trace.Log("Resuming server side session succeeded.");
  if (SessionState state; WillLog(kLogEverything)) {
    RETURN_IF_FAILED(session->GetState(&state));
    trace.Log(state.isEditing ? "isEditing is TRUE." : "isEditing is FALSE.");
  }
  return S_OK;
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

HRESULT MultiBranchTransaction::StartTransaction(std::string_view gdbVersion, std::string_view sessionId,
                                                 bool usePreviousEditMoment) {
  const MethodTrace trace(MethodName("StartTransaction"));
  ComPtr<IVersion> version;
  RETURN_IF_FAILED(FindEditVersion(trace, m_workspace, gdbVersion, version.Out()));
  m_workspace = query<IWorkspace>(version);
  m_session.Attach(version);
  RETURN_IF_FAILED(Resume(trace, m_session, sessionId));
  if (usePreviousEditMoment)
    RETURN_IF_FAILED(trace.Report(m_session->ContinueOperation(), "Failed to ContinuePreviousEditOperation"));
  if (const HRESULT started = m_edit.emplace(version).Start(); Failed(started)) {
    const String line = m_edit->Failure();
    m_edit.reset();
    return trace.Report(started, line);
  }
  trace.Log("Starting multiuser editing succeeded.");
  trace.Log("Starting edit operation succeeded.");
  return S_OK;
}

HRESULT MultiBranchTransaction::GetCurrentMoment(Moment* moment) const {
  const MethodTrace trace(MethodName("GetCurrentMoment"));
  return m_workspace->GetMoment(moment);
}

HRESULT MultiBranchTransaction::CommitTransaction() {
  const MethodTrace trace(MethodName("CommitTransaction"));
  Moment moment = 0;
  if (const HRESULT saved = m_edit.value().Commit(&moment); Failed(saved)) {
    const String line = m_edit->Failure();
    return trace.Report(saved, line.starts_with("StopEditing") ? "StopEditing(VARIANT_TRUE) failure" : line);
  }
  m_edit.reset();
  trace.Log("Stopping edit operation succeeded.");
  trace.Log("Stopping editing with saving edits succeeded.");
  return S_OK;
}

}  // namespace orvane::parcelfabric
