#pragma once

#include <map>
#include <vector>

#include "geodatabase/dataset.h"
#include "geodatabase/workspace.h"

namespace kelvo {

// The workspaces of one map. Layers on the same file share one, since callers compare by identity.
class Databases {
 public:
  HRESULT Open(const String& path, IWorkspace** workspace);

 private:
  std::map<String, ComPtr<IWorkspace>> m_open;
};

// Those at top level and the members of feature datasets, by ascending id.
HRESULT ListAllDatasets(IWorkspace* workspace, std::vector<ComPtr<IDataset>>* datasets);

}  // namespace kelvo
