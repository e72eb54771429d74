/*
 * Runs SQL UPDATE statements and line cuts on small tables and compares the stored rows, the
 * outcome and the error texts. Each fixture fills its table in the constructor, and its Run passes
 * the edit to InUnit, which clears outcome first and commits only if the edit did not throw. The
 * options, the chosen ids and the layer's settings stay as they are between two runs of a test, so
 * later statements build on earlier ones.
 */
#include "com/error_info.h"
#include "edit/rows/calculate.h"
#include "edit/rows/split.h"
#include "edit_fixture.h"
#include "module/results.h"

namespace orvane::test {
namespace {

using ::testing::HasSubstr;

// The rows get the ids 1 to 3 in the order of insertion, and columns left out stay null. The tests
// rely on both.
class Calculation : public EditTest {
 protected:
  Calculation() {
    // 2^53 + 1 is the first whole number a double cannot hold, so arithmetic that went through a
    // double would show in the result.
    Insert(table, {{"a", 1}, {"b", 2}, {"big", (int64_t{1} << 53) + 1}, {"creator", "ann"}});
    Insert(table, {{"a", 5}, {"b", 6}, {"creator", "bob"}});
    Insert(table, {{"a", 20}, {"creator", "ann"}});
  }
  HRESULT Run(const GraphicFeatureLayer& layer, const String& statement) {
    return InUnit(layer, [&] { Calculate(layer, statement, chosen, options, outcome); });
  }

  QueryFilter chosen;
  ComPtr<ITable> table = db.Create(Class("t")
                                       .Integer("a")
                                       .Indexed()
                                       .Integer("b")
                                       .Add("big", FieldType::BigInteger)
                                       .Add("share", FieldType::Single)
                                       .Text("name")
                                       .Date("at")
                                       .Text("note")
                                       .Tracked());
};

TEST_F(Calculation, MeetsEachRowOnceAndAssignsInOrder) {
  const auto layer = TableOn("t");
  // The quote in the name has to reach the column unharmed through CURRENT_USER.
  options.userName = "o'hara";
  // The assignments run from left to right: a goes from 1 to 2 and b then becomes 20, not 10. The
  // statement also raises the indexed column it filters by, so a scan that met its own changes
  // would raise a row again until it reached 10.
  ASSERT_OK(Run(*layer, "UPDATE t SET a = a + 1, b = a * 10, big = big + 2, name = CURRENT_USER WHERE a < 10"));
  EXPECT_EQ(outcome.rowCount, 2);
  EXPECT_EQ(Rows(table, "a, b, big, name"),
            (Texts{"2|20|9007199254740995|o'hara", "6|60|null|o'hara", "20|null|null|null"}));

  // Without a WHERE all three rows are changed, and the DISTINCT below can only give one line if
  // they ended up equal. The share is rounded there because a single precision 0.1 is not exactly
  // 0.1.
  ASSERT_OK(Run(*layer, "UPDATE t SET name = NULL, share = 0.1, at = timestamp '2020-05-01 10:00:00.123'"));
  ASSERT_OK(Run(*layer, "UPDATE t SET at = at + INTERVAL '1' DAY"));
  EXPECT_EQ(db.Sql("SELECT DISTINCT name, round(share, 3), at FROM t"), Texts{"null|0.1|2020-05-02T10:00:00.123Z"});
}

TEST_F(Calculation, RefusesWhatDoesNotFitTheLayer) {
  const auto layer =
      TableOn("t", R"("fields": [{"name": "note", "visible": false}, {"name": "b", "editable": false}])");
  // Needed for the last case, whose tag is joined from two harmless halves and so appears only in
  // the computed value, not in the statement.
  layer->protection.xssRejectInvalidInput = true;
  const std::pair<const char*, const char*> kCases[] = {
      {"UPDATE t SET note = 'x'", "Could not find standard field name, 'note', in layer field info map."},
      {"UPDATE t SET name = note", "ColumnName='note' not found in field name map."},
      {"UPDATE t SET a = 1 WHERE note = 'x'", "ColumnName='note' not found in field name map."},
      {"UPDATE t SET name = a + 1", "expression result type does not match field type for assignment, 'name = a + 1'."},
      {"UPDATE t SET b = 1", "ParseSqlStatement(..) failed."},
      {"UPDATE t SET creator = 'ann'", "ParseSqlStatement(..) failed."},
      {"UPDATE t SET a = 1; DROP TABLE t", "ParseSqlStatement(..) failed."},
      {"DELETE FROM t", "not a valid update statement."},
      {"UPDATE t SET a = a * 1000000000", "Could not change type for FieldName='a'."},
      {"UPDATE t SET name = '<scr' || 'ipt>'", "Invalid untrusted html content"},
  };
  // The count has to be 0 in the overflow case too, although 1 * 1000000000 in the first row would
  // still fit and only 5000000000 in the second exceeds 32 bits.
  for (const auto& [statement, text] : kCases) {
    EXPECT_TRUE(Failed(Run(*layer, statement))) << statement;
    EXPECT_THAT(TakeErrorInfo().value_or(ErrorInfo()).description, HasSubstr(text)) << statement;
    EXPECT_EQ(outcome.rowCount, 0) << statement;
  }
}

TEST_F(Calculation, KeepsToOwnRowsAndTheDefinition) {
  LetOnlyOwnersEdit();
  const auto layer = TableOn("t", R"("definition": "a < 10")");
  // The condition matches all three rows, but the second is bob's and the third has a = 20,
  // outside the definition. The OR makes sure that the added conditions hold for the whole WHERE
  // and not just for one side of it.
  ASSERT_OK(Run(*layer, "UPDATE t SET b = 0 WHERE a > 0 OR creator = 'bob'"));
  EXPECT_EQ(Rows(table, "b"), (Texts{"0", "6", "null"}));

  // Rows named by id may lie outside it, as in other edits.
  chosen.ids.emplace().AddAll(std::vector<int64_t>{1, 3});
  ASSERT_OK(Run(*layer, "UPDATE t SET b = 0"));
  // From here the definition also holds for rows named by id: row 1 goes from 0 to 1, while row 3
  // with a = 20 keeps its 0.
  layer->settings.enforceDefinitionQueryDuringEdit = true;
  ASSERT_OK(Run(*layer, "UPDATE t SET b = b + 1"));
  EXPECT_EQ(Rows(table, "b"), (Texts{"1", "6", "0"}));
}

class Splitting : public EditTest {
 protected:
  Splitting() {
    for (const char* creator : {"ann", "bob", "ann"}) {
      Insert(roads, {{"shape", Line({{0, 0}, {10, 0}})}, {"creator", creator}});
    }
  }
  // The cutter stands upright across y = 0, so x is also the length of the piece left of the cut.
  static SplitEdit At(int64_t id, double x, int32_t reference = 0) {
    Shape cutter = ShapeOf(Line({{x, -1}, {x, 1}}));
    if (reference) cutter.reference = Reference(reference);
    return {id, MakeGeometry(std::move(cutter))};
  }
  HRESULT Run(const GraphicFeatureLayer& layer, std::vector<SplitEdit> edits) {
    // The edits move into the fixture because the ids of the pieces are written into them, and the
    // tests read them there after the run.
    splits = std::move(edits);
    return InUnit(layer, [&] { SplitFeatures(layer, splits, options, outcome); });
  }

  ComPtr<ITable> roads = db.Create(Class("roads").Lines().Measures().Tracked());
  std::vector<SplitEdit> splits;
};

TEST_F(Splitting, CutsTheFeaturesInReach) {
  LetOnlyOwnersEdit();
  // Feature 2 is bob's and 99 does not exist; both are passed over without failing the others.
  // Feature 1 is cut at 3, keeps the longer piece of 7 and gives the piece of 3 to the new row 4.
  ASSERT_OK(Run(*LayerOn("roads"), {At(2, 5), At(1, 3), At(99, 5)}));
  EXPECT_FALSE(splits[0].results);
  EXPECT_EQ(splits[1].results, (std::vector<int64_t>{1, 4}));
  EXPECT_FALSE(splits[2].results);
  EXPECT_EQ(Rows(roads, "shape_length"), (Texts{"7", "10", "10", "3"}));
}

TEST_F(Splitting, FailsAsAWhole) {
  const auto layer = LayerOn("roads");
  // Each list begins with a cut that would work alone. Since a failed unit is not committed, the
  // next run finds feature 1 at its full length again. Here the same feature is named twice.
  EXPECT_EQ(Run(*layer, {At(1, 3), At(1, 5)}), E_FAIL);
  // The line ends at x = 10, so a cutter at 50 misses it.
  EXPECT_EQ(Run(*layer, {At(1, 3), At(3, 50)}), E_NO_CUT);
  EXPECT_EQ(Run(*layer, {At(1, 3, kTestReference), At(3, 0.00001, 4326)}), E_FAIL);
  EXPECT_EQ(TakeErrorInfo().value().description, "Differing spatial references detected in features.");
  layer->settings.allowGeometryUpdates = false;
  EXPECT_EQ(Run(*layer, {At(1, 3)}), E_OPERATION_NOT_SUPPORTED);
}

}  // namespace
}  // namespace orvane::test
