/*
 * Gathers the datasets of a workspace and those inside its feature datasets into one list sorted
 * by id.
 */
#include "geodatabase/all_datasets.h"

#include <algorithm>

#include "geodatabase/workspace.h"

namespace kelvo {

std::vector<ComPtr<IDataset>> ListAllDatasets(IWorkspace* workspace) {
  std::vector<ComPtr<IDataset>> datasets = workspace->GetDatasets(DatasetType::AnyDataset);
  // By index, since the insert below may move the vector; members appended are themselves visited
  // later.
  for (size_t i = 0; i < datasets.size(); ++i) {
    const auto group = query<IFeatureDataset>(datasets[i]);
    if (!group) continue;
    const std::vector<ComPtr<IDataset>> members = group->GetMembers();
    datasets.insert(datasets.end(), members.begin(), members.end());
  }
  std::ranges::sort(datasets, {}, [](const ComPtr<IDataset>& dataset) { return dataset->Id(); });
  return datasets;
}

}  // namespace kelvo
