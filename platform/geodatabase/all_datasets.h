#pragma once

#include <vector>

#include "geodatabase/dataset.h"

// The datasets of a workspace, wherever they stand in it.
namespace kelvo {

// Those at top level and the members of feature datasets, by ascending id.
std::vector<ComPtr<IDataset>> ListAllDatasets(IWorkspace* workspace);
// For callers who still hand HRESULTs on.
inline HRESULT ListAllDatasets(IWorkspace* workspace, std::vector<ComPtr<IDataset>>* datasets) {
  return GuardedOut(datasets, [&] { return ListAllDatasets(workspace); });
}

}  // namespace kelvo
