#include "geodatabase/all_datasets.h"

#include <algorithm>

#include "geodatabase/workspace.h"

namespace kelvo {

HRESULT ListAllDatasets(IWorkspace* workspace, std::vector<ComPtr<IDataset>>* datasets) {
  RETURN_IF_FAILED(workspace->GetDatasets(DatasetType::AnyDataset, datasets));
  for (size_t i = 0; i < datasets->size(); ++i) {
    const auto group = query<IFeatureDataset>((*datasets)[i]);
    if (!group) continue;
    std::vector<ComPtr<IDataset>> members;
    RETURN_IF_FAILED(group->GetMembers(&members));
    datasets->insert(datasets->end(), members.begin(), members.end());
  }
  std::ranges::sort(*datasets, {}, [](const ComPtr<IDataset>& dataset) { return dataset->Id(); });
  return S_OK;
}

}  // namespace kelvo
