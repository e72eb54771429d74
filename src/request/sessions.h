#pragma once

#include <string_view>

#include "com/work.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"
#include "module/platform.h"

// A client's session spans requests; one request joins it, and makes its edits in one transaction inside it:
//
//   ServerSideSession session(version);
//   session->Resume(sessionId, true);
//   EditTransaction edit(version, check);
//   ...
//   const Moment moment = edit.Commit(check);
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
  void JoinIfLocked(const Guid& sessionId) const;

  // False for data without branches.
  explicit operator bool() const { return m_sessions != nullptr; }
  IBranchSessions* operator->() const { return m_sessions; }

 private:
  ComPtr<IBranchSessions> m_sessions;
};

// Throws a result that is a failure. The line is that step's for the log.
using StepCheck = Work<void(HRESULT result, std::string_view line)>;

// A unit of work on a version, with one edit operation in it. Every way out but Commit undoes it.
class EditTransaction {
 public:
  // Fails for a caller who may not write the version, and while another session edits it.
  EditTransaction(IVersion* version, const StepCheck& check);

  // Gives the moment that the edits carry.
  Moment Commit(const StepCheck& check);

  // In which the tables to edit are opened.
  IWorkspace* Workspace() const { return m_workspace; }

 private:
  ComPtr<IWorkspace> m_workspace;
  EditGuard m_guard;
};

}  // namespace orvane
