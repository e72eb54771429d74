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

// Stands in for the map service and keeps what it was asked.
class Recorder : public Object<MapServer, IRESTRequestHandler> {
 public:
  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override {
    capabilities = request.capabilities;
    input = request.input;
    return Succeeded(result) ? AnswerBytes(*response, R"({"from":"map"})") : result;
  }
  HRESULT GetSchema(String*) noexcept override { return E_NOTIMPL; }

  String capabilities, input;
  HRESULT result = S_OK;
};

struct Forwarding : testing::Test {
  void Start(const char* capabilities) {
    service.emplace(data, ServiceOptions{.capabilities = capabilities});
    Must(map->Load(std::string_view(data.Path())));
    service->Service().map.server = map;
  }

  ThreeWells data;
  ComPtr<Recorder> map = Make<Recorder>();
  std::optional<TestService> service;
};

constexpr char kStatistics[] = R"({"outStatistics": [{"statisticType": "sum", "field": "depth", "name": "total"}]})";

TEST_F(Forwarding, HandsOnlyItsOwnRequestsToTheMapService) {
  const struct {
    const char *resource, *operation, *input;
    // Empty: not forwarded.
    const char* capabilities;
  } cases[] = {
      {"layers/0", "generateRenderer", "{broken", "map"},
      {"layers/0", "query", kStatistics, "data"},
      {"layers/0", "query", R"({"outStatistics": null, "where": "1=1"})", ""},
      {"layers/0", "query", R"({"lod": 3})", "data"},
      {"layers/0", "query", R"({"where": "name = 'outStatistics'"})", ""},
      {"layers/0", "query", R"({"returnDistinctValues": true, "geometry": "0,0,9,9"})", "data"},
      {"layers/0", "query", R"({"returnDistinctValues": true})", ""},
      {"layers/0", "query", R"({"returnDistinctValues": true, "geometry": "0,0,9,9", "objectIds": "1"})", ""},
      {"layers/0", "queryAnalytic", R"({"async": false})", "data"},
      {"layers/9", "queryAnalytic", R"({"async": true})", ""},
      {"layers/0", "", R"({"returnUpdates": true})", "map"},
      {"layers/0", "", R"({"returnUpdates": false})", ""},
      {"layers/0/features/1", "", R"({"returnUpdates": true})", ""},
      {"", "", R"({"returnUpdates": true})", ""},
      {"dynamicLayer", "query", "{}", "map"},
      {"dynamicLayer/features", "", "{}", ""},
  };
  Start("Query");
  for (const auto& [resource, operation, input, capabilities] : cases) {
    map->capabilities.clear();
    service->Ask(resource, operation, input);
    EXPECT_EQ(map->capabilities, capabilities) << resource << " " << operation << " " << input;
  }
}

TEST_F(Forwarding, AddsTheEstimateToTheLimitStatisticAlone) {
  constexpr char kInput[] = R"({"outStatistics": [{"statisticType": "count"}, {"statisticType": "exceedslimit"}]})";
  Start("Query");
  service->Ask("layers/0", "query", kInput);
  EXPECT_EQ(
      map->input,
      R"({"outStatistics":[{"statisticType":"count"},{"statisticType":"exceedslimit","qv_estimatedRowCount":3}]})");
  service->Ask("layers/99", "query", kInput);
  EXPECT_EQ(map->input, kInput);
}

TEST_F(Forwarding, ForwardsNothingThatIsRefused) {
  Start("Create");
  for (const char* operation : {"query", "queryAnalytic", "generateRenderer"}) {
    EXPECT_EQ(service->Ask("layers/0", operation, kStatistics).result, E_CAPABILITY_NOT_SUPPORTED) << operation;
  }
  EXPECT_EQ(map->capabilities, "");
}

TEST_F(Forwarding, AJobIsCompletedOnlyWithItsFile) {
  Start("Query");
  GraphicOrvane& state = service->Service();
  state.inProcess = true;
  const auto ask = [&] { return service->Ask("layers/0", "queryAnalytic", R"({"async": true})"); };
  EXPECT_THAT(ask().At("resultUrl"), HasSubstr("http://localhost/output/test/_opx_queryAnalytic_"));

  ASSERT_OK(WriteWholeFile(state.map.outputDirectory + "file", ""));
  state.map.outputDirectory += "file/";
  EXPECT_EQ(ask().body, R"({"from":"map"})");

  map->result = E_INVALID_SQL;
  EXPECT_EQ(ask().result, E_INVALID_SQL);
}

TEST(MapService, AnswersForwardedRequestsOnlyWithTheQueryCapability) {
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
  Must(WriteWholeFile(host, R"({"services": [{"map": "test.gpkg",
      "extensions": {"Orvane": {"properties": {"xssPreventionRule": "inputOutput"}}}}]})"));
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
