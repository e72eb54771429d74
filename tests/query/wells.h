#pragma once

#include <gmock/gmock.h>

#include "support/json_keys.h"
#include "support/test_service.h"

namespace kelvo::test {

// Layer 0, three wells whose "secret" the map hides, and table 1, two notes. One answer holds four features.
class WellsTest : public ::testing::Test {
 protected:
  WellsTest() {
    Insert(wells, {{"name", "Old"}, {"depth", 10}, {"secret", 1}, {"shape", Point(0, 0)}});
    Insert(wells, {{"name", "New"}, {"depth", 20}, {"secret", 2}, {"shape", Point(100, 50)}});
    Insert(wells, {{"name", "Dry"}, {"depth", 20}, {"secret", 3}, {"shape", Point(40, 80)}});
    Insert(notes, {{"text", "first"}});
    Insert(notes, {{"text", "second"}});
  }

  TestService Start(ServiceOptions options = {}) {
    options.map = R"({"maxRecordCount": 4, "maxRecordCountFactor": 3,
      "layers": [{"id": 0, "name": "Wells", "source": "wells", "displayField": "name",
                  "fields": [{"name": "secret", "visible": false}]}],
      "tables": [{"id": 1, "name": "Notes", "source": "notes"}]})";
    return TestService(town, std::move(options));
  }

  TestGeodatabase town;
  ComPtr<ITable> wells =
      town.Create(Class("wells").Points().Text("name", 20).Integer("depth", Range("depths", 0, 99)).Integer("secret"));
  ComPtr<ITable> notes = town.Create(Class("notes").Text("text", 40).Date("seen").Add("day", FieldType::DateOnly));
};

// A request for all rows with these members more.
inline String AllRows(std::string_view members = "") {
  return Format(R"({"where": "1=1"%s%s})", members.empty() ? "" : ", ", members);
}

}  // namespace kelvo::test
