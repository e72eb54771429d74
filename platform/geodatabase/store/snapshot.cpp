#include "geodatabase/snapshot.h"

#include "geodatabase/store/store.h"

namespace kelvo {

// SQLite keeps a connection at one state for as long as any of its statements stands on a row.
class Snapshot::Hold final : private RunningSearch {
 public:
  explicit Hold(IWorkspace& workspace)
      : m_workspace(&workspace), m_statement(workspace.GetStore().Prepare("SELECT 1 FROM sqlite_master")) {
    m_statement->Next();
    Enlist(workspace.GetStore());
  }
  ~Hold() { Delist(m_workspace->GetStore()); }

 private:
  void Interrupt() noexcept override { m_statement.GiveBack(); }

  ComPtr<IWorkspace> m_workspace;
  CachedStatement m_statement;
};

Snapshot::Snapshot() = default;
Snapshot::~Snapshot() = default;

void Snapshot::Take(IWorkspace* workspace) {
  if (!workspace) Fail(E_POINTER);
  m_hold = std::make_unique<Hold>(*workspace);
}

}  // namespace kelvo
