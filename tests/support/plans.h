#pragma once

#include "support/geodatabase.h"

// Test data from plans, as users make theirs. A plan that is refused throws, with its message.
//
//   PlannedGeodatabase town(R"({"history": "branches", "tables": [{"name": "wells", "geometry": "Point"}]})");
//   Insert(town.Open("wells"), {{"shape", Point(3, 4)}});
namespace kelvo::test {

// A new file. "kelvoPlan" may be left out, and so may "spatialReference", which is kTestReference then.
class PlannedGeodatabase : public TestGeodatabase {
 public:
  explicit PlannedGeodatabase(std::string_view plan);
};

// For a file that exists; "kelvoPlan" may be left out. Gives the lines that tell what was made.
std::vector<String> Prepare(const TestGeodatabase& data, std::string_view plan);
// The message with which the plan is refused; empty when it is taken.
String RefusalOf(const TestGeodatabase& data, std::string_view plan);

// Takes the newest triggers away, as if a former release had written the file last.
void MakeFormer(const TestGeodatabase& data);

}  // namespace kelvo::test
