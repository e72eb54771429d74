#pragma once

#include <filesystem>

namespace kelvo::testing_paths {

std::filesystem::path SourceFolder();
std::filesystem::path SamplesFolder();
// The program `orvane` of the build that the running test belongs to.
std::filesystem::path Program();

}  // namespace kelvo::testing_paths
