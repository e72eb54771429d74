#pragma once

#include <vector>

#include "base/files.h"

// A folder of CSV files as a workspace.
namespace kelvo {

struct IWorkspace;

HRESULT OpenTextFolder(std::string_view folder, IWorkspace** workspace);
// A folder that exists is taken as it is: none of its files is ever overwritten.
HRESULT CreateTextFolder(std::string_view folder, IWorkspace** workspace);

// Those that are tables, by name.
HRESULT ListTextFiles(const path& folder, std::vector<path>* files);

}  // namespace kelvo
