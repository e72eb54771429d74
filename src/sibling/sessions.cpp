#include "sibling/sessions.h"

namespace orvane {

void ServerSideSession::Attach(IVersion* version) {
  if (m_sessions) m_sessions->Detach();
  m_sessions = query<IBranchSessions>(version);
}

HRESULT ServerSideSession::JoinIfLocked(const Guid& sessionId) const {
  const HRESULT joined = sessionId == kNullGuid ? S_OK : m_sessions->Resume(sessionId, false);
  if (joined != E_NO_SESSION_LOCK) return joined;
  ClearErrorInfo();
  return S_FALSE;
}

HRESULT EditTransaction::Start() {
  RETURN_IF_FAILED(m_guard.Start());
  m_step = "StartEditOperation";
  return query<IUnitOfWork>(m_workspace)->StartOperation();
}

HRESULT EditTransaction::Commit(Moment* moment) {
  m_step = "StopEditOperation";
  RETURN_IF_FAILED(m_workspace->GetMoment(moment));
  RETURN_IF_FAILED(query<IUnitOfWork>(m_workspace)->StopOperation());
  m_step = "StopEditing";
  return m_guard.Commit();
}

}  // namespace orvane
