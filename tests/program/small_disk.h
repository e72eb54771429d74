#pragma once

#include <string_view>
#include <vector>

#include "base/files.h"

namespace kelvo::test {

// Some users may not. Makes the folder.
bool MayMountDisk(const path& disk);
// For RunningProgram: the program behind it has a disk of 60 MB there, of its own. The shell's command comes first.
std::vector<String> OnSmallDisk(const path& disk, std::string_view first);

}  // namespace kelvo::test
