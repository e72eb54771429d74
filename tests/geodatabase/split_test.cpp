/*
 * Cuts a stored 10 by 10 lot with a line and checks how its area and attribute values are shared
 * between the row and the new rows that Split returns. The fixture gives three integer columns a
 * split policy each and stores one row before each test. Results are read back from the table, so
 * they show what was stored.
 */
#include <gmock/gmock.h>

#include "geometry/measure.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;

DomainPtr SplitBy(SplitPolicy policy) {
  Domain domain = *Range("policy " + std::to_string(static_cast<int>(policy)), 0, 100);
  domain.split = policy;
  return std::make_shared<Domain>(domain);
}

class SplitRow : public ::testing::Test {
 protected:
  SplitRow() {
    // A cut at x = 3 gives areas 70 and 30. The 11 trees become 8 and 3, adding up to 11 again,
    // while zone is copied and checked falls back to 0 in the new row only.
    Insert(lots, {{"shape", Box(0, 0, 10, 10)}, {"name", "A"}, {"trees", 11}, {"zone", 4}, {"checked", 9}});
    row = lots->GetRow(1);
  }

  TestGeodatabase database;
  ComPtr<ITable> lots = database.Create(Class("lots")
                                            .Polygons()
                                            .Measures()
                                            .Text("name")
                                            .Integer("trees", SplitBy(SplitPolicy::GeometryRatio))
                                            .Integer("zone", SplitBy(SplitPolicy::Duplicate))
                                            .Integer("checked", SplitBy(SplitPolicy::DefaultValue))
                                            .Default(0)
                                            .Constraint("trees > 0", "A lot needs a tree."));
  ComPtr<IRow> row;
  std::vector<ComPtr<IRow>> made;
};

TEST_F(SplitRow, TheRowKeepsTheLargestPiece) {
  made = row->Split(ShapeOf(Line({{3, -1}, {3, 11}})));
  EXPECT_THAT(Rows(lots, "object_id, shape_area, name, trees, zone, checked"),
              ElementsAre("1|70|A|8|4|9", "2|30|A|3|4|0"));
  ASSERT_EQ(made.size(), 1u);
  EXPECT_EQ(made[0]->Id(), 2);
  EXPECT_EQ(Area(row->GetShape().value()), 70);
}

TEST_F(SplitRow, IslandsThatTheLineDoesNotTouchStayWithTheRow) {
  Shape islands = ShapeOf(Box(0, 0, 10, 10));
  // Each island adds 20, so the row has 70 + 40 = 110 of 140, and 9 of the 11 trees.
  for (const double x : {20.0, 40.0}) islands.AddPart(ShapeOf(Box(x, 0, x + 5, 4)));
  row->PutShape(islands);
  row->Store();
  made = row->Split(ShapeOf(Line({{3, -1}, {3, 11}})));
  EXPECT_THAT(Rows(lots, "object_id, shape_area, trees"), ElementsAre("1|110|9", "2|30|2"));
}

TEST_F(SplitRow, PiecesKeepTheValuesThatClientsMayNotEdit) {
  TableInfo wanted = *lots->Info();
  wanted.fields[wanted.fields.Find("name")].editable = false;
  database->ChangeClass(lots, wanted);
  made = row->Split(ShapeOf(Line({{3, -1}, {3, 11}})));
  EXPECT_THAT(Rows(lots, "name"), ElementsAre("A", "A"));
}

TEST_F(SplitRow, AMissOrARefusedPieceChangesNothing) {
  EXPECT_EQ(Guarded([&] { row->Split(ShapeOf(Line({{3, -1}, {3, 5}}))); }), E_NO_CUT);
  // The sliver has 5 of 100 units of area, a share of 0.55 trees. The domain admits 0 but the
  // constraint does not.
  EXPECT_EQ(Guarded([&] { row->Split(ShapeOf(Line({{0.5, -1}, {0.5, 11}}))); }), E_FIELD_VALUE);
  EXPECT_THAT(Rows(lots, "shape_area, trees"), ElementsAre("100|11"));
}

}  // namespace
}  // namespace kelvo::test
