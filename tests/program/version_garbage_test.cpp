// Every operation of the version management server and of the validation server is fed garbage.

#include <gmock/gmock.h>

#include "program/garbage.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::IsEmpty;

constexpr char kSession[] = "{11111111-1111-1111-1111-111111111111}";
constexpr char kRowsToRestore[] = R"([{"layerId": 0, "objectIds": [1]}])";

// Lots are layer 0. Two of them overlap and have no owner.
class Garbage : public ::testing::Test {
 protected:
  static const TestGeodatabase& WithLots(const TestGeodatabase& data) {
    for (const char* table : {"lots", "plots"}) {
      for (const double x : {0, 8}) Insert(data.Open(table), {{"shape", Box(x, 0, x + 10, 10)}});
    }
    return data;
  }

  GarbageFeeder FeederOf(const char* server) {
    GarbageFeeder feeder(program, "test", server, data.Path());
    feeder.judge = [](const HttpResult& answer) {
      // A sketch that cannot be read has always been answered with the plain failure.
      EXPECT_TRUE(answer.status < 500 || answer.At("error/extendedCode") == std::to_string(E_FAIL));
    };
    return feeder;
  }

  HttpResult Ask(const char* server, const Request& request) {
    HttpResult answer = program.Service("test", server).Post(request.address, request.form);
    if (answer.status != 200) throw std::runtime_error(request.address + ": " + answer.body);
    return answer;
  }

  const PlannedGeodatabase data{R"({"history": "branches", "validation": true, "tables": [
    {"name": "lots", "geometry": "Polygon", "fields": [{"name": "owner", "type": "String"}],
     "rules": [{"name": "owned", "kind": "Validation", "expression": "owner IS NOT NULL"}]},
    {"name": "plots", "geometry": "Polygon"}],
    "topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "plots"}]}]})"};
  RunningProgram program{{"--log-level", "0", WithLots(data).Path()}};
};

class VersionGarbage : public Garbage {
 protected:
  static constexpr char kServer[] = "VersionManagementServer";

  // The only version, in which the session has gone through these operations.
  void NewVersion(std::initializer_list<const char*> operations) {
    data.Sql("DELETE FROM kelvo_session");
    const HttpResult listed = Ask(kServer, {"/versions", {}});
    for (int i = 1; listed.At(Format("versions/%d", i)) != "absent"; ++i)
      Ask(kServer, {"/delete", {{"versionName", listed.At(Format("versions/%d/versionGuid", i))}}});
    version =
        "/versions/" + Ask(kServer, {"/create", {{"versionName", "plan"}}}).At("versionInfo/versionGuid").substr(1, 36);
    for (const char* operation : operations) Ask(kServer, Of(operation));
  }

  void MakeConflict() {
    NewVersion({"startReading", "startEditing"});
    for (const char* name : {"plan", ""}) {
      const String update = Format(R"([{"attributes": {"object_id": 1, "owner": "%s %s"}}])", name, version);
      Ask("Orvane", {"/layers/0/applyEdits", {{"gdbVersion", name}, {"sessionId", kSession}, {"updates", update}}});
    }
    Ask(kServer, Of("reconcile"));
  }

  Request Of(const char* operation, Parameters form = {}) const {
    form.emplace_back("sessionId", kSession);
    return {version + "/" + operation, std::move(form)};
  }

  String version;
};

TEST_F(VersionGarbage, IsRefusedOrHarmlessInEveryOperation) {
  GarbageFeeder feeder = FeederOf(kServer);
  const auto anew = [&](std::initializer_list<const char*> before, const std::function<Request()>& request) {
    feeder.Feed([&] {
      NewVersion(before);
      return request();
    });
  };
  anew({}, [] { return Request{"/create", {{"versionName", "other"}}}; });
  anew({}, [] { return Request{"/delete", {{"versionName", "plan"}}}; });
  anew({"startReading"}, [] { return Request{"/purgeLock", {{"versionName", "plan"}}}; });
  anew({}, [&] { return Request{version + "/alter", {}}; });
  anew({}, [&] { return Of("startReading"); });
  anew({"startReading"}, [&] { return Of("stopReading"); });
  anew({"startReading"}, [&] { return Of("startEditing"); });
  anew({"startReading", "startEditing"}, [&] { return Of("stopEditing", {{"saveEdits", "false"}}); });

  MakeConflict();
  // inspectConflicts keeps the marks before a refused one, so it takes a moment even then.
  feeder.unwatched.push_back("kelvo_geodatabase");
  const Request requests[] = {
      {"/versionInfos", {}},
      {"/lockInfos", {}},
      {"/diagnostics/verify", {{"layerIds", "[0]"}}},
      Of("differences", {{"resultType", "features"}, {"layers", "[0]"}, {"outSR", R"({"code": 4326})"}}),
      Of("conflicts", {{"outSR", R"({"code": 4326})"}}),
      Of("inspectConflicts", {{"conflicts", R"([{"layerId": 0, "features": [{"objectId": 1, "note": "seen"}]}])"}}),
      Of("restoreRows", {{"rows", kRowsToRestore}}),
      Of("deleteForwardEdits", {{"moment", "1"}}),
      Of("reconcile"),
      Of("post", {{"rows", kRowsToRestore}}),
      Of("post", {{"rows", kRowsToRestore}, {"async", "true"}}),
      Of("partialPost", {{"rows", kRowsToRestore}}),
  };
  for (const Request& request : requests) feeder.Feed(request);
  EXPECT_THAT(feeder.OperationsNotFed(), IsEmpty());
}

TEST_F(Garbage, IsRefusedOrHarmlessInEveryOperationOfValidation) {
  constexpr char kServer[] = "ValidationServer";
  GarbageFeeder feeder = FeederOf(kServer);
  const auto review = [](const char* category, const char* about) {
    const String errors = Format(
        R"([{"id": 0, "errorFeatures": [{"errorType": "other", "errorMessage": "m", "severity": 1, %s}]}])", about);
    return Request{"/writeErrors", {{"category", category}, {"errors", errors}}};
  };
  const auto update = [&](const char* ruleType, const char* table, const char* attributes) {
    const String id = data.Sql(Format("SELECT %s FROM %s",
                                      data.Open(table)->Info()->fields[data.Open(table)->Info()->globalId].name, table))
                          .at(0);
    return Request{"/updateErrors",
                   {{"errorFeatures", Format(R"([{"ruleType": "%s", "errorType": "polygon",
      "features": [{"globalId": "%s", "attributes": %s}]}])",
                                             ruleType, id, attributes)}}};
  };
  const char* const area = R"({"bbox": [-5, -5, 50, 50], "spatialReference": {"code": 3857}})";
  feeder.Feed({"/evaluate",
               {{"evaluationType", R"(["validationRules"])"},
                {"evaluationArea", area},
                {"selection", R"([{"id": 0, "objectIds": [1]}])"},
                {"returnEdits", "true"}}});
  feeder.Feed({"/evaluate", {{"evaluationType", R"(["topology"])"}, {"evaluationArea", area}}});
  feeder.Feed(update("attributeRules", "GDB_ValidationPolygonErrors",
                     R"({"IsException": 0, "Severity": 1, "ErrorMessage": "m"})"));
  feeder.Feed(update("topologyRules", "land_polygon_errors", R"({"IsException": 1})"));
  feeder.Feed(review(
      "features",
      R"("objectIdSketchGeometryPairs": [{"objectId": 1, "geometry": {"type": "Point", "coordinates": [1, 2]}}])"));
  feeder.Feed(review("geometries", R"("geometries": [{"type": "LineString", "coordinates": [[1, 2], [3, 4]]}])"));
  EXPECT_THAT(feeder.OperationsNotFed(), IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
