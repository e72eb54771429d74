#pragma once

#include <string_view>
#include <vector>

#include "support/geodatabase.h"

// Files as other programs see them: through no connection of ours.
namespace kelvo::test {

// A copy beside the geodatabase that nobody has open, so that the program under test is its first and last user.
String UnopenedCopy(const TestGeodatabase& data, std::string_view name);

// The lines that `spatialite` prints, with "|" between columns; empty ones are left out. Throws when a statement fails.
std::vector<String> Spatialite(const path& file, std::string_view sql);

}  // namespace kelvo::test
