#include "support/foreign_file.h"

#include <gtest/gtest.h>

#include "support/gdal.h"
#include "support/running_program.h"

namespace kelvo::test {

String WhatIsSaidOf(const path& file) {
  RunningProgram program({file});
  program.Stop();
  return program.Log();
}

path Convert(const path& file) {
  const String said = WhatIsSaidOf(file);
  const size_t line = said.find("\n\n  ");
  if (line == said.npos) throw std::runtime_error("no command: " + said);
  const String command = said.substr(line + 4, said.find('\n', line + 4) - line - 4);
  const ToolResult done = RunTool({"sh", "-c", command});
  EXPECT_EQ(done.exitCode, 0) << command << done.errors;
  EXPECT_EQ(done.errors, "") << command;
  return path(file).replace_extension("gpkg");
}

}  // namespace kelvo::test
