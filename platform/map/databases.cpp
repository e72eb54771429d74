#include "map/databases.h"

#include <filesystem>
#include <utility>

namespace kelvo {
namespace {

thread_local Databases* t_shared = nullptr;

}  // namespace

HRESULT Databases::Open(const String& path, IWorkspace** workspace) {
  std::error_code unresolved;
  const String real = std::filesystem::canonical(path, unresolved);
  ComPtr<IWorkspace>& open = m_open[unresolved ? path : real];
  if (!open) {
    const bool isShared = t_shared && t_shared != this;
    RETURN_IF_FAILED(isShared ? t_shared->Open(path, open.Out()) : OpenWorkspace(kNullGuid, path, open.Out()));
  }
  return open.CopyTo(workspace);
}

SharedDatabases::SharedDatabases() : m_outer(std::exchange(t_shared, &m_databases)) {}

SharedDatabases::~SharedDatabases() { t_shared = m_outer; }

}  // namespace kelvo
