/*
 * Sends add, update, delete and calculate requests for one layer to a TestService and checks the
 * status, the JSON answer and the rows that remain. A test first fills a small geodatabase, then
 * puts a service with its own map, properties or caller over it, so the same rows can be asked
 * under different rules. The service edits the very database that the test holds, which is why
 * Names and Rows can read the outcome directly. Object ids count from 1 in the order of insertion,
 * and the expected answers rely on that.
 */
#include "support/wells.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::MatchesRegex;

TEST(FeatureOperations, AddAndUpdateAnswerTheirRowsThenTheMoment) {
  Wells town;
  TestService service(town);
  const Answer added =
      service.Ask("layers/0", "addFeatures", Format(R"({"features": [%s], "returnEditMoment": true})", Well("New")));
  // The moment differs from run to run, so a pattern checks that it follows the results and has 13
  // digits.
  EXPECT_THAT(added.body, MatchesRegex(R"(\{"addResults":\[\{"objectId":3,.*true\}\],"editMoment":[0-9]{13}\})"));
  const Answer updated = service.Ask("layers/0", "updateFeatures", R"({"features": [
      {"attributes": {"object_id": 3, "name": "Newer"}}, {"attributes": {"object_id": 9}}]})");
  // No row has id 9, so its entry fails, while the update of row 3 stays because the request asks
  // for no rollback.
  EXPECT_EQ(updated.At("updateResults/*/success"), "true,false") << updated.body;
  EXPECT_EQ(service.Ask("layers/0", "addFeatures", R"({"features": []})").body, "{}");
  EXPECT_EQ(town.Names(), "Old,Deep,Newer");
}

// The offset skips rows of the ordered selection before the count limits it: with both at 1, Old
// is passed over and Deep goes. Rows named by objectIds are not paged, so ids 1 and 2 both go in
// spite of a count of 1.
TEST(FeatureOperations, ADeleteTakesThePageThatItNamesAndNoOther) {
  const struct {
    const char *input, *left;
  } cases[] = {
      {R"({"where": "depth > 1"})", "Kept"},
      {R"({"where": "depth > 1", "resultRecordCount": 1})", "Deep,Kept"},
      {R"({"where": "depth > 1", "resultRecordCount": "1", "resultOffset": "1"})", "Old,Kept"},
      {R"({"where": "depth > 1", "resultRecordCount": 1, "orderByFields": "depth DESC"})", "Old,Kept"},
      {R"({"where": "1=1", "resultOffset": 2})", "Old,Deep"},
      {R"({"objectIds": "1,2", "resultRecordCount": 1})", "Kept"},
  };
  for (const auto& [input, left] : cases) {
    Wells town;
    // This is row 3, whose depth lies just outside depth > 1, so it goes only where the condition
    // is 1=1.
    Insert(town.wells, {{"name", "Kept"}, {"depth", 1}});
    // The limit of answers is none for deletions.
    TestService service(town,
                        {.map = R"({"name": "Town", "maxRecordCount": 1, "layers": [{"id": 0, "source": "wells"}]})"});
    EXPECT_EQ(service.Ask("layers/0", "deleteFeatures", input).status, 200);
    EXPECT_EQ(town.Names(), left) << input;
  }
}

TEST(FeatureOperations, DeleteByIdsIsNarrowedByTheFilter) {
  Wells town;
  Insert(town.wells, {{"name", "Kept"}, {"depth", 1}});
  TestService service(town);
  const Answer answer = service.Ask("layers/0", "deleteFeatures", R"({"objectIds": "2, 1,3", "where": "depth > 1"})");
  // Results follow the order of the given ids. Row 3 fails the condition and gets no entry, not
  // even a failed one.
  EXPECT_EQ(answer.At("deleteResults/*/objectId"), "2,1") << answer.body;
  EXPECT_EQ(town.Names(), "Kept");
}

TEST(FeatureOperations, IdsInAnArrayHaveResultsAndACommonSuccess) {
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes").Text("text").Tracked());
  // Row 1 belongs to the caller of the service below, row 2 to somebody whose rows that caller may
  // not delete.
  for (const char* user : {"ann", "bob"}) Insert(notes, {{"text", user}, {"creator", user}});
  TestService service(data,
                      {.map = R"({"tables": [{"id": 0, "source": "notes"}]})",
                       .properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToDelete", "false"}},
                       .caller = {.user = "ann"}});
  const auto remove = [&](const char* ids, const char* more = "") {
    return service.Ask("layers/0", "deleteFeatures", Format(R"({"objectIds": %s%s})", ids, more));
  };
  EXPECT_EQ(remove("[]").body, R"({"success":true})");
  EXPECT_EQ(remove("[1, 2]", R"(, "rollbackOnFailure": true)").status, 400);
  EXPECT_EQ(Rows(notes, "text").size(), 2u);
  const Answer both = remove("[1, 2]");
  EXPECT_EQ(both.At("success"), "false") << both.body;
  EXPECT_EQ(both.At("deleteResults/*/success"), "true,false");
  EXPECT_THAT(Rows(notes, "text"), testing::ElementsAre("bob"));
}

TEST(FeatureOperations, NeitherDefinitionNorOwnershipIsACriterionOfADelete) {
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes").Text("text").Tracked());
  Insert(notes, {{"text", "kept"}, {"creator", "ann"}});
  const ServiceOptions narrowed[] = {
      {.map = R"({"tables": [{"id": 0, "source": "notes", "definition": "text = 'kept'"}]})"},
      {.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToDelete", "false"}},
       .caller = {.user = "ann"}},
  };
  for (const ServiceOptions& options : narrowed) {
    // Empty texts count as no criterion, and the narrowing by the map or by ownership does not
    // stand in for one. The single note passes both narrowings, so it would be gone if the request
    // were let through.
    EXPECT_THAT(TestService(data, options).Ask("layers/0", "deleteFeatures", R"({"where": "", "objectIds": ""})").body,
                HasSubstr("without query criteria"));
    EXPECT_EQ(Rows(notes, "text").size(), 1u);
  }
}

TEST(FeatureOperations, ADeleteByAConditionNamesTheRowThatARuleKeeps) {
  TestGeodatabase town;
  // The condition has to hold for a row that is deleted: n = 1 meets it, n = 2 does not. The
  // request selects both rows, and the one refusal keeps both.
  const auto trees = town.Create(Class("trees").Points().Integer("n").Constraint("n < 2", "Protected.", kOnDelete));
  for (int n : {1, 2}) Insert(trees, {{"n", n}});
  const Answer answer = TestService(town).Ask("layers/0", "deleteFeatures", R"({"where": "n > 0"})");
  EXPECT_EQ(answer.status, 400);
  EXPECT_THAT(answer.body, HasSubstr("Object 2: Protected."));
  EXPECT_EQ(Rows(trees, "n").size(), 2u);
}

TEST(FeatureOperations, RefusalsChangeNothing) {
  Wells town;
  // The second service can only query. It answers 403 even to malformed input, so the capability
  // is checked before the parameters.
  TestService service(town), reading(town, {.capabilities = "Query"});
  const struct {
    const char* operation;
    String input;
    int32_t status;
    const char* text;
  } cases[] = {
      {"addFeatures", "{}", 400, "Invalid value for parameter: features."},
      {"addFeatures", R"({"features": "x"})", 400, "Invalid value for parameter: features."},
      {"addFeatures", Format(R"({"features": [%s], "gdbversion": "x"})", Well("A")), 400, "gdbversion"},
      // Each would reach more rows than was meant.
      {"deleteFeatures", R"({"objectIds": "1-2"})", 400, "objectIds"},
      {"deleteFeatures", R"({"objectids": "1", "where": "1=1"})", 400, "objectids"},
      {"deleteFeatures", R"({"where": "1=1", "resultRecordCount": 0})", 400, "resultRecordCount"},
      {"deleteFeatures", R"({"geometry": "{\"bbox\": [0, 0, 9, 9], \"SpatialReference\": 4326}"})", 400,
       "'SpatialReference'"},
      {"calculate", R"({"Where": "depth = 12", "calcExpression": [{"field": "depth", "value": 1}]})", 400, "Where"},
      {"updateFeatures", R"({"features": null})", 400, "Invalid value for parameter: features."},
      {"addFeatures", Format(R"({"features": [%s, %s], "rollbackOnFailure": true})", Well("A"), Well("B", -1)), 400,
       "depth"},
      {"addFeatures", Format(R"({"features": [%s, {"geometry": {}}]})", Well("A")), 400,
       R"(GlobalId: .","details":["Number 2 of the list","The object is no geometry."])"},
      {"deleteFeatures", "{}", 500, R"(without query criteria is not allowed.","Unable to perform deleteFeatures)"},
      {"deleteFeatures", R"({"objectIds": {"id": 1}, "where": "1=1"})", 400, "objectIds"},
  };
  // The cases share one town, since each must leave it unchanged. A list with a malformed second
  // feature adds nothing, even where no rollback is asked for.
  for (const auto& [operation, input, status, text] : cases) {
    const Answer answer = service.Ask("layers/0", operation, input);
    EXPECT_EQ(answer.status, status) << input << answer.body;
    EXPECT_THAT(answer.body, HasSubstr(text)) << input;
    EXPECT_EQ(reading.Ask("layers/0", operation, input).status, 403) << operation;
    EXPECT_EQ(town.Names(), "Old,Deep") << input;
  }
}

}  // namespace
}  // namespace kelvo::test
