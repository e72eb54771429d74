/*
 * Opens workspaces for a map and, within a SharedDatabases scope, shares them between the maps of
 * a thread. Scopes nest: the newest one serves, and its destructor brings the outer one back, so
 * they must end in reverse order.
 */
#include "map/databases.h"

#include <filesystem>
#include <utility>

namespace kelvo {
namespace {

thread_local Databases* t_shared = nullptr;

}  // namespace

ComPtr<IWorkspace> Databases::Open(const String& path) {
  std::error_code unresolved;
  const String real = std::filesystem::canonical(path, unresolved);
  // Keyed by the canonical path, so that two spellings of one file meet. An entry left null by a
  // failed opening is tried again.
  ComPtr<IWorkspace>& open = m_open[unresolved ? path : real];
  if (!open && t_shared && t_shared != this) open = t_shared->Open(path);
  if (open) return open;
  open = OpenWorkspace(kNullGuid, path);
  if (t_shared == this) m_snapshots.emplace_back().Take(open);
  return open;
}

SharedDatabases::SharedDatabases() : m_outer(std::exchange(t_shared, &m_databases)) {}

SharedDatabases::~SharedDatabases() { t_shared = m_outer; }

}  // namespace kelvo
