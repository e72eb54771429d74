#pragma once

#include "base/text.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"
#include "module/platform.h"

// A client's session spans requests; one request joins it, and makes its edits in one transaction inside it:
//
//   ServerSideSession session(version);
//   RETURN_IF_FAILED(session->Resume(sessionId, true));
//   EditTransaction edit(version);
//   RETURN_IF_FAILED(edit.Start());
//   ...
//   RETURN_IF_FAILED(edit.Commit(&moment));
namespace orvane {

// The sessions of a version, for one request: its end lets go of the one that was joined, which lives on. Declare it
// before the transaction, so that the edit ends first.
class ServerSideSession {
 public:
  ServerSideSession() = default;
  explicit ServerSideSession(IVersion* version) { Attach(version); }
  ServerSideSession(const ServerSideSession&) = delete;
  ServerSideSession& operator=(const ServerSideSession&) = delete;
  ~ServerSideSession() { Attach(nullptr); }

  void Attach(IVersion* version);
  // For a request that needs no session: passes over the null GUID and a session that has lost its lock, and renews
  // nothing. Another user's session is E_ACCESSDENIED.
  HRESULT JoinIfLocked(const Guid& sessionId) const;

  // False for data without branches.
  explicit operator bool() const { return m_sessions != nullptr; }
  IBranchSessions* operator->() const { return m_sessions; }

 private:
  ComPtr<IBranchSessions> m_sessions;
};

// A unit of work on a version, with one edit operation in it. Every way out but Commit undoes it.
class EditTransaction {
 public:
  explicit EditTransaction(IVersion* version) : m_workspace(query<IWorkspace>(version)), m_guard(m_workspace) {}

  // Fails for a caller who may not write the version, and while another session edits it.
  HRESULT Start();
  // Gives the moment that the edits carry.
  HRESULT Commit(Moment* moment);

  // The line for the log after one of the two has failed.
  String Failure() const { return Format("%s failure", m_step); }

  // In which the tables to edit are opened.
  IWorkspace* Workspace() const { return m_workspace; }

 private:
  ComPtr<IWorkspace> m_workspace;
  EditGuard m_guard;
  const char* m_step = "StartMultiuserEditing";
};

}  // namespace orvane
