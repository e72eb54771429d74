#include "geodatabase/snapshot.h"

#include "geodatabase/store/workspace_object.h"

namespace kelvo {

// SQLite keeps a connection at one state for as long as any of its statements stands on a row.
class Snapshot::Hold final : private RunningSearch {
 public:
  explicit Hold(Workspace& workspace) : m_workspace(&workspace) { Enlist(workspace.GetStore()); }
  ~Hold() { Delist(m_workspace->GetStore()); }

  HRESULT Start() {
    RETURN_IF_FAILED(m_workspace->GetStore().Prepare("SELECT 1 FROM sqlite_master", &m_statement));
    return m_statement->Step();
  }

 private:
  void Interrupt() noexcept override { m_statement.GiveBack(); }

  ComPtr<Workspace> m_workspace;
  CachedStatement m_statement;
};

Snapshot::Snapshot() = default;
Snapshot::~Snapshot() = default;

HRESULT Snapshot::Take(IWorkspace* workspace) {
  Workspace* const own = Workspace::From(workspace);
  if (!own) return E_NOINTERFACE;
  m_hold = std::make_unique<Hold>(*own);
  return m_hold->Start();
}

}  // namespace kelvo
