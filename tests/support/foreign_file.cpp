/*
 * Starts the program on a file, picks the command out of its log and runs that in a shell, so that
 * a test follows the printed advice to the letter. Convert then finds the new GeoPackage, while
 * Renew first changes the target's name.
 */
#include "support/foreign_file.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/text.h"
#include "support/gdal.h"
#include "support/running_program.h"

namespace kelvo::test {

namespace {

String OfferedCommand(const path& file) {
  const String said = WhatIsSaidOf(file);
  // The mark is four characters long, so the command starts at line + 4 and ends before the next
  // line break.
  const size_t line = said.find("\n\n  ");
  if (line == said.npos) throw std::runtime_error("no command: " + said);
  return said.substr(line + 4, said.find('\n', line + 4) - line - 4);
}

void Paste(const String& command) {
  const ToolResult done = RunTool({"sh", "-c", command});
  EXPECT_EQ(done.exitCode, 0) << command << done.errors;
  EXPECT_EQ(done.errors, "") << command;
}

}  // namespace

String WhatIsSaidOf(const path& file) {
  RunningProgram program({file});
  program.Stop();
  return program.Log();
}

path Convert(const path& file) {
  const std::vector<path> before = ListFolder(file.parent_path());
  Paste(OfferedCommand(file));
  for (const path& made : ListFolder(file.parent_path())) {
    if (made.extension() == ".gpkg" && std::ranges::count(before, made) == 0) return made;
  }
  throw std::runtime_error("no new GeoPackage for " + file.native());
}

// A command that would make "town_2.gpkg" thus writes to "town.gpkg".
void Renew(const path& file) { Paste(Replace(OfferedCommand(file), "_2.gpkg", ".gpkg")); }

}  // namespace kelvo::test
