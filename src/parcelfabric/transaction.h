#pragma once

#include <optional>

#include "request/sessions.h"

namespace orvane::parcelfabric {

// The edit of one request: in the client's version, inside the client's session, with each step in the log. Every way
// out but CommitTransaction undoes it. These throw.
class MultiBranchTransaction {
 public:
  explicit MultiBranchTransaction(IWorkspace* published) : m_workspace(published) {}
  MultiBranchTransaction(const MultiBranchTransaction&) = delete;
  MultiBranchTransaction& operator=(const MultiBranchTransaction&) = delete;
  ~MultiBranchTransaction();

  // Fails for a session that is not the caller's in that version, and for a caller who may not write it.
  void StartTransaction(std::string_view gdbVersion, std::string_view sessionId, bool usePreviousEditMoment);
  // That which the edits will carry.
  Moment GetCurrentMoment() const;
  void CommitTransaction();

  // After the start that of the client's version.
  IWorkspace* Workspace() const { return m_workspace; }

 private:
  ComPtr<IWorkspace> m_workspace;
  ServerSideSession m_session;
  std::optional<EditTransaction> m_edit;  // while it is open
};

}  // namespace orvane::parcelfabric
