#include "map/databases.h"

#include <filesystem>

namespace kelvo {

HRESULT Databases::Open(const String& path, IWorkspace** workspace) {
  std::error_code unresolved;
  const String real = std::filesystem::canonical(path, unresolved);
  ComPtr<IWorkspace>& open = m_open[unresolved ? path : real];
  if (!open) RETURN_IF_FAILED(OpenWorkspace(kNullGuid, path, open.Out()));
  return open.CopyTo(workspace);
}

}  // namespace kelvo
