// updateErrors and writeErrors, and what the feature service makes of the error tables.

#include "validation_service.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::IsEmpty;

// Exercises updateErrors and writeErrors against a prepared geodatabase. The fixture adds helpers
// to ValidationService: one makes an error by evaluating a broken well, one sends a reviewer's
// entries, one reads back the marks. The tests compare the answer with the rows of the error
// tables, since a refusal must show in the first and leave the second as it was. The last two
// tests turn to maps without error layers and to the feature service, which shows the error tables
// but must refuse edits to them.
class Errors : public ValidationService {
 protected:
  // A depth of 0 breaks one rule, so the evaluation leaves a single point error. Column joins the
  // values of several rows with commas; the result is a usable id only while the table holds one
  // row, so call this on a fresh fixture.
  String FoundError() {
    AddWell(1, 0);
    Evaluate();
    return Column(kPointErrors, "GlobalID");
  }
  // One "status|exception|severity" group for each row. An error just found reads "1|0|2", and a
  // second row would add a comma, so a comparison also notices rows that were added or lost.
  String Marks() { return Join(Rows(data.Open(kPointErrors), "ErrorStatus, IsException, Severity"), ","); }
  // The entries are spliced in as raw JSON, so a caller may pass several, separated by commas, or
  // broken ones. They form a single element of "errors", under the id of one layer.
  Answer Write(std::string_view category, std::string_view entries, int layer = 0) {
    return Ask("writeErrors",
               Format(R"("category": "%s", "errors": [{"id": %d, "errorFeatures": [%s]}])", category, layer, entries));
  }
};

// The steps work on one error in turn, and each expects the state the earlier ones left. Status 2
// goes with an exception and cannot become resolved: the second step is refused, the third takes
// the exception away and returns to 1, and only then does isResolved give 6.
TEST_F(Errors, MarksMoveTheStatusAsFarAsItAllows) {
  // In lower case the id differs from the stored text, so each step also shows that letter case
  // does not matter in finding the error.
  const String id = ToLower(FoundError());
  const struct {
    const char *attributes, *marks;
    HRESULT result = S_OK;
  } steps[] = {
      {R"({"isexception": true, "Severity": 5})", "2|1|5"},
      {R"({"isResolved": 1})", "2|1|5", E_ERROR_STATUS},
      {R"({"IsException": "0"})", "1|0|5"},
      {R"({"isResolved": true})", "6|0|5"},
      {R"({"IsException": 0})", "6|0|5"},
      {R"({"isResolved": "soon"})", "6|0|5", E_FIELD_VALUE},
      {R"({"Severity": 1, "IsException": null})", "6|0|5", E_FIELD_VALUE},
      {R"({"Severity": 1, "colour": 1})", "6|0|5", E_NO_SUCH_FIELD},
      {R"({"Severity": "high"})", "6|0|5", E_FIELD_VALUE},
      {R"({"object_id": 1, "ErrorStatus": 4})", "4|0|5"},
      {R"({"IsException": 0})", "4|0|5", E_ERROR_STATUS},
      {R"({"isResolved": false})", "1|0|5"},
  };
  for (const auto& [attributes, marks, result] : steps) {
    EXPECT_EQ(Mark(id, attributes).result, result) << attributes;
    // Checked after refusals too. Severity 1 sent beside an unknown "colour" leaves the 5, so a
    // valid member is not applied when its neighbour is refused.
    EXPECT_EQ(Marks(), marks) << attributes;
  }
  // A well-formed id that no error has is passed over: the body holds the moment and nothing else,
  // neither an error nor a hint that the id is unknown.
  const Answer unknown = Mark(GuidText(NewGuid()), R"({"IsException": 1})");
  EXPECT_EQ(unknown.body, Format(R"({"moment":%s})", unknown.At("moment")));
}

TEST_F(Errors, TwoSpellingsOfAGlobalIdAreOneErrorAndALaterFailureUndoesAll) {
  const String id = FoundError();
  const auto element = [](const String& globalId, int severity) {
    return Format(R"({"errorType": "point", "features": [{"globalId": "%s", "attributes": {"Severity": %d}}]})",
                  globalId, severity);
  };
  // The first spelling wins. Its severity 4 is stored, the 5 of the second is dropped, and the
  // edits tell of one update, whose second member is the row after the change.
  const Answer answer = Succeeding(Ask("updateErrors", Format(R"("returnEdits": true, "errorFeatures": [%s, %s])",
                                                              element(ToLower(id), 4), element(id, 5))));
  EXPECT_EQ(Marks(), "1|0|4");
  EXPECT_EQ(answer.At("serviceEdits/0/editedFeatures/updates/0/1/attributes/Severity"), "4") << answer.body;

  // The two boxes overlap between 1 and 2 on both axes, which gives the topology one polygon error
  // to mark.
  Insert(lots, {{"shape", Box(0, 0, 2, 2)}});
  Insert(lots, {{"shape", Box(1, 1, 3, 3)}});
  Evaluate("", "topology");
  const String ofTopology = Format(R"({"ruleType": "topologyRules", "errorType": "polygon",
    "features": [{"globalId": "%s", "attributes": {"isResolved": 1}}]})",
                                   Column("land_polygon_errors", "GLOBALID"));
  // Topology errors know no isResolved. The refused element stands second, after one that is valid
  // by itself, so severity 1 must be undone and the 4 from before must still be there.
  EXPECT_EQ(Ask("updateErrors", Format(R"("errorFeatures": [%s, %s])", element(id, 1), ofTopology)).result,
            E_NO_SUCH_FIELD);
  EXPECT_EQ(Marks(), "1|0|4");
  EXPECT_EQ(Mark("7", "{}").result, E_PARAMETER_VALUE);
  // The id is a real one here; what is refused is the pairing, as "object" is no error type of a
  // topology.
  EXPECT_EQ(Mark(id, "{}", R"("ruleType": "topologyRules", "errorType": "object")").result, E_PARAMETER_VALUE);
}

// Wells of depth 5 break no rule, so the table holds just the reviewer's rows. Object 9 does not
// exist: its place in the answer carries an error while 1 and 2 are written. The severity asked
// for is 9, the one stored is 3.
TEST_F(Errors, AReviewerObjectsToRowsAndEachFailsAlone) {
  AddWell(1, 5);
  AddWell(2, 5);
  const Answer answer = Succeeding(Write("features", R"({"errorType": "deleteFeature", "objectIds": [1, 9, 2],
    "errorMessage": "dry", "severity": 9})"));
  const String layer = std::to_string(IdOf(kPointErrors));
  EXPECT_EQ(answer.At("writeErrorResults/*/id"), "0");
  // Results keep the order of the request. Object 2 is third in the answer, yet its error is row 2
  // of the table, because the failed 9 took no row.
  EXPECT_EQ(answer.At("writeErrorResults/0/errors/2"),
            Format(R"({"objectId":2,"globalId":"%s","errorType":"deleteFeature","errorLayerId":%s,"success":true})",
                   ValueOf(data.Open(kPointErrors), 2, "GlobalID").Text(), layer));
  const String failed = answer.At("writeErrorResults/0/errors/1");
  EXPECT_THAT(failed, ::testing::StartsWith(Format(R"({"error":[{"errorLayerId":%s,"success":false,"extendedCode":%d,)",
                                                   layer, E_NO_SUCH_ROW)));
  EXPECT_THAT(failed, EndsWith(R"( [9]"}]})"));
  EXPECT_THAT(Rows(data.Open(kPointErrors), "FeatureObjectID, Severity, ErrorMessage"),
              ElementsAre("1|3|Delete Feature : dry", "2|3|Delete Feature : dry"));

  // With no row written the request as a whole fails, and the error names the last object tried.
  const Answer none = Write("features", R"({"errorType": "deleteFeature", "objectIds": [7, 8, 9]})");
  EXPECT_EQ(none.result, E_NO_SUCH_ROW);
  EXPECT_THAT(none.Error(), EndsWith(" [9]"));
}

TEST_F(Errors, SketchesAndPlacesGoToTheTableOfTheirShape) {
  AddWell(1, 5);
  // The sketch decides the table: the well is a point, but the box drawn for it puts the error
  // among the polygons, still tied to object 1.
  const Answer sketched = Succeeding(Write("features", R"({"errorType": "other", "errorMessage": "a pond",
    "objectIdSketchGeometryPairs": [{"objectId": 1, "geometry": {"bbox": [0, 0, 2, 2]}}]})"));
  EXPECT_EQ(sketched.At("writeErrorResults/0/errors/0/errorLayerId"), std::to_string(IdOf(kPolygonErrors)));
  EXPECT_THAT(Rows(data.Open(kPolygonErrors), "FeatureObjectID, RuleType, ErrorMessage"), ElementsAre("1|11|a pond"));

  // The null geometry is passed over without an error. A message that merely repeats the name of
  // the type, in whatever case, is not appended to it, unlike "Delete Feature : dry".
  Succeeding(Write("geometries", R"({"errorType": "missingFeature", "errorMessage": "missing feature",
    "geometries": [null, {"type": "Point", "coordinates": [1, 0], "spatialReference": 4326}]})"));
  EXPECT_THAT(Rows(data.Open(kPointErrors), "FeatureObjectID, RuleType, ErrorMessage"),
              ElementsAre("null|12|Missing Feature"));
  // One degree of longitude in 4326 becomes about 111,319.49, so the place was projected into the
  // reference of the error table.
  EXPECT_NEAR(ShapeOf(ValueOf(data.Open(kPointErrors), 1, "shape")).VertexAt(0).x, 111'319.49, 0.01);
}

TEST_F(Errors, AReviewThatCannotBeReadWritesNothing) {
  AddWell(1, 5);
  // Goes before each bad entry, hence the comma at its end. It has both objectIds and geometries
  // to suit either category, and it would be written if a failure further on did not stop the
  // whole request.
  const String good =
      R"({"errorType": "moveFeature", "objectIds": [1], "geometries": [{"type": "Point", "coordinates": [1, 1]}]}, )";
  const struct {
    const char *category, *entry;
    HRESULT result;
    const char* detail;
    int layer = 0;
  } cases[] = {
      {"gossip", "{}", ResultOf(0x80040203), "category"},
      {"features", R"({"errorType": "ugly"})", ResultOf(0x80043730), "errorType"},
      {"features", R"({"errorType": "other"})", E_PARAMETER_MISSING, "objectIds|objectIdSketchGeometryPairs"},
      {"features", R"({"errorType": "other", "objectIds": [], "objectIdSketchGeometryPairs": []})",
       ResultOf(0x80043730), "objectIds|objectIdSketchGeometryPairs"},
      {"features", R"({"errorType": "other", "objectIds": ["one"]})", E_PARAMETER_VALUE, "objectIds"},
      {"features", R"({"errorType": "changeSubtype", "objectIds": [1]})", E_PARAMETER_MISSING, "errorMessage"},
      {"features", R"({"errorType": "addFeature", "objectIds": [1], "severity": "3"})", E_PARAMETER_VALUE, "severity"},
      {"geometries", R"({"errorType": "addFeature", "geometries": [7]})", ResultOf(0x80043730), "geometries"},
      {"geometries",
       R"({"errorType": "addFeature", "geometries": [{"bbox":[0,0,0,1]}, {"type": "Point", "coordinates": [1, 1]}, {"bbox":[1,1,1,1]}]})",
       E_INVALID_GEOMETRY, R"(geometries: [({"bbox":[0,0,0,1]}), ({"bbox":[1,1,1,1]})])"},
      {"features", R"({"errorType": "addFeature", "objectIds": [1]})", E_NO_SUCH_LAYER, "id", 77},
      {"features", R"({"errorType": "addFeature", "objectIds": [1]})", E_NO_SUCH_RULE, "absent", IdOf(kPointErrors)},
  };
  for (const auto& [category, entry, result, detail, layer] : cases) {
    const Answer answer = Write(category, good + entry, layer);
    EXPECT_EQ(answer.result, result) << entry << answer.body;
    EXPECT_EQ(answer.At("error/details/0"), detail) << entry;
  }
  // One look after the loop is enough, as a row written by an earlier case would still be there.
  EXPECT_THAT(Rows(data.Open(kPointErrors), "object_id"), IsEmpty());
}

TEST_F(Errors, AMapWithoutErrorLayersOrTopologySaysSo) {
  AddWell(1, 5);
  options.map = R"({"layers": [{"id": 0, "source": "wells"}]})";
  EXPECT_EQ(Write("features", R"({"errorType": "moveFeature", "objectIds": [1]})").result, E_NO_SUCH_LAYER);
  EXPECT_EQ(Ask("evaluate", R"("evaluationType": ["topology"])").result, ResultOf(0x8007139F));
  EXPECT_EQ(Mark(kSession, "{}", R"("ruleType": "topologyRules", "errorType": "line")").result, E_FAIL);
  EXPECT_THAT(Service().log.Texts(1), ::testing::Contains("No topologies in this service"));
}

TEST_F(Errors, TheFeatureServiceNamesTheErrorTablesAndLetsNobodyEditThem) {
  // The id is not needed, but the row is: the edits below need something to change or delete.
  FoundError();
  EXPECT_EQ(Service().Ask("").At("validationSystemLayers/validationPointErrorTableId"),
            std::to_string(IdOf(kPointErrors)));
  EXPECT_EQ(Service().Ask(LayerOf(kPointErrors)).At("capabilities"), "Query");
  const std::pair<const char*, const char*> edits[] = {
      {"addFeatures", R"({"features": [{"attributes": {"Severity": 1}}]})"},
      {"updateFeatures", R"({"features": [{"attributes": {"object_id": 1, "Severity": 1}}]})"},
      {"deleteFeatures", R"({"where": "1=1"})"},
      {"applyEdits", R"({"deletes": [1]})"},
      {"calculate", R"({"where": "1=1", "calcExpression": [{"field": "Severity", "value": 1}]})"}};
  for (const auto& [operation, input] : edits)
    EXPECT_NE(Service().Ask(LayerOf(kPointErrors), operation, input).status, 200) << operation;
  // Covers the five edits at once: an update or calculation would show severity 1, a delete
  // nothing, and an added row a second group.
  EXPECT_EQ(Marks(), "1|0|2");
}

}  // namespace
}  // namespace kelvo::test
