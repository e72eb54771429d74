/*
 * Sends JSON requests to a test service and checks the answers together with what ends up in the
 * geodatabase. The tests create their own tables and start a service with the properties, map or
 * caller they need; requests then go through service.Ask or the helper Asked, which picks one
 * value out of the answer. They cover ownership, error texts, time zones, missing heights and
 * measures, datum transformations and versions. Object ids are written out as numbers, so the
 * order of the inserts and edits matters.
 */
#include "../geodatabase/version_helpers.h"
#include "geodatabase/attachments.h"
#include "support/test_service.h"

// The operations of a layer as a client meets them.
namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

// What the path leads to, or the whole answer when it is an error.
String Asked(TestService& service, std::string_view operation, std::string_view members, std::string_view path) {
  // The braces are added here, so callers pass bare JSON members and can join several pieces with
  // commas.
  const Answer answer = service.Ask("layers/0", operation, Format("{%s}", members));
  return answer.status == 200 ? answer.At(path) : answer.body;
}

TEST(LayerRequests, AConditionThatOverflowsTellsNothingOfHiddenRows) {
  TestGeodatabase db;
  const auto wells = db.Create(Class("wells").Points().Text("name").Integer("depth").Indexed().Tracked());
  Insert(wells, {{"name", "mine"}, {"depth", 1}, {"creator", "ann"}});
  Insert(wells, {{"name", "his"}, {"depth", 40}, {"creator", "bob"}});
  TestService service(db,
                      {.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}},
                       .caller = {.user = "ann"}});
  String growing = "name";
  // Each round replaces an "h" by a hundred of them. The one in "his" would grow to 100 to the 9th
  // characters, while "mine" has none and stays as it is, so only the row of the other user can
  // fail.
  for (int i = 0; i < 9; ++i) growing = Format("REPLACE(%s, 'h', '%s')", growing, String(100, 'h'));

  // The store tries terms that an index serves before that of ownership.
  for (const String& fails : {String("depth * 9223372036854775807 < 0"), "'x' = " + growing}) {
    for (const String& where :
         {Format("depth = 40 AND %s", fails), Format("(object_id = 2 AND name = 'his' AND %s) OR depth = 77", fails)}) {
      const String members = Format(R"("where": "%s", "returnCountOnly": true)", where);
      EXPECT_EQ(Asked(service, "query", members, "count"), "0") << where.substr(0, 80);
    }
  }
}

TEST(LayerRequests, ARefusedRowSaysWhyButNotWhatAHiddenFieldHolds) {
  TestGeodatabase db;
  Class wanted("wells");
  wanted.Points().Text("name").Indexed(true).Integer("depth").Integer("secret");
  // Only the second subtype limits the secret, to 0 to 9. The stored 4711 is therefore valid until
  // an update changes the kind to 2, and that error must name the domain without quoting the
  // value.
  wanted.SubtypeField("kind").Subtype(1, "dug").Subtype(2, "drilled", {}, {{"secret", Range("small", 0, 9)}});
  const auto wells = db.Create(wanted.Constraint("depth <> 13", "No well is 13 deep."));
  Insert(wells, {{"name", "old"}, {"kind", 1}, {"secret", 4711}});
  TestService service(db, {.map = R"({"layers": [{"id": 0, "name": "Wells", "source": "wells",
                                                  "fields": [{"name": "secret", "visible": false}]}]})"});
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"adds", R"("depth": 13)", "No well is 13 deep."},
      {"adds", R"("name": "old")", "wells.name"},
      {"updates", R"("object_id": 1, "depth": 13)", "No well is 13 deep."},
      {"updates", R"("object_id": 1, "kind": 2)", "outside the domain 'small'"},
  };
  for (const auto& [list, attributes, reason] : cases) {
    // The reason is looked for in the whole body, because it has to reach the client whether or
    // not the edits are rolled back together.
    for (const char* rollback : {"true", "false"}) {
      const String input =
          Format(R"({"rollbackOnFailure": %s, "%s": [{"attributes": {%s}}]})", rollback, list, attributes);
      const String answer = service.Ask("layers/0", "applyEdits", input).body;
      EXPECT_THAT(answer, HasSubstr(reason)) << input;
      EXPECT_THAT(answer, Not(HasSubstr("'4711'")));
    }
  }
}

TEST(LayerRequests, DatesAreStoredInTheLayersZoneAndComeBackAsTheyWereSent) {
  // The moment sent is 1700000000000 milliseconds, or 22:13:20 UTC on 14 November 2023. Tokyo is
  // nine hours ahead, so 07:13:20 on the next day is stored; with an unknown zone the value is
  // stored unshifted, even though the layer's time names a zone of its own.
  const std::tuple<const char*, const char*> zones[] = {{"Asia/Tokyo", "2023-11-15T07:13:20.000Z"},
                                                        {"unknown", "2023-11-14T22:13:20.000Z"}};
  for (const auto& [zone, stored] : zones) {
    TestGeodatabase db;
    db.Create(Class("wells").Points().Date("dug").Date("seen"));
    TestService service(db,
                        {.map = Format(R"({"timeZone": "%s", "layers": [{"id": 0, "name": "Wells", "source": "wells",
                                               "time": {"start": "dug", "timeZone": "Asia/Tokyo"}}]})",
                                       zone)});
    const auto ask = [&](std::string_view operation, std::string_view members, std::string_view path) {
      return Asked(service, operation, Format(R"("timeReferenceUnknownClient": true, %s)", members), path);
    };
    const String dates = R"([{"attributes": {"object_id": 1, "dug": 1700000000000, "seen": 1700000000000}}])";
    // This and the next three requests write the dates in three ways: row 1 gets them by an
    // update, row 2 by an add, and row 3, added empty, by calculate. The condition "dug IS NULL"
    // fits only row 3 by then, which is why the order matters.
    EXPECT_EQ(ask("addFeatures", R"("features": [{"attributes": {}}])", "addResults/0/success"), "true");
    ask("applyEdits", Format(R"("adds": %s, "updates": %s)", dates, dates), "addResults");
    ask("addFeatures", R"("features": [{"attributes": {}}])", "addResults");
    ask("calculate", R"("where": "dug IS NULL", "calcExpression": [{"field": "dug", "value": 1700000000000},
                                                                   {"field": "seen", "value": 1700000000000}])",
        "success");

    const String row = Format("%s|%s", stored, stored);
    EXPECT_THAT(db.Sql("SELECT dug, seen FROM wells"), ElementsAre(row, row, row)) << zone;
    EXPECT_EQ(
        ask("query", R"("time": "1699999999000,1700000001000", "outFields": "dug,seen")", "features/1/attributes"),
        R"({"dug":1700000000000,"seen":1700000000000})")
        << zone;
    // A client that does not declare itself ready for an unknown time reference is turned away
    // from such a service with 400.
    EXPECT_EQ(service.Ask("layers/0", "query", R"({"where": "1=1"})").status, String(zone) == "unknown" ? 400 : 200);
  }
}

TEST(LayerRequests, MissingHeightsAndMeasuresPassOnlyWhereTheServiceSaysSo) {
  TestGeodatabase db;
  const auto pipes = db.Create(Class("pipes").Shapes(GeometryType::Polyline, kTestReference, true, true));
  const auto feature = [](std::string_view coordinates) {
    return Format(
        R"("features": [{"attributes": {"object_id": 1}, "geometry": {"type": "LineString", "coordinates": %s}}])",
        coordinates);
  };
  const String flat = feature("[[0, 0], [10, 0]]"), high = feature("[[0, 0, 5], [20, 0, 5]]");
  // Reads the height of the second vertex from the table itself, not from an answer.
  const auto height = [&](int64_t id) { return ShapeOf(ValueOf(pipes, id, "shape")).VertexAt(1).z; };

  TestService strict(db);
  EXPECT_THAT(Asked(strict, "addFeatures", flat, "addResults/0/error/description"), HasSubstr("See enableZDefaults"));
  // The refused add before this one has used up no id, so this pipe gets 1. It lacks measures as
  // well, which an add tolerates but the update below does not.
  EXPECT_EQ(Asked(strict, "addFeatures", high, "addResults/0/objectId"), "1");
  EXPECT_EQ(height(1), 5);
  EXPECT_THAT(Asked(strict, "updateFeatures", high, "updateResults/0/error/description"),
              HasSubstr("See allowUpdateWithoutMValues"));

  TestService lenient(
      db, {.properties = {{"enableZDefaults", "true"}, {"zDefaultValue", "7"}, {"allowUpdateWithoutMValues", "true"}}});
  // The flat line now passes without heights or measures, and its height becomes the default of 7
  // instead of keeping the 5 stored before.
  EXPECT_EQ(Asked(lenient, "updateFeatures", flat, "updateResults/0/success"), "true");
  EXPECT_EQ(height(1), 7);
}

TEST(LayerRequests, AShapeSentAndAskedForWithOneDatumTransformationIsTheSame) {
  TestGeodatabase db;
  const auto wells = db.Create(Class("wells").Points(4289));
  TestService service(db);
  // Each point is transformed on its way into the table and back on its way out, both as a feature
  // and as an extent. With the same code in both requests the longitude of 5 has to return.
  for (const int code : {1112, 1672}) {
    const String id = Asked(service, "applyEdits",
                            Format(R"("datumTransformation": %d, "adds": [{"attributes": {}, "geometry":
        {"type": "Point", "coordinates": [5, 52], "spatialReference": {"code": 4326}}}])",
                                   code),
                            "addResults/0/objectId");
    const String members = Format(R"("objectIds": "%s", "outSR": 4326, "datumTransformation": %d)", id, code);
    EXPECT_NEAR(std::stod(Asked(service, "query", members, "features/0/geometry/coordinates/0")), 5, 1e-6);
    EXPECT_NEAR(std::stod(Asked(service, "query", members + R"(, "returnExtentOnly": true)", "extent/bbox/0")), 5,
                1e-6);
  }
  const auto x = [&](int64_t id) { return ShapeOf(ValueOf(wells, id, "shape")).VertexAt(0).x; };
  // Ignoring the code in both directions would also give back 5. The stored coordinates must
  // therefore differ, which shows that two different transformations were really applied.
  EXPECT_GT(std::abs(x(1) - x(2)), 1e-4);
}

TEST(LayerRequests, EveryRoadKeepsToItsVersionAndMoment) {
  TestGeodatabase db;
  const auto pipes = db.Create(Class("pipes").Lines().Text("name").History(Registration::BranchVersioned));
  db.EnableAttachments(pipes);
  Insert(pipes, {{"name", "a"}, {"shape", Line({{0, 0}, {10, 0}})}});
  Insert(pipes, {{"name", "b"}, {"shape", Line({{0, 5}, {10, 5}})}});
  // The moment is taken after the inserts and before the edits, so it stands for the state in
  // which both pipes were untouched.
  const String then = Format(R"("historicMoment": %d,)", db->GetMoment());
  const String plan = Format(R"("gdbVersion": "%s",)", Branch::Create(db.Get(), "plan").Info().name);
  TestService service(db, {.map = R"({"layers": [{"id": 0, "name": "Pipes", "source": "pipes"}]})"});
  const auto edit = [&](std::string_view resource, std::string_view operation, const String& members) {
    const Answer answer = service.Ask(resource, operation, "{" + members + "}");
    EXPECT_EQ(answer.status, 200) << answer.body;
  };
  // The new name is set before the split, so both halves carry it. The split at x = 4 keeps row 1
  // and adds row 3, since 2 is taken.
  edit("layers/0", "calculate",
       plan + R"("where": "name = 'a'", "calcExpression": [{"field": "name", "value": "'z'"}])");
  edit("", "applyEdits", plan + R"("edits": [{"id": 0, "splits": [{"objectId": 1, "geometry":
      {"type": "LineString", "coordinates": [[4, -1], [4, 1]]}}]}])");
  edit("layers/0", "deleteFeatures", plan + R"("where": "name = 'b'")");
  edit("layers/0", "applyEdits",
       plan + Format(R"("useGlobalIds": true, "attachments": {"adds": [{"globalId": "%s",
      "parentGlobalId": "%s", "name": "f.txt", "contentType": "text/plain", "data": "aGk="}]})",
                     GuidText(NewGuid()), ValueOf(pipes, 1, "global_id").AsText()));
  // Without a version this deletes row 1 from the default version alone; the plan keeps its halves
  // and the attachment.
  edit("layers/0", "deleteFeatures", R"("objectIds": "1")");

  // Each text joins names, ids, count, extent and attachment names by spaces. The last two end in
  // a space because no attachment is found there: at the earlier moment there was none yet, and in
  // the default version row 1 is gone.
  const std::pair<String, const char*> states[] = {
      {plan, "z,z [1,3] 2 [0,0,10,0] f.txt"}, {then, "a,b [1,2] 2 [0,0,10,5] "}, {"", "b [2] 1 [0,5,10,5] "}};
  for (const auto& [state, expected] : states) {
    // This is the condition that may be answered by an estimate for plain data; here the count has
    // to be exact for the version and moment asked for.
    const String all = state + R"("where": "9999=9999", )";
    const std::vector<String> seen = {
        Asked(service, "query", all + R"("outFields": "name")", "features/*/attributes/name"),
        Asked(service, "query", all + R"("returnIdsOnly": true)", "objectIds"),
        Asked(service, "query", all + R"("returnCountOnly": true)", "count"),
        Asked(service, "query", all + R"("returnExtentOnly": true)", "extent/bbox"),
        Asked(service, "queryAttachments", state + R"("objectIds": "1")", "attachmentGroups/*/attachmentInfos/*/name")};
    EXPECT_EQ(Join(seen, " "), expected) << state;
  }
}

}  // namespace
}  // namespace kelvo::test
