#include <gmock/gmock.h>

#include "geodatabase/history.h"
#include "support/geodatabase.h"
#include "support/paths.h"

namespace kelvo::test {
namespace {

// The sample is a committed file: this fails when the catalogue has changed and `make_sample` was not run again.
TEST(Sample, IsReadAndEditedByThisProgram) {
  const TestGeodatabase town = TestGeodatabase::CopyOf(testing_paths::SamplesFolder() / "town.gpkg");
  const auto trees = town.Open("trees"), inspections = town.Open("inspections");
  EXPECT_EQ(Rows(inspections, "creator").at(0), "forester");
  const size_t inspected = Rows(inspections, "object_id").size();
  const Moment before = town->GetMoment();
  Delete(trees, 3);
  const Moment after = town->GetMoment();

  EXPECT_EQ(Rows(inspections, "object_id").size(), inspected - 2);
  const DifferenceIds changes = GetDifferenceIds(trees, before, after);
  EXPECT_EQ(changes.deletes, IdSet{3});

  const TestGeodatabase fresh;
  const String columns =
      "SELECT t.name, c.name FROM sqlite_master t, pragma_table_info(t.name) c "
      "WHERE t.name GLOB 'kelvo_*' AND t.name NOT GLOB '*[0-9]*' AND t.type = 'table' ORDER BY 1, 2";
  EXPECT_EQ(town.Sql(columns), fresh.Sql(columns));
}

}  // namespace
}  // namespace kelvo::test
