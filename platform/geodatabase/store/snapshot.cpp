#include "geodatabase/snapshot.h"

#include "geodatabase/store/workspace_object.h"

namespace kelvo {

// SQLite keeps a connection at one state for as long as any of its statements stands on a row.
class Snapshot::Hold final : private RunningSearch {
 public:
  explicit Hold(Workspace& workspace)
      : m_workspace(&workspace), m_statement(workspace.GetStore().Prepare("SELECT 1 FROM sqlite_master")) {
    m_statement->Next();
    Enlist(workspace.GetStore());
  }
  ~Hold() { Delist(m_workspace->GetStore()); }

 private:
  void Interrupt() noexcept override { m_statement.GiveBack(); }

  ComPtr<Workspace> m_workspace;
  CachedStatement m_statement;
};

Snapshot::Snapshot() = default;
Snapshot::~Snapshot() = default;

void Snapshot::Take(IWorkspace* workspace) {
  Workspace* const own = Workspace::From(workspace);
  if (!own) Fail(E_NOINTERFACE);
  m_hold = std::make_unique<Hold>(*own);
}

}  // namespace kelvo
