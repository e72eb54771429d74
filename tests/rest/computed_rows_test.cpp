#include <gmock/gmock.h>

#include "module/results.h"
#include "service/graphic_orvane.h"
#include "support/running_program.h"
#include "support/wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;
using testing::Contains;
using testing::Each;
using testing::HasSubstr;
using testing::Not;

constexpr char kStatistics[] = R"({"outStatistics": [{"statisticType": "sum", "field": "depth", "name": "total"}]})";
constexpr char kFeatures[] = R"("objectIdFieldName")";

TEST(ComputedRows, AreAnsweredWithoutTagAndCountedApart) {
  const struct {
    const char *resource, *operation, *input, *category, *answer;
  } cases[] = {
      {"layers/0", "query", kStatistics, "query", R"({"attributes":{"total":50}})"},
      {"layers/0", "query", R"({"outStatistics": null, "where": "1=1"})", "query", kFeatures},
      {"layers/0", "query", R"({"where": "name = 'outStatistics'"})", "query", kFeatures},
      // In a place the values come sorted, and without the names of the ids.
      {"layers/0", "query", R"({"returnDistinctValues": true, "outFields": "name", "geometry": "-1,-1,2000,2000"})",
       "query", R"("features":[{"attributes":{"name":"New"}},{"attributes":{"name":"Old"}}]})"},
      {"layers/0", "query", R"({"returnDistinctValues": true, "outFields": "depth", "where": "1=1"})", "query",
       kFeatures},
      {"layers/0", "query", R"({"returnDistinctValues": true, "geometry": "0,0,9,9", "objectIds": "1"})", "query",
       kFeatures},
      {"layers/0", "generateRenderer", R"({"classificationDef": {"type": "uniqueValues", "fields": ["depth"]}})",
       "generateRenderer", R"("value":"20")"},
      {"layers/0", "queryAnalytic", R"({"outAnalytics": [{"analyticType": "sum", "field": "depth", "name": "s"}]})",
       "queryAnalytic", R"("s":50)"},
      {"layers/0", "", R"({"returnUpdates": true})", "returnUpdates", R"({"extent":{"bbox":[0,0,)"},
      {"layers/0", "", R"({"returnUpdates": false})", "layer", R"("currentVersion")"},
      {"dynamicLayer", "query", R"({"layer": {"id": 0, "definition": "depth < 20"}, "outFields": "name"})", "",
       R"("features":[{"attributes":{"name":"Old"},"geometry")"},
  };
  const ThreeWells data;
  TestService service(data, {.capabilities = "Query"});
  for (const auto& [resource, operation, input, category, answer] : cases) {
    const Answer given = service.Ask(resource, operation, input);
    EXPECT_THAT(given.body, HasSubstr(answer)) << resource << " " << operation << " " << input;
    EXPECT_EQ(given.meter.category, category) << input;
    const bool isOwn = answer == kFeatures || given.meter.category == "layer";
    EXPECT_EQ(JsonAt(given.properties, "ETag") != "absent", isOwn) << input;
  }
  EXPECT_THAT(service.Ask("layers/0", "query", R"({"lod": 3})").Error(), HasSubstr("no levels of detail"));
  service.log.Clear();
  service.Ask("layers/0", "query", kStatistics);
  EXPECT_THAT(service.log.Texts(), Each(Not(HasSubstr("HandleREST_QueryOperation"))));
}

TEST(ComputedRows, AreRefusedLikeTheQueryOfTheLayer) {
  const ThreeWells data;
  TestService editing(data, {.capabilities = "Create"}), reading(data, {.capabilities = "Query"});
  for (const char* operation : {"query", "queryAnalytic", "generateRenderer"}) {
    EXPECT_EQ(editing.Ask("layers/0", operation, kStatistics).result, E_CAPABILITY_NOT_SUPPORTED) << operation;
    EXPECT_EQ(reading.Ask("layers/99", operation, kStatistics).Error(), "Invalid Layer or Table ID: 99.") << operation;
  }
  const String grouped = Replace(kStatistics, "]}", R"(], "groupByFieldsForStatistics": "shape"})");
  EXPECT_THAT(reading.Ask("layers/0", "query", grouped).Error(), HasSubstr("grouped by 'shape'"));
}

TEST(ComputedRows, OfAJobGoIntoAFile) {
  const ThreeWells data;
  TestService service(data, {.capabilities = "Query"});
  GraphicOrvane& state = service.Service();
  state.inProcess = true;
  const auto ask = [&] {
    return service.Ask("layers/0", "queryAnalytic",
                       R"({"async": true, "outAnalytics": [{"analyticType": "sum", "field": "depth", "name": "s"}]})");
  };
  EXPECT_THAT(ask().At("resultUrl"), HasSubstr("http://localhost/output/test/_opx_queryAnalytic_"));
  // Without its file the answer stays as it came.
  WriteWholeFile(state.map.outputDirectory + "file", "");
  state.map.outputDirectory += "file/";
  EXPECT_EQ(ask().At("features/0/attributes/s"), "50");
}

TEST(MapService, AnswersOnlyWithTheQueryCapability) {
  const ThreeWells data;
  constexpr char kDynamic[] =
      R"({"layer": {"id": 0}, "outStatistics": [{"statisticType": "sum", "field": "depth", "name": "total"}]})";
  TestService reading(data, {.capabilities = "Query"}), editing(data, {.capabilities = "Create"});
  EXPECT_EQ(reading.Ask("layers/0", "query", kStatistics).At("features/0/attributes/total"), "50");
  EXPECT_EQ(reading.Ask("dynamicLayer", "query", kDynamic).At("features/0/attributes/total"), "50");
  EXPECT_EQ(reading.Ask("layers/0", "", R"({"returnUpdates": true})").meter.category, "returnUpdates");
  EXPECT_EQ(editing.Ask("dynamicLayer", "query", kDynamic).status, 403);
  EXPECT_EQ(editing.Ask("layers/0", "", R"({"returnUpdates": true})").status, 403);
  editing.caller = {.user = "ada", .isOwner = true};
  EXPECT_EQ(editing.Ask("layers/0", "query", kStatistics).At("features/0/attributes/total"), "50");
  EXPECT_EQ(editing.Ask("dynamicLayer", "query", kDynamic).At("features/0/attributes/total"), "50");
}

TEST(MapService, FollowsTheMarkupRuleAtItsOwnAddressToo) {
  const ThreeWells data;
  Update(data.wells, 1, {{"name", "<script>"}});
  const path host = data.Folder() / "host.json";
  WriteWholeFile(host, R"({"services": [{"map": "test.gpkg",
      "extensions": {"Orvane": {"properties": {"xssPreventionRule": "inputOutput"}}}}]})");
  const RunningProgram program({host});
  const Parameters first = {{"outStatistics", R"([{"statisticType": "min", "field": "name", "name": "first"}])"}};
  for (const char* type : {"Orvane", "MapServer"}) {
    EXPECT_THAT(program.Service("test", type).Get("/layers/0/query", first).At("features/0/attributes/first"),
                testing::StartsWith("&lt;script"))
        << type;
  }
}

TEST(MapService, ShowsOnlyTheCallersRowsWhereOthersMayNotQuery) {
  TestGeodatabase data;
  const auto wells = data.Create(Class("wells").Points().Integer("depth").Tracked());
  TestService service(data,
                      {.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}}});
  for (const auto& [user, depth] : {std::pair{"ada", 10}, {"ben", 7}}) {
    service.caller = {.user = user};
    service.Ask("layers/0", "applyEdits", Format(R"({"adds": [{"attributes": {"depth": %d}}]})", depth));
  }
  ASSERT_EQ(Rows(wells, "depth").size(), 2u);
  EXPECT_EQ(service.Ask("layers/0", "query", kStatistics).At("features/0/attributes/total"), "7");
  const Answer rows = service.Ask("dynamicLayer", "query", R"({"layer": {"id": 0}, "where": "1=1", "outFields": "*"})");
  EXPECT_EQ(rows.At("features/*/attributes/depth"), "7") << rows.body;
}

TEST(MapService, AMomentBeforeAllHistoryIsNotThePresent) {
  const ThreeWells data(Registration::ArchivingOnly);
  TestService service(data);
  const String input = Replace(kStatistics, "]}", R"(], "historicMoment": 5})");
  EXPECT_EQ(service.Ask("layers/0", "query", input).result, E_HISTORY_MISSING);
}

TEST(MapService, WhatDoesNotReachItIsNoEmptySuccess) {
  const ThreeWells data;
  TestService service(data);
  for (const char* operation : {"", "query", "queryRelatedRecords"}) {
    EXPECT_EQ(service.Ask("dynamicLayer", operation).status, 400) << operation;
    EXPECT_EQ(service.Ask("jobs/1/dynamicLayer", operation, R"({"layer": {"id": 0}})").status, 404) << operation;
  }
}

TEST(RestEntry, LogsTheInputWithoutItsSecrets) {
  const ThreeWells data;
  TestService service(data);
  service.requestProperties = R"({"token": "hush"})";
  service.Ask("layers/0", "", R"({"returnDomainNames": true, "more": {"password": "hush"}})");
  EXPECT_THAT(service.log.Texts(kLogSummary), Contains(HasSubstr(R"(## inputJSON = {"returnDomainNames":true,)")));
  EXPECT_THAT(service.log.Texts(), Each(Not(HasSubstr("hush"))));
}

}  // namespace
}  // namespace orvane
