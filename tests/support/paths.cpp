/*
 * Finds the source tree, the samples and the program from where the running test's executable
 * lies, so that the working directory does not matter.
 */
#include "support/paths.h"

namespace kelvo::testing_paths {
namespace {

std::filesystem::path TestsFolder() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

}  // namespace

std::filesystem::path SourceFolder() { return std::filesystem::canonical(TestsFolder() / ORVANE_SOURCE_FOLDER); }

std::filesystem::path SamplesFolder() { return SourceFolder() / "samples"; }

std::filesystem::path Program() { return TestsFolder().parent_path() / "orvane"; }

}  // namespace kelvo::testing_paths
