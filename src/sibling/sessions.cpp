/*
 * Ties a request to a client's session and wraps its edits in one transaction, whose operation
 * opens after multiuser editing starts and closes before it is committed.
 */
#include "sibling/sessions.h"

namespace orvane {

void ServerSideSession::Attach(IVersion* version) {
  if (m_sessions) m_sessions->Detach();
  m_sessions = query<IBranchSessions>(version);
}

void ServerSideSession::JoinIfLocked(const Guid& sessionId) const {
  const HRESULT joined = sessionId == kNullGuid ? S_OK : m_sessions->Resume(sessionId, false);
  // A lost lock counts as success here, so its error information must not linger.
  if (joined == E_NO_SESSION_LOCK) return ClearErrorInfo();
  ThrowIfFailed(joined);
}

EditTransaction::EditTransaction(IVersion* version, const StepCheck& check)
    : m_workspace(query<IWorkspace>(version)), m_guard(m_workspace) {
  check(m_guard.Start(), "StartMultiuserEditing failure");
  check(query<IUnitOfWork>(m_workspace)->StartOperation(), "StartEditOperation failure");
}

Moment EditTransaction::Commit(const StepCheck& check) {
  Moment moment = 0;
  // Taken while the edit operation is still open.
  check(m_workspace->GetMoment(&moment), "StopEditOperation failure");
  check(query<IUnitOfWork>(m_workspace)->StopOperation(), "StopEditOperation failure");
  check(m_guard.Commit(), "StopEditing failure");
  return moment;
}

}  // namespace orvane
