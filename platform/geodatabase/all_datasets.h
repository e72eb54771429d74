#pragma once

#include <vector>

#include "geodatabase/dataset.h"

// The datasets of a workspace, wherever they stand in it.
namespace kelvo {

// Those at top level and the members of feature datasets, by ascending id.
std::vector<ComPtr<IDataset>> ListAllDatasets(IWorkspace* workspace);

}  // namespace kelvo
