#include <gtest/gtest.h>

#include "base/process.h"
#include "support/geodatabase.h"
#include "support/paths.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

TEST(OutsideReaders, AgreeOnEveryLayerOfTheSample) {
  const TempFolder folder;
  for (const char* file : {"town.gpkg", "town.map.json"}) {
    std::filesystem::copy_file(testing_paths::SamplesFolder() / file, folder.Path() / file);
  }
  RunningProgram program({folder.Path() / "town.map.json"});

  // The system's own Python is the one that has the protobuf package.
  const std::vector<String> command = {
      "/usr/bin/python3", testing_paths::SourceFolder() / "tests/query/judge_answers.py",
      program.Url() + "/rest/services/town/Orvane", testing_paths::SourceFolder() / "platform"};
  EXPECT_EQ(StartProcess(command).Wait(-1), 0);
}

}  // namespace
}  // namespace kelvo::test
