// evaluate, for attribute rules.

#include <random>

#include "geodatabase/work.h"
#include "support/gdal.h"
#include "support/seed.h"
#include "validation_service.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using Rules = ValidationService;

// Runs evaluate for attribute rules and compares the error tables with what the rows deserve. A
// run calculates first and validates afterwards, then brings the stored errors into line: those
// found again keep their row, mended ones go, a reviewer's stay. Tests set options before their
// first request and change the caller later on the service. Tables opened through data show what
// is stored, while Query and Column show what the caller may see. The second half covers
// ownership, time zones, floors, limits on the answer and requests that are refused.
TEST_F(Rules, FindEachBrokenRuleOnceWithTheShapeOfItsRow) {
  AddWell(1, 10);
  // Depth 0 and a null name break both rules for wells, so this row alone gives two errors.
  AddWell(2, 0, nullptr);
  // No depth is given, and a comparison with null is neither true nor false; a rule that cannot be
  // decided is no error.
  Insert(wells, {{"shape", Point(3, 0)}, {"name", "depth unknown"}});
  // Without a shape the error cannot lie among the points and goes to the table of object errors,
  // as does that of the note.
  Insert(wells, {{"name", "nowhere"}, {"depth", -1}});
  Insert(data.Open("notes"), {{"text", ""}});

  // Four wells and one note make five rows. The errors are two for well 2, one for well 4 and one
  // for the note.
  const Answer answer = Evaluate();
  EXPECT_EQ(answer.body,
            Format(R"({"moment":%s,"rowsEvaluated":5,"rulesEvaluated":3,"errorsIdentified":4})", answer.At("moment")));
  EXPECT_THAT(Rows(data.Open(kPointErrors), "FeatureObjectID, ErrorStatus, Severity, ErrorMessage"),
              ElementsAre("2|1|2|Too flat.", "2|1|0|named"));
  // The first error belongs to the second well, hence the different positions.
  EXPECT_EQ(Query(kPointErrors).At("features/0/geometry"), Query("wells").At("features/1/geometry"));
  EXPECT_EQ(ValueOf(data.Open(kPointErrors), 1, "FeatureGlobalID"), ValueOf(wells, 2, "global_id"));
  EXPECT_THAT(Rows(data.Open(kObjectErrors), "FeatureClassID, FeatureObjectID"), ElementsAre("1|4", "2|1"));
  // The file must stay readable for GDAL after errors have been written.
  EXPECT_EQ(GdalComplaints(data.Path()), "");
}

// Four wells give four errors. Those of wells 1 and 2 are made exceptions, and a reviewer adds a
// fifth on well 2, to see which marks survive a new run.
TEST_F(Rules, AnErrorFoundAgainKeepsItsRowAMendedOneGoesAndAReviewersStays) {
  for (int x = 1; x <= 4; ++x) AddWell(x, 0);
  Evaluate();
  const String first = Query(kPointErrors).At("features/0/attributes/GlobalID");
  Succeeding(Mark(first, R"({"IsException": 1})"));
  Succeeding(Mark(Query(kPointErrors).At("features/1/attributes/GlobalID"), R"({"IsException": 1})"));
  Succeeding(Ask("writeErrors", R"("category": "features", "errors": [{"id": 0, "errorFeatures": [
    {"errorType": "moveFeature", "objectIds": [2]}]}])"));
  // Nothing has changed in the wells, so a second run must write nothing, not even to rows that
  // carry marks.
  EXPECT_EQ(Evaluate(R"(, "returnEdits": true)").At("serviceEdits"), "[]");

  // Well 1 is still broken but has moved, well 2 is mended and well 3 is gone. Errors 2 and 3
  // therefore go, the exception on 2 notwithstanding; error 1 keeps its id and mark, 4 is
  // untouched, and the reviewer's 5 stays although well 2 now meets the rules.
  Update(wells, 1, {{"shape", Point(7, 8)}});
  Update(wells, 2, {{"depth", 5}});
  Delete(wells, 3);
  EXPECT_EQ(Evaluate().At("errorsIdentified"), "2");
  EXPECT_THAT(Rows(data.Open(kPointErrors), "object_id, FeatureObjectID, RuleType, ErrorStatus, IsException"),
              ElementsAre("1|1|2|2|1", "4|4|2|1|0", "5|2|11|1|0"));
  EXPECT_EQ(Query(kPointErrors).At("features/0/attributes/GlobalID"), first);
  // The kept error follows its well to the new place.
  EXPECT_EQ(Query(kPointErrors).At("features/0/geometry"), Query("wells").At("features/0/geometry"));
}

// The area from 1.5 to 3.5 holds wells 2 and 3. Notes have no shape, so an area does not narrow
// them, but a selection that does not name them leaves them out. Entries for the same layer add
// up, unknown ids are passed over, an empty list selects nothing, and area and selection together
// keep what is in both.
TEST_F(Rules, AreaAndSelectionNarrowWhatIsFoundAndWhatGoes) {
  for (int x = 1; x <= 4; ++x) AddWell(x, 0);
  Insert(data.Open("notes"), {{"text", ""}});
  const String area = R"(, "evaluationArea": {"bbox": [1.5, -1, 3.5, 1]})";
  const struct {
    String members, wells, notes;
  } cases[] = {
      {area, "2,3", "1"},
      {R"(, "selection": [{"id": 0, "objectIds": [1, 99]}, {"id": 0, "objectIds": [4]}])", "1,4", ""},
      {R"(, "selection": [{"id": 0, "objectIds": []}])", "", ""},
      {area + R"(, "selection": [{"id": 0, "objectIds": [1, 2]}, {"id": 1, "objectIds": [1]}])", "2", "1"},
      {Format(R"(, "selection": [{"id": 0, "globalIds": ["%s"]}])", ToLower(ValueOf(wells, 3, "global_id").Text())),
       "3", ""},
  };
  int number = 0;
  for (const auto& [members, ofWells, ofNotes] : cases) {
    // Each case works under a name of its own, or the errors found by one would be counted in the
    // next.
    WorkIn(Format("try%d", ++number));
    Evaluate(members);
    EXPECT_EQ(Column(kPointErrors, "FeatureObjectID"), ofWells) << members;
    EXPECT_EQ(Column(kObjectErrors, "FeatureObjectID"), ofNotes) << members;
  }

  WorkIn("");
  Evaluate();
  // All four wells are mended, but only 2 and 3 lie in the area. The errors of 1 and 4 are out of
  // date and must stay until a run covers them.
  for (int id = 1; id <= 4; ++id) Update(wells, id, {{"depth", 1}});
  Evaluate(area);
  EXPECT_EQ(Column(kPointErrors, "FeatureObjectID"), "1,4");
}

// Random edits, evaluated in four strips, must leave exactly the errors that plain SQL finds in
// the wells. Later rounds start from the errors of earlier ones, so rows that were mended, broken
// again or moved to another strip are met too.
TEST_F(Rules, PieceByPieceTheyFindWhatSqlFinds) {
  std::mt19937 random(Seed(7));
  for (int i = 0; i < 60; ++i) AddWell(random() % 100, 1);
  for (int round = 0; round < 3; ++round) {
    for (int i = 0; i < 25; ++i) {
      const Variant name = random() % 3 ? Variant("well") : Variant::Null();
      // A depth from 0 to 2 is broken a third of the time, and so is the name. The new place often
      // lies in another strip than the old error.
      Update(wells, 1 + random() % 60, {{"depth", random() % 3}, {"name", name}, {"shape", Point(random() % 100, 0)}});
    }
    // Neighbouring strips share an edge: a well at x = 25 is evaluated twice and must still have
    // each error once.
    for (int x = 0; x < 100; x += 25) Evaluate(Format(R"(, "evaluationArea": {"bbox": [%d, -1, %d, 1]})", x, x + 25));
    EXPECT_EQ(data.Sql("SELECT FeatureObjectID, ErrorMessage FROM GDB_ValidationPointErrors ORDER BY 1, 2"),
              data.Sql("SELECT object_id, 'Too flat.' FROM wells WHERE depth <= 0 UNION ALL "
                       "SELECT object_id, 'named' FROM wells WHERE name IS NULL ORDER BY 1, 2"));
  }
}

TEST_F(Rules, MayReadOtherClassesKeepToASubtypeAndBeSwitchedOff) {
  Prepare(data, R"plan({"tables": [{"name": "wells", "rules": [{"name": "deep", "enabled": false}]}, {"name": "notes",
    "fields": [{"name": "kind", "type": "Integer"}],
    "subtypes": {"field": "kind", "default": 1, "codes": [{"code": 1, "name": "free"}, {"code": 2, "name": "of a well"}]},
    "rules": [{"name": "known", "kind": "Validation", "subtype": 2,
               "expression": "CLASS_COUNT('wells', 'name', text) > 0"}]}]})plan");
  // Depth 0 would be an error, but the rule for it has been switched off.
  AddWell(1, 0, "old");
  // Only the third note is wrong. The first has the text "new", which no well is named, but it is
  // of subtype 1, which the rule leaves alone; the second finds the well "old".
  for (const auto& [kind, text] : {std::pair(1, "new"), {2, "old"}, {2, "new"}})
    Insert(data.Open("notes"), {{"kind", kind}, {"text", text}});
  EXPECT_EQ(Evaluate().At("errorsIdentified"), "1");
  EXPECT_THAT(Rows(data.Open(kObjectErrors), "FeatureObjectID, ErrorMessage"), ElementsAre("3|known"));
}

// The wells are added before the plan brings the calculations, so -4 is still stored when evaluate
// runs. It becomes 4, and the second rule, seeing that 4, makes the name "well!". A second pass
// would make it "well!!".
TEST_F(Rules, CalculationsRunOnceBeforeTheValidationAndTouchOnlyRowsThatChange) {
  AddWell(1, -4);
  AddWell(2, 6);
  Prepare(data, R"plan({"tables": [{"name": "wells", "rules": [
    {"name": "down", "kind": "Calculation", "field": "depth", "expression": "ABS(depth)", "events": ["insert"]},
    {"name": "told", "kind": "Calculation", "field": "name", "expression": "CASE WHEN depth = 4 THEN name || '!' ELSE name END"}]}]})plan");
  // Passed over, each would have all rows calculated.
  for (const char* misnamed :
       {R"("objectIds": [2])", R"("objectIds": [])", R"("objectId": 2)", R"("where": "depth = 6")"}) {
    const Answer refused = Ask("evaluate", Format(R"("evaluationType": ["calculationRules"], %s)", misnamed));
    EXPECT_EQ(refused.status, 400) << misnamed;
    EXPECT_THAT(refused.Error(), HasSubstr("'selection' and 'evaluationArea' choose"));
    Evaluate(Format(", %s", misnamed));
  }
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("-4", "6"));
  // Validation is named first but runs last: the depth of -4 would be an error, and none is found
  // once it is 4.
  const Answer answer = Succeeding(Ask("evaluate", R"("evaluationType": ["validationRules", "calculationRules"])"));
  EXPECT_EQ(answer.At("errorsIdentified"), "0");
  // The editor is set on the first row alone; row 2 calculates to what it already holds and is not
  // written.
  EXPECT_THAT(Rows(wells, "depth, name, editor"), ElementsAre("4|well!|ann", "6|well|"));
}

// All three kinds of event are subscribed to, but a calculation only changes rows, so just one
// kind may be told. The first run turns -3 into 3; the second calculates 3 again and must send
// nothing.
TEST_F(Rules, SubscribersHearOfCalculatedRows) {
  options.webhookEvents = "rowsCreated,rowsChanged,rowsDeleted";
  AddWell(1, -3);
  Prepare(data, R"plan({"tables": [{"name": "wells", "rules": [
    {"name": "down", "kind": "Calculation", "field": "depth", "expression": "ABS(depth)"}]}]})plan");
  const Answer answer = Evaluate("", "calculationRules");
  Evaluate("", "calculationRules");
  ASSERT_EQ(Service().QueuedWebhooks().size(), 1u) << "the second run changes nothing";
  EXPECT_EQ(JsonAt(Service().QueuedWebhooks()[0], "events"), R"(["rowsChanged"])");
  // Subscribers get the same moment as the caller, so the two can be matched.
  EXPECT_EQ(JsonAt(Service().QueuedWebhooks()[0], "editMoment"), answer.At("moment"));
}

// The domain ends at 100. Row 1 could become 2, but row 2 would become 154, so the first change
// must be undone as well. The message names the row and keeps the refused value to itself.
TEST_F(Rules, ACalculationThatTheDataRefusesUndoesAllAndQuotesNoValue) {
  AddWell(1, 1);
  AddWell(2, 77);
  Prepare(data, R"({"domains": [{"name": "depths", "type": "Integer", "range": [0, 100]}], "tables": [{"name": "wells",
    "fields": [{"name": "depth", "domain": "depths"}],
    "rules": [{"name": "twice", "kind": "Calculation", "field": "depth", "expression": "2 * depth"}]}]})");
  const Answer answer = Ask("evaluate", R"("evaluationType": ["calculationRules"])");
  EXPECT_EQ(answer.result, E_EVALUATION_REFUSED);
  EXPECT_THAT(answer.At("error/details/0"), AllOf(HasSubstr("Row 2 of wells"), Not(HasSubstr("154"))));
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("1", "77"));
}

// The masts are multipoints with z in degrees, yet their errors share the table with those of
// other points. One degree must arrive as about 111,319.49.
TEST_F(Rules, ErrorsLieInTheReferenceOfTheErrorTables) {
  Prepare(data, R"({"validation": true, "tables": [{"name": "masts", "geometry": "Multipoint", "z": true,
    "spatialReference": 4326, "rules": [{"name": "never", "kind": "Validation", "expression": "1 = 0"}]}]})");
  Insert(data.Open("masts"), {{"shape", Point(1, 0)}});
  Evaluate();
  EXPECT_NEAR(ShapeOf(ValueOf(data.Open(kPointErrors), 1, "shape")).VertexAt(0).x, 111'319.49, 0.01);
}

TEST_F(Rules, TellNothingThatTheMapOrOwnershipHides) {
  // Of three broken wells the caller may see one: the map's definition hides the second, and
  // ownership the third.
  Insert(wells, {{"shape", Point(1, 0)}, {"depth", 0}, {"name", "own"}, {"floor", "B2"}, {"creator", "ann"}});
  Insert(wells, {{"shape", Point(2, 0)}, {"depth", 0}, {"name", "secret"}, {"creator", "ann"}});
  Insert(wells, {{"shape", Point(3, 0)}, {"depth", 0}, {"name", "his"}, {"creator", "bob"}});
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  options.map = MapWithErrorLayers(data, R"({"id": 0, "source": "wells", "definition": "name <> 'secret'",
    "floorField": "floor", "fields": [{"name": "floor", "visible": false}]})");
  EXPECT_EQ(Evaluate().At("rowsEvaluated"), "1");
  // The floor is "B2" in the row, but the map hides that field, so the error must not carry it.
  EXPECT_THAT(Rows(data.Open(kPointErrors), "FeatureObjectID, LEVEL_ID"), ElementsAre("1|null"));
  const Answer reviewed = Ask("writeErrors", R"("category": "features", "errors": [{"id": 0, "errorFeatures": [
    {"errorType": "moveFeature", "objectIds": [2, 3]}]}])");
  // Hidden rows are answered like rows that do not exist, which keeps a reviewer from finding out
  // that they are there.
  EXPECT_EQ(reviewed.result, E_NO_SUCH_ROW);
}

TEST_F(Rules, TheErrorsOfPrivateRowsAreAsPrivate) {
  for (const Variant& creator : {Variant("ann"), Variant("bob"), Variant::Null()})
    Insert(wells, {{"shape", Point(1, 0)}, {"depth", 0}, {"name", "a"}, {"creator", creator}});
  Insert(data.Open("notes"), {{"text", ""}});
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  // The owner's run reaches the rows of every creator; what each error shows to others is tested
  // after the caller changes.
  options.caller = {.user = "root", .isOwner = true};
  Evaluate();
  EXPECT_EQ(Column(kPointErrors, "FeatureObjectID"), "1,2,3");

  Service().caller = {.user = "ann"};
  const ComPtr<ITable> errors = data.Open(kPointErrors);
  // She sees the error of her own well and that of the note. The error of the well whose creator
  // is null stays hidden from her, as bob's does.
  EXPECT_EQ(Column(kPointErrors, "FeatureObjectID") + " " + Column(kObjectErrors, "FeatureObjectID"), "1 1");
  const Answer ofMap =
      Service().AskSibling("MapServer", LayerOf(kPointErrors), "query", R"({"where": "1=1", "outFields": "*"})");
  EXPECT_EQ(ofMap.At("features/*/attributes/FeatureObjectID"), "1") << ofMap.body;
  // Both calls succeed, but only her own error changes. To her, bob's counts as an unknown id,
  // which is passed over.
  for (const int id : {1, 2}) Succeeding(Mark(ValueOf(errors, id, "GlobalID").Text(), R"({"IsException": 1})"));
  // FeatureCreator decides who sees an error, so a mark may not change it.
  EXPECT_NE(Mark(ValueOf(errors, 1, "GlobalID").Text(), R"({"FeatureCreator": null})").status, 200);
  EXPECT_THAT(Rows(errors, "IsException"), ElementsAre("1", "0", "0"));

  // Her run takes away the error of a row that is gone, and does not show it to her.
  Delete(wells, 2);
  EXPECT_EQ(Evaluate(R"(, "returnEdits": true)").At("serviceEdits/*/editedFeatures/deletes/*"), "");
  // Error 3 stays: its well is invisible to her but still exists and is still broken, so her run
  // may not take it for gone.
  EXPECT_THAT(Rows(errors, "FeatureObjectID"), ElementsAre("1", "3"));
}

TEST_F(Rules, SoAreTheErrorsOfATopologyAndItsDirtyAreas) {
  Prepare(data, R"({"tables": [{"name": "lots", "tracking": true}]})");
  // Opened again after the plan has given the table its tracking, since the inserts below write
  // the creator.
  lots = data.Open("lots");
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  options.caller = {.user = "root", .isOwner = true};
  // Lots 1 and 2, of ann, overlap from 1 to 2, and lots 3 and 4, of bob, from 11 to 12. Each pair
  // gives one error, with the first lot as its origin.
  for (const auto& [x, creator] : {std::pair(0, "ann"), {1, "ann"}, {10, "bob"}, {11, "bob"}})
    Insert(lots, {{"shape", Box(x, 0, x + 2, 2)}, {"creator", creator}});
  Evaluate("", "topology");
  // Added after the run, so its dirty area is still waiting: the fifth, after those of the first
  // four lots.
  Insert(lots, {{"shape", Box(20, 0, 22, 2)}, {"creator", "bob"}});
  EXPECT_EQ(Column("land_polygon_errors", "OriginId") + " " + Column("land_dirty_areas", "object_id"), "1,3 5");

  Service().caller = {.user = "ann"};
  EXPECT_EQ(Column("land_polygon_errors", "OriginId") + " " + Column("land_dirty_areas", "object_id"), "1 ");
  const Answer layer = Service().Ask(LayerOf("land_polygon_errors"));
  // The extent covers her overlap only. One that reached to 12 would give away that there are
  // others.
  EXPECT_EQ(layer.At("extent/bbox"), "[1,0,2,2]") << layer.body;
  const ComPtr<ITable> errors = data.Open("land_polygon_errors");
  for (const int id : {1, 2}) {
    Succeeding(Mark(ValueOf(errors, id, "GLOBALID").Text(), R"({"IsException": 1})",
                    R"("ruleType": "topologyRules", "errorType": "polygon")"));
  }
  EXPECT_THAT(Rows(errors, "IsException"), ElementsAre("1", "0"));
  // Bob's fifth lot was still waiting to be evaluated, yet her answer must list no edits, as none
  // of them concerns a row of hers.
  EXPECT_EQ(Evaluate(R"(, "returnEdits": true)", "topology").At("serviceEdits"), "[]");
}

TEST_F(Rules, AReplicaGetsTheErrorsOfItsUsersRowsAndThoseOfNobodys) {
  options.capabilities = "Query,Sync";
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  // Made before there are errors, so that they arrive as adds when the replica synchronizes.
  const Answer replica = Succeeding(Service().Ask("", "createReplica",
                                                  Format(R"({"layers": [%1], "dataFormat": "json",
    "syncModel": "perReplica", "geometry": "-9,-9,9,9", "layerQueries": {"%1": {"queryOption": "all"}},
    "transportType": "kelvoTransportTypeEmbedded"})",
                                                         IdOf(kObjectErrors))));
  for (const char* creator : {"ann", "bob"}) Insert(wells, {{"depth", 0}, {"name", "a"}, {"creator", creator}});
  Insert(data.Open("notes"), {{"text", ""}});
  // Owner rights are lent for the run only, so that bob's well is evaluated too. They must be gone
  // before the download, which would otherwise bring his error along.
  Service().caller.isOwner = true;
  Evaluate();
  Service().caller.isOwner = false;
  const Answer download = Service().Ask("", "synchronizeReplica",
                                        Format(R"({"replicaID": "%s", "replicaServerGen": %s,
    "syncDirection": "download", "dataFormat": "json", "transportType": "kelvoTransportTypeEmbedded"})",
                                               replica.At("replicaID"), replica.At("replicaServerGen")));
  // Null is the creator for the note's error, which belongs to nobody and goes to everyone's
  // replica.
  EXPECT_EQ(download.At("edits/0/features/adds/*/attributes/FeatureCreator"), "ann,null") << download.body;
}

// Others' rows may be read here but not updated. Bob's well is skipped without failing the run,
// and keeps -4 until the owner calculates.
TEST_F(Rules, CalculationsLeaveAloneTheRowsThatTheCallerMayNotUpdate) {
  for (const char* creator : {"ann", "bob"}) Insert(wells, {{"depth", -4}, {"creator", creator}});
  Prepare(data, R"plan({"tables": [{"name": "wells", "rules": [
    {"name": "down", "kind": "Calculation", "field": "depth", "expression": "ABS(depth)"}]}]})plan");
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToUpdate", "false"}};
  Evaluate("", "calculationRules");
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("4", "-4"));
  Service().caller.isOwner = true;
  Evaluate("", "calculationRules");
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("4", "4"));
}

TEST_F(Rules, ReadTheClockInTheZoneOfTheDatesButBesideTimeStamps) {
  // Dates are kept in the zone of the map, nine hours ahead of UTC in Tokyo, so the clock has to
  // be read to suit what it stands beside. With a UTC clock, a date due an hour ago would look
  // eight hours ahead and pass. With a Tokyo clock beside "edited", a stamp just made would look
  // nine hours old and break "fresh".
  Prepare(data, R"plan({"tables": [{"name": "wells",
    "fields": [{"name": "seen", "type": "Date"}, {"name": "due", "type": "Date"}], "rules": [
    {"name": "seen", "kind": "Calculation", "field": "seen", "expression": "CURRENT_TIMESTAMP"},
    {"name": "in time", "kind": "Validation", "expression": "due > CURRENT_TIMESTAMP"},
    {"name": "fresh", "kind": "Validation", "expression": "edited > CURRENT_TIMESTAMP - INTERVAL '1' HOUR"}]}]})plan");
  options.map = Replace(MapWithErrorLayers(data, R"({"id": 0, "source": "wells"})"), R"({"layers")",
                        R"({"timeZone": "Asia/Tokyo", "layers")");
  constexpr Moment kHour = 3'600'000;
  const auto add = [](Moment due) { return Format(R"({"attributes": {"name": "a", "due": %d}})", due); };
  // One date is an hour late and one an hour early, so only the first breaks a rule.
  Edit("wells", Format(R"("adds": [%s, %s])", add(NowMoment() - kHour), add(NowMoment() + kHour)));
  EXPECT_EQ(Column("wells", "seen"), Column("wells", "edited"));
  Evaluate();
  EXPECT_THAT(Rows(data.Open(kObjectErrors), "FeatureObjectID, ErrorMessage"), ElementsAre("1|in time"));
}

TEST_F(Rules, BringDatesOfTheZoneTogetherWithTimeStamps) {
  Prepare(data, R"plan({"tables": [{"name": "wells", "fields": [{"name": "seen", "type": "Date"}], "rules": [
    {"name": "seen", "kind": "Calculation", "field": "seen", "expression": "created"},
    {"name": "at once", "kind": "Validation", "expression": "seen = created"}]}]})plan");
  options.map = Replace(MapWithErrorLayers(data, R"({"id": 0, "source": "wells"})"), R"({"layers")",
                        R"({"timeZone": "Asia/Tokyo", "layers")");
  // Without a map there is no zone, and what is stored then means another moment in Tokyo.
  Insert(wells, {{"name", "a"}});
  Edit("wells", R"("adds": [{"attributes": {"name": "b"}}])");
  // The well added through the service had its date converted to the zone, and comparing it with
  // "created" must convert again. Only the well stored without a zone fails.
  Evaluate();
  EXPECT_THAT(Rows(data.Open(kObjectErrors), "FeatureObjectID, ErrorMessage"), ElementsAre("1|at once"));
}

// Well 1 lies on "ground" but keeps its own B2. The well at 2 lies in that lot alone and takes its
// floor. The one at 12 lies in two lots of different floors, so none is chosen, and the one at 22
// lies in no lot.
TEST_F(Rules, AnErrorGetsTheFloorOfItsRowElseTheOneFloorAroundIt) {
  Insert(wells, {{"shape", Point(1, 0)}, {"depth", 0}, {"name", "a"}, {"floor", "B2"}});
  for (const double x : {2, 12, 22}) AddWell(x, 0);
  Insert(lots, {{"shape", Box(0, -1, 15, 1)}, {"floor", "ground"}});
  Insert(lots, {{"shape", Box(10, -1, 15, 1)}, {"floor", "first"}});
  options.map = MapWithErrorLayers(
      data,
      R"({"id": 0, "source": "wells", "floorField": "floor"}, {"id": 2, "source": "lots", "floorField": "floor"})");
  Evaluate();
  EXPECT_EQ(Column(kPointErrors, "LEVEL_ID"), "B2,ground,null,null");
}

// Three errors exceed the two records an answer may hold. The list is left out as a whole, not cut
// short, and the errors are saved all the same.
TEST_F(Rules, MoreEditsThanAnAnswerHoldsAreSavedAndSaidToBeMore) {
  for (int x = 1; x <= 3; ++x) AddWell(x, 0);
  options.map = Replace(MapWithErrorLayers(data, R"({"id": 0, "source": "wells"})"), R"({"layers")",
                        R"({"maxRecordCount": 2, "layers")");
  const Answer answer = Evaluate(R"(, "returnEdits": true)");
  EXPECT_EQ(answer.At("exceededTransferLimit") + " " + answer.At("serviceEdits"), "true absent");
  EXPECT_EQ(Rows(data.Open(kPointErrors), "object_id").size(), 3u);
}

// Two layers show the same wells, so the edits cannot be put under one of them. The second run has
// no edits, and its empty list is complete.
TEST_F(Rules, EditsThatHaveNoOneLayerAreSaidToBeMoreThanAreListed) {
  AddWell(1, 0);
  options.map = MapWithErrorLayers(data, R"({"id": 0, "source": "wells"}, {"id": 1, "source": "wells"})");
  const Answer answer = Evaluate(R"(, "returnEdits": true)");
  EXPECT_EQ(answer.At("exceededTransferLimit") + " " + answer.At("serviceEdits"), "true absent");
  EXPECT_EQ(Evaluate(R"(, "returnEdits": true)").At("serviceEdits"), "[]");
}

TEST_F(Rules, ARunTellsHowFarItIsAndEndsWhenItsWatcherFails) {
  AddWell(1, 0);
  for (int i = 0; i < 3; ++i) Insert(data.Open("notes"), {{"text", ""}});
  std::vector<String> told;
  Evaluation what{.kinds = {RuleKind::Validation}, .classes = {{"wells"}, {"notes"}}};
  // Called after each batch with the rows done so far and the total over both classes: one well,
  // then three notes, makes "1 of 4" and "4 of 4".
  what.afterBatch = [&](int64_t done, int64_t rows) {
    told.push_back(Format("%d of %d", done, rows));
    // The third call is the first batch of the second run, so the first run ends normally and the
    // second stops there, handing the failure to its caller.
    if (told.size() == 3) Fail(E_ABORT);
  };
  // The evaluation is called directly, without a service around it, so the test opens the edit
  // itself.
  EditGuard edit(data.Get());
  edit.Start();
  query<IValidation>(data.Get())->Evaluate(what);
  EXPECT_EQ(Guarded([&] { query<IValidation>(data.Get())->Evaluate(what); }), E_ABORT);
  EXPECT_THAT(told, ElementsAre("1 of 4", "4 of 4", "1 of 4"));
}

TEST_F(Rules, ARequestThatCannotBeReadEvaluatesNothing) {
  // This well breaks a rule, so a request that was evaluated in spite of its error would leave a
  // row.
  AddWell(1, 0);
  const String guid = ValueOf(wells, 1, "global_id").AsText(), rules = R"("evaluationType": ["validationRules"], )";
  const struct {
    String members;
    HRESULT result;
    // "absent" is what At gives for a path that is not there, so cases without a detail expect
    // that none is sent.
    const char* detail = "absent";
  } cases[] = {
      {R"("async": false)", E_PARAMETER_MISSING, "evaluationType"},
      {R"("evaluationType": ["everything"])", E_PARAMETER_VALUE, "evaluationType"},
      {rules + R"("evaluationArea": 7)", E_PARAMETER_VALUE, "evaluationArea"},
      {rules + R"("evaluationArea": {"left": 1})", E_PARAMETER_VALUE, "evaluationArea"},
      {rules + R"("selection": [{"id": 0}])", E_PARAMETER_MISSING, "selection"},
      {rules + R"("selection": [{"id": 0, "globalIds": ["1"]}])", E_PARAMETER_VALUE, "selection"},
      {rules + R"("selection": [{"id": 77, "objectIds": [1]}])", E_NO_SUCH_LAYER},
      {rules + Format(R"("selection": [{"id": 0, "objectIds": [1]}, {"id": 0, "globalIds": ["%s"]}])", guid),
       ResultOf(0x80043729)},
      {rules + R"("changesInVersion": true, "async": true)", ResultOf(0x80043727)},
      {rules + R"("changesInVersion": "perhaps")", E_PARAMETER_VALUE, "changesInVersion"},
      {rules + R"("gdbVersion": "nobodys")", E_NO_SUCH_VERSION},
      {R"("evaluationType": [], "returnEdits": true)", S_OK},
  };
  // The last case is no error: an empty list of types is accepted and evaluates nothing. The
  // others must blame the request, with a status below 500, and name the parameter where one is at
  // fault.
  for (const auto& [members, result, detail] : cases) {
    const Answer answer = Ask("evaluate", members);
    EXPECT_EQ(answer.result, result) << members << answer.body;
    EXPECT_EQ(answer.At("error/details/0"), detail) << members;
    EXPECT_LT(answer.status, 500) << members;
  }
  EXPECT_THAT(Rows(data.Open(kPointErrors), "object_id"), IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
