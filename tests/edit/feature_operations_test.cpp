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
  EXPECT_THAT(added.body, MatchesRegex(R"(\{"addResults":\[\{"objectId":3,.*true\}\],"editMoment":[0-9]{13}\})"));
  const Answer updated = service.Ask("layers/0", "updateFeatures", R"({"features": [
      {"attributes": {"object_id": 3, "name": "Newer"}}, {"attributes": {"object_id": 9}}]})");
  EXPECT_EQ(updated.At("updateResults/*/success"), "true,false") << updated.body;
  EXPECT_EQ(service.Ask("layers/0", "addFeatures", R"({"features": []})").body, "{}");
  EXPECT_EQ(town.Names(), "Old,Deep,Newer");
}

TEST(FeatureOperations, DeleteByFilterKnowsNoRecordLimit) {
  Wells town;
  Insert(town.wells, {{"name", "Kept"}, {"depth", 1}});
  TestService service(town,
                      {.map = R"({"name": "Town", "maxRecordCount": 1, "layers": [{"id": 0, "source": "wells"}]})"});
  EXPECT_EQ(service.Ask("layers/0", "deleteFeatures", R"({"where": "depth > 1", "resultRecordCount": 1})").body,
            R"({"success":true})");
  EXPECT_EQ(town.Names(), "Kept");
}

TEST(FeatureOperations, DeleteByIdsIsNarrowedByTheFilter) {
  Wells town;
  Insert(town.wells, {{"name", "Kept"}, {"depth", 1}});
  TestService service(town);
  const Answer answer =
      service.Ask("layers/0", "deleteFeatures", R"({"objectIds": "2, 1abc,x,3", "where": "depth > 1"})");
  EXPECT_EQ(answer.At("deleteResults/*/objectId"), "2,1") << answer.body;
  EXPECT_EQ(town.Names(), "Kept");
}

TEST(FeatureOperations, IdsInAnArrayNarrowADeleteByFilter) {
  Wells town;
  TestService service(town);
  for (const auto& [ids, left] : {std::pair{"[]", "Old,Deep"}, {"[1]", "Deep"}}) {
    EXPECT_EQ(service.Ask("layers/0", "deleteFeatures", Format(R"({"objectIds": %s, "where": "1=1"})", ids)).body,
              R"({"success":true})");
    EXPECT_EQ(town.Names(), left);
  }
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
    EXPECT_THAT(TestService(data, options).Ask("layers/0", "deleteFeatures", R"({"where": "", "objectIds": ""})").body,
                HasSubstr("without query criteria"));
    EXPECT_EQ(Rows(notes, "text").size(), 1u);
  }
}

TEST(FeatureOperations, RefusalsChangeNothing) {
  Wells town;
  TestService service(town), reading(town, {.capabilities = "Query"});
  const struct {
    const char* operation;
    String input;
    int32_t status;
    const char* text;
  } cases[] = {
      {"addFeatures", R"({"features": "x"})", 500, "Parser error: Some parameters could not be recognized."},
      {"updateFeatures", "{}", 400, "Parser error: Some parameters could not be recognized."},
      {"addFeatures", Format(R"({"features": [%s, %s], "rollbackOnFailure": true})", Well("A"), Well("B", -1)), 400,
       "depth"},
      {"addFeatures", Format(R"({"features": [%s, {"geometry": {}}]})", Well("A")), 400, "Geometry or geometry type"},
      {"deleteFeatures", "{}", 500, R"(without query criteria is not allowed.","Unable to perform deleteFeatures)"},
      {"deleteFeatures", R"({"objectIds": {"id": 1}, "where": "1=1"})", 400, "objectIds"},
  };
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
