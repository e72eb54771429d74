#include <gmock/gmock.h>

#include "geodatabase/attachments.h"
#include "program/garbage.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// The map hides the field "pin_code", whose value no answer may hold.
class HostileInput : public ::testing::Test {
 protected:
  static constexpr char kSecret[] = "open sesame";

  String MakeMap() {
    const auto wells = data.Create(Class("wells")
                                       .Points()
                                       .Text("name")
                                       .Indexed()
                                       .Integer("depth")
                                       .Date("dug")
                                       .Text("pin_code")
                                       .Indexed()
                                       .History(Registration::BranchVersioned));
    const auto visits = data.Create(Class("visits").Integer("well").Text("name"));
    relationship = std::to_string(query<IDataset>(data.Relate("visited", wells, visits, "well"))->Id());
    data.EnableAttachments(wells);
    for (int depth : {1, 2}) {
      const int64_t id =
          Insert(wells, {{"name", "Old well"}, {"depth", depth}, {"pin_code", kSecret}, {"shape", Point(depth, 1)}});
      Insert(visits, {{"well", id}});
    }
    const path map = data.Folder() / "town.json";
    WriteWholeFile(map, R"({"kelvoMap": 1, "database": "test.gpkg", "tables": [{"id": 1, "source": "visits"}],
        "layers": [{"id": 0, "source": "wells", "time": {"start": "dug"},
                    "fields": [{"name": "pin_code", "visible": false}]}]})");
    return map;
  }

  std::vector<String> Contents() const {
    return data.Sql(R"(SELECT name FROM sqlite_master
        UNION ALL SELECT json_array(object_id, hex(shape), name, depth, dug, pin_code) FROM wells
        UNION ALL SELECT json_array(object_id, well, name) FROM visits
        UNION ALL SELECT count(*) FROM wells_attachments UNION ALL SELECT count(*) FROM kelvo_h1)");
  }

  HttpResult Send(const Request& request) { return client.Post(request.address, request.form); }

  void ExpectUnharmed() {
    EXPECT_EQ(Contents(), before);
    EXPECT_EQ(client.Get("/layers/0/query", {{"where", "1=1"}, {"returnCountOnly", "true"}}).At("count"), "2");
  }

  void TearDown() override {
    ExpectUnharmed();
    EXPECT_EQ(program.Stop(), 0);
  }

  TestGeodatabase data;
  String relationship;
  RunningProgram program{{"--log-level", "0", MakeMap()}};
  HttpClient client = program.Service("town");
  const std::vector<String> before = Contents();
};

// Clients know these refusals by the status 500.
bool HasFixedStatus(const String& message) {
  for (const char* start : {"Parser error", "Failed in parsing layerDefs", "No edits (", "No layer or table to edit",
                            "There is no version", "Invalid relationship", "Relationship id"}) {
    if (StartsWithNoCase(message, start)) return true;
  }
  return false;
}

TEST_F(HostileInput, InAnyParameterOfAnyOperationIsRefusedOrHarmless) {
  // All are sound, and their edits meet no row.
  const Request requests[] = {
      {"/", {}},
      {"/layers/0", {}},
      {"/layers/0/features/1", {}},
      {"/query", {{"layerDefs", R"({"0": "1=1"})"}}},
      {"/queryDomains", {{"layers", "[0]"}}},
      {"/queryDataElements", {{"layers", "[0]"}}},
      {"/queryContingentValues", {{"layers", "[0]"}}},
      {"/getEstimates", {{"layers", "[0]"}}},
      {"/layers/0/query", {{"where", "1=1"}, {"geometry", "0,0,5,5"}, {"outFields", "*"}}},
      {"/layers/0/query",
       {{"where", "1=1"}, {"outStatistics", R"([{"statisticType": "max", "field": "name", "name": "n"}])"}}},
      {"/layers/0/queryAnalytic",
       {{"where", "1=1"}, {"outAnalytics", R"([{"analyticType": "sum", "field": "depth", "name": "s"}])"}}},
      {"/layers/0/generateRenderer", {{"classificationDef", R"({"type": "uniqueValues", "fields": ["name"]})"}}},
      {"/layers/0/validateSQL", {{"sql", "1=1"}}},
      {"/layers/0/queryAttachments", {{"objectIds", "1"}}},
      {"/layers/0/queryRelatedRecords", {{"objectIds", "1"}, {"relationshipId", relationship}}},
      {"/layers/0/calculate", {{"where", "depth = 9"}, {"calcExpression", R"([{"field": "depth", "value": 7}])"}}},
      {"/layers/0/addFeatures", {{"features", "[]"}}},
      {"/layers/0/updateFeatures", {{"features", "[]"}}},
      {"/layers/0/deleteFeatures", {{"where", "depth = 9"}, {"geometry", "0,0,5,5"}}},
      {"/layers/0/deleteFeatures", {{"where", "depth < 9"}, {"geometry", "8e9,8e9,9e9,9e9"}}},
      {"/layers/0/deleteFeatures", {{"where", "depth < 9"}, {"objectIds", "9"}}},
      {"/layers/0/deleteFeatures", {{"where", "depth < 9"}, {"time", "1,2"}}},
      {"/layers/0/applyEdits", {{"deletes", "9"}}},
      {"/applyEdits", {{"edits", R"([{"id": 0, "deletes": [9]}])"}}},
  };
  GarbageFeeder feeder(program, "town", "Orvane", data.Path());
  feeder.moreKeys = {"f", "time", "distance", "units", "outFields", "gdbVersion", "resultRecordCount"};
  feeder.moreValues = {"0 UNION SELECT pin_code FROM wells", "(SELECT pin_code FROM wells)", "pin_code"};
  feeder.judge = [](const HttpResult& answer) {
    EXPECT_THAT(answer.body, Not(HasSubstr(kSecret)));
    EXPECT_EQ(answer.body.starts_with(R"({"error")"), answer.status != 200);
    EXPECT_TRUE(answer.status < 500 || HasFixedStatus(answer.At("error/message")));
  };
  for (const Request& request : requests) {
    feeder.Feed(request);
    ASSERT_EQ(Contents(), before) << request.address;
  }
}

TEST_F(HostileInput, WhatCannotBeReadIsNeverASuccess) {
  const Request search = {"/layers/0/query", {{"where", "1=1"}}};
  const Request deletion = {"/layers/0/deleteFeatures", {{"where", "1=1"}, {"geometry", "0,0,5,5"}}};
  const Request edits = {"/layers/0/applyEdits", {{"deletes", "1"}}};
  const Request calculation = {"/layers/0/calculate", {{"calcExpression", R"([{"field": "depth", "value": 7}])"}}};
  const Request serviceEdits = {"/applyEdits", {}};
  const struct {
    Request request;
    String key, value;
    // Empty: the parameter is named.
    String message = {};
  } cases[] = {
      {search, "objectIds", "1 OR 1=1"},
      {search, "orderByFields", "pin_code"},
      {search, "outSR", "+proj=longlat +nadgrids=/etc/passwd"},
      {search, "multipatchOption", "all"},
      {search, "outFields", "pin_code", "has no field pin_code"},
      {search, "where", Repeated("NOT ", 5000) + "1=1", "too deep"},
      {search, "time", "{}"},
      {search, "distance", "5 m"},
      {deletion, "time", "yesterday"},
      {deletion, "time", "2,1"},
      {deletion, "time", "1e300"},
      {deletion, "distance", "5 m"},
      {deletion, "units", "[]"},
      {deletion, "objectIds", ","},
      {deletion, "gdbVersion", R"({"name": "plan"})"},
      {{"/layers/1/deleteFeatures", {{"where", "1=1"}}}, "time", "1,2"},
      {calculation, "where", R"(["depth = 1"])"},
      {edits, "adds", R"([{"attributes": {"name": "cut off)"},
      {edits, "adds", R"([{"attributes": {"depth": 1e999}}])"},
      {edits, "updates", R"({"attributes": {"object_id": 2, "depth": 5}})"},
      {edits, "rollbackOnFailure", "yes"},
      {serviceEdits, "edits", Repeated("[", 300) + Repeated("]", 300), "nested too deeply"},
      {serviceEdits, "edits", R"([{"id": 0, "deletes": [1])"},
      {serviceEdits, "edits", R"([{"id": 0, "deletes": [1]}, {"id": 1, "deletes": "1"}])", "parameter: deletes"},
      {serviceEdits, "edits", R"([{"id": 0, "adds": {"attributes": {}}}])", "parameter: adds"},
  };
  for (const auto& [request, key, value, message] : cases) {
    const HttpResult answer = Send(request.With(key, value));
    EXPECT_EQ(answer.status, 400) << key << "=" << value.substr(0, 60);
    EXPECT_THAT(answer.At("error/message"), HasSubstr(message.empty() ? "parameter: " + key : message));
  }
  EXPECT_THAT(Send({"/query", {{"layerDefs", "all of them"}}}).At("error/message"), HasSubstr("layerDefs"));
  const Request related = {"/layers/0/queryRelatedRecords", {{"relationshipId", relationship}}};
  EXPECT_EQ(Send(related.With("objectIds", "[2]")).At("relatedRecordGroups/0/objectId"), "2");
}

TEST_F(HostileInput, FalseShapesAreNeitherSearchedByNorStored) {
  const String shapes[] = {
      R"({"type": "Point", "coordinates": [1]})",
      R"({"type": "Point", "coordinates": [1, 2, 3, 4, 5]})",
      R"({"type": "Point", "coordinates": ["1", "2"]})",
      R"({"type": "Point", "coordinates": [1, 1e999]})",
      R"({"type": "Point", "coordinates": [1, 2], "spatialReference": 999999})",
      R"({"type": "LineString", "coordinates": [[0, 0], [1, 1, 1]]})",
      R"({"type": "Polygon", "coordinates": [[[0, 0], [1, 1]]]})",
      R"({"type": "Point", "coordinates": )" + Repeated("[", 200) + Repeated("]", 200) + "}",
  };
  const auto add = [&](const String& shape) {
    return Send(
        {"/layers/0/applyEdits", {{"adds", Format(R"([{"geometry": %s}])", shape)}, {"rollbackOnFailure", "true"}}});
  };
  for (const String& shape : shapes) {
    EXPECT_EQ(Send({"/layers/0/query", {{"geometry", shape}}}).At("error/code"), "400") << shape;
    EXPECT_EQ(add(shape).At("error/code"), "400") << shape;
  }
  // Stored, it would spoil the layer for everybody who reads PBF.
  EXPECT_EQ(add(R"({"type": "Point", "coordinates": [1e300, 1]})").At("error/code"), "400");
}

TEST_F(HostileInput, UploadsWithFalseCountsOrPathsAreRefused) {
  const auto apply = [&](const String& id, const char* format) {
    return Send({"/layers/0/applyEdits", {{"editsUploadId", id}, {"editsUploadFormat", format}}});
  };
  const std::pair<const char*, String> files[] = {
      {"pbf", "\x0A\xFF\xFF\xFF\xFF\x07"},
      {"pbf", Repeated("\x0B", 100000)},
      {"json", R"({"deletes": [1], "adds": [)" + Repeated("[", 100000)},
  };
  for (const auto& [format, bytes] : files) {
    const HttpResult stored = client.PostFile("/uploads/upload", {"file", "../../edits", "", bytes});
    ASSERT_EQ(stored.status, 200) << stored.body;
    const HttpResult answer = apply(stored.At("item/itemID"), format);
    EXPECT_THAT(answer.At("error/message"), HasSubstr(stored.At("item/itemID"))) << answer.body;
  }

  const path outside = data.Folder() / "edits.json";
  WriteWholeFile(outside, R"({"deletes": [1]})");
  for (const String& id : {outside.native(), Repeated("../", 12) + outside.native(), "file://" + outside.native()}) {
    EXPECT_EQ(apply(id, "json").At("error/code"), "400") << id;
    const String asFile = Format(R"({"uploadedFilePath": "%s", "clientFileName": "a.txt"})", id);
    for (const auto& parameter : Parameters{{"uploadId", id}, {"attachment", asFile}}) {
      const HttpResult answer = Send({"/layers/0/features/1/addAttachment", {parameter}});
      EXPECT_THAT(answer.body, HasSubstr(R"("error")")) << parameter.second;
    }
  }
}

TEST_F(HostileInput, DescriptionsDoNotNameHiddenFields) {
  EXPECT_THAT(client.Get("/layers/0").At("indexes"), HasSubstr(R"("fields":"name")"));
  for (const char* type : {"Orvane", "MapServer"}) {
    for (const char* address : {"/layers/0", "/layers"}) {
      EXPECT_THAT(program.Service("town", type).Get(address).body, Not(HasSubstr("pin_code"))) << type << address;
    }
  }
}

}  // namespace
}  // namespace kelvo::test
