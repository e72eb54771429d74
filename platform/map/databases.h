#pragma once

#include <map>

#include "geodatabase/all_datasets.h"
#include "geodatabase/workspace.h"

namespace kelvo {

// The workspaces of one map. Layers on the same file share one, since callers compare by identity.
class Databases {
 public:
  HRESULT Open(const String& path, IWorkspace** workspace);

 private:
  std::map<String, ComPtr<IWorkspace>> m_open;
};

}  // namespace kelvo
