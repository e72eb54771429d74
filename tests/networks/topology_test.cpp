/*
 * Checks which edits a topology records as dirty areas, how these areas fare between versions, and
 * which plans are accepted or refused. The tests build a geodatabase from a JSON plan, whose two
 * tables are mostly fixed and whose topologies are filled in, then edit rows and read
 * land_dirty_areas back as short texts. That table fills as a side effect of the edits, so the
 * order of the edits fixes the order of the expected boxes.
 */
#include "networks/topology.h"

#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// A fragment without its outer braces, which PlanWithTopologies puts round it together with the
// topologies.
constexpr std::string_view kTables = R"("history": "branches", "tables": [
  {"name": "lots", "geometry": "Polygon", "fields": [{"name": "owner", "type": "String"}, {"name": "kind", "type": "Integer"}],
   "subtypes": {"field": "kind", "codes": [{"code": 1, "name": "Built"}, {"code": 2, "name": "Open"}]}},
  {"name": "roads", "geometry": "Polyline"}])";

String PlanWithTopologies(std::string_view topologies) {
  return Format(R"({%s, "topologies": [%s]})", kTables, topologies);
}

const String kLand =
    PlanWithTopologies(R"({"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots", "subtype": 1}]})");

// Their boxes without the tolerance.
std::vector<String> DirtyAreas(IWorkspace* workspace) {
  const ComPtr<ITable> areas = workspace->OpenTable("land_dirty_areas");
  const ComPtr<ICursor> cursor = areas->Search({.orderBy = "object_id"}, false);
  std::vector<String> boxes;
  while (const ComPtr<IRow> row = cursor->NextRow()) {
    Envelope box = row->GetShape().value().Bounds();
    box.Expand(-0.001, -0.001, false);
    // Adding 0.0 turns a negative zero into a plain one, which %g would otherwise print as -0.
    // Rounding to five decimals removes the noise that taking off the tolerance leaves behind.
    const auto rounded = [](double value) { return std::round(value * 1e5) / 1e5 + 0.0; };
    boxes.push_back(Format("%g %g %g %g", rounded(box.xMin), rounded(box.yMin), rounded(box.xMax), rounded(box.yMax)));
  }
  return boxes;
}

void Clean(ITable* areas) { areas->DeleteRows({.where = "object_id > 0"}); }

// In order, the four boxes come from the insert, the move, the new kind and the delete. The move
// gives one box round the old and the new place: 0 0 1 1 and 2 2 3 3 make 0 0 3 3. An update with
// an equal shape, a row without a shape, a table outside the rules and an error class add nothing.
TEST(Topology, EditsThatItsRulesCanSeeLeaveDirtyAreas) {
  PlannedGeodatabase data(kLand);
  const auto lots = data.Open("lots");
  const int64_t lot = Insert(lots, {{"shape", Box(0, 0, 1, 1)}});
  Update(lots, lot, {{"owner", "Ann"}, {"shape", Box(0, 0, 1, 1)}});
  Update(lots, lot, {{"shape", Box(2, 2, 3, 3)}});
  Update(lots, lot, {{"kind", 2}});
  Insert(lots, {{"owner", "without a shape"}});
  Insert(data.Open("roads"), {{"shape", Line({{7, 7}, {8, 8}})}});
  Insert(data.Open("land_point_errors"), {{"shape", Point(9, 9)}});
  Delete(lots, lot);
  EXPECT_THAT(DirtyAreas(data.Get()), ElementsAre("0 0 1 1", "0 0 3 3", "2 2 3 3", "2 2 3 3"));
  EXPECT_TRUE(IsInTopology(lots));
  EXPECT_FALSE(IsInTopology(data.Open("roads")));
  EXPECT_TRUE(IsTopologyErrorClass(data.Open("land_point_errors")));
}

TEST(Topology, DirtyAreasBelongToTheirVersionAndComeAgainWhenItMeetsOtherEdits) {
  PlannedGeodatabase data(kLand);
  const As owner(kAdministrator);
  Insert(data.Open("lots"), {{"shape", Box(8, 8, 9, 9)}});
  const Branch draft = Branch::Create(data.Get(), "draft");
  const int64_t lot = Insert(draft.Open("lots"), {{"shape", Box(0, 0, 2, 2)}});
  EXPECT_THAT(DirtyAreas(data.Get()), ElementsAre("8 8 9 9"));
  EXPECT_THAT(DirtyAreas(draft.workspace), ElementsAre("8 8 9 9", "0 0 2 2"));

  // One side has shrunk the first area and the other has removed it: no conflict, and nothing new to look at.
  Clean(draft.Open("land_dirty_areas"));
  Update(data.Open("land_dirty_areas"), 1, {{"shape", Box(8, 8, 8.5, 9)}});
  EXPECT_FALSE(draft.Reconcile());
  EXPECT_THAT(DirtyAreas(draft.workspace), IsEmpty());

  // This lot and the draft's lot share the square from 1 to 2, so the reconcile marks the draft's
  // lot again, although both sides have emptied their tables.
  Insert(data.Open("lots"), {{"shape", Box(1, 1, 3, 3)}});
  Clean(data.Open("land_dirty_areas"));
  EXPECT_FALSE(draft.Reconcile());
  EXPECT_THAT(DirtyAreas(draft.workspace), ElementsAre("0 0 2 2"));

  Clean(draft.Open("land_dirty_areas"));
  RestoreRows(draft.Open("lots"), {lot});
  EXPECT_THAT(DirtyAreas(draft.workspace), ElementsAre("0 0 2 2"));
}

TEST(Topology, APlanAddsRulesAndSwitchesItAndThenAllIsDirty) {
  PlannedGeodatabase data(
      PlanWithTopologies(R"({"name": "land", "enabled": false, "rules": [{"rule": "NoGaps", "table": "lots"}]})"));
  Insert(data.Open("lots"), {{"shape", Box(0, 0, 1, 1)}});
  Insert(data.Open("roads"), {{"shape", Line({{4, 4}, {5, 6}})}});
  EXPECT_THAT(DirtyAreas(data.Get()), IsEmpty());

  const String more = PlanWithTopologies(R"({"name": "land", "enabled": true, "rules": [
    {"rule": "BoundaryCoveredBy", "table": "lots", "other": "roads"}, {"rule": "NoGaps", "table": "lots"}]})");
  EXPECT_THAT(Prepare(data, more), ElementsAre("land: changed topology"));
  EXPECT_THAT(Prepare(data, more), IsEmpty());
  // One area spans the rows of both tables: the lot begins at 0 0 and the road ends at 5 6.
  EXPECT_THAT(DirtyAreas(data.Connect()), ElementsAre("0 0 5 6"));
  // The older rule keeps id 1 although the new plan names it second.
  EXPECT_THAT(data.Sql("SELECT id, kind FROM kelvo_topology_rule"), ElementsAre("1|2", "2|5"));
}

TEST(Topology, PlansThatDoNotFitAreRefusedWithTheirPlace) {
  const PlannedGeodatabase data(kLand);
  const std::pair<const char*, const char*> cases[] = {
      {R"({"rule": "NoDangles", "table": "lots"})", "rules[0]: The rule needs lines, which 'lots' does not hold"},
      {R"({"rule": "CoveredBy", "table": "lots"})", "rules[0]: The rule needs another table"},
      {R"({"rule": "NoGaps", "table": "lots", "subtype": 3})", "'lots' has no subtype 3"},
      {R"({"rule": "NoGaps", "table": "lots"})", "'lots' cannot be part of 'second': it is part of 'land'"},
      {"", "needs a rule"},
  };
  // These plans leave out 'land', but it stays in the geodatabase and keeps its hold on 'lots',
  // hence the fourth refusal.
  for (const auto& [rule, refusal] : cases) {
    EXPECT_THAT(RefusalOf(data, PlanWithTopologies(Format(R"({"name": "second", "rules": [%s]})", rule))),
                HasSubstr(refusal));
  }
  EXPECT_THAT(RefusalOf(data, R"({"tables": [{"name": "plain", "geometry": "Polygon", "history": "none"}],
                "topologies": [{"name": "second", "rules": [{"rule": "NoGaps", "table": "plain"}]}]})"),
              HasSubstr("it needs the history 'branches'"));
}

}  // namespace
}  // namespace kelvo::test
