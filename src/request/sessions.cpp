/*
 * Ties a request to a version's sessions and wraps its edits in one transaction.
 */
#include "request/sessions.h"

namespace orvane {

void ServerSideSession::Attach(IVersion* version) {
  if (m_sessions) m_sessions->Detach();
  m_sessions = query<IBranchSessions>(version);
}

void ServerSideSession::JoinIfLocked(const Guid& sessionId) const {
  // Returns before m_sessions is used; any other id needs a version with sessions attached.
  if (sessionId == kNullGuid) return;
  try {
    m_sessions->Resume(sessionId, false);
  } catch (const HResultError& failure) {
    if (failure.code != E_NO_SESSION_LOCK) throw;
  }
}

EditTransaction::EditTransaction(IVersion* version, const StepCheck& check)
    : m_workspace(query<IWorkspace>(version)), m_guard(m_workspace) {
  // Guarded makes a thrown error a result, so check can log its line. If check throws, m_guard is
  // already built and its destructor runs.
  check(Guarded([&] { m_guard.Start(); }), "StartMultiuserEditing failure");
  check(Guarded([&] { query<IUnitOfWork>(m_workspace)->StartOperation(); }), "StartEditOperation failure");
}

Moment EditTransaction::Commit(const StepCheck& check) {
  Moment moment = 0;
  // Read while the operation is still open; the operation must stop before the guard commits.
  check(Guarded([&] { moment = m_workspace->GetMoment(); }), "StopEditOperation failure");
  check(Guarded([&] { query<IUnitOfWork>(m_workspace)->StopOperation(); }), "StopEditOperation failure");
  check(Guarded([&] { m_guard.Commit(); }), "StopEditing failure");
  return moment;
}

}  // namespace orvane
