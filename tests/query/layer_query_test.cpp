#include "../geodatabase/version_helpers.h"
#include "geometry/encoding.h"
#include "geometry/geometry.h"
#include "query/wells.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using LayerQueryTest = WellsTest;

constexpr char kNamesFound[] = "features/*/attributes/name";

TEST_F(LayerQueryTest, PagesTellWhetherMoreIsLeft) {
  TestService service = Start();
  const Answer first = service.Ask("layers/0", "query", AllRows(R"("resultRecordCount": 2)"));
  EXPECT_EQ(KeysOf(first.json),
            "objectIdFieldName,globalIdFieldName,geometryType,spatialReference,fields,features,exceededTransferLimit");
  EXPECT_EQ(first.At(kNamesFound), "Old,New");
  EXPECT_EQ(first.meter.objects, 2);

  const Answer exact = service.Ask("layers/0", "query", AllRows(R"("resultRecordCount": 3)"));
  EXPECT_EQ(exact.At(kNamesFound), "Old,New,Dry");
  EXPECT_EQ(exact.At("exceededTransferLimit"), "absent");
  const Answer last = service.Ask("layers/0", "query", AllRows(R"("resultOffset": 2, "orderByFields": "name")"));
  EXPECT_EQ(last.At(kNamesFound), "Old");
}

TEST_F(LayerQueryTest, TheLimitFollowsTheResultType) {
  for (int i = 0; i < 17; ++i) Insert(wells, {{"name", Format("w%02d", i)}, {"shape", Point(i, i)}});
  TestService service = Start();
  const std::pair<const char*, size_t> cases[] = {{"", 4},
                                                  {R"("resultRecordCount": 50)", 4},
                                                  {R"("orderByFields": "name DESC")", 4},
                                                  {R"("returnExceededLimitFeatures": false)", 4},
                                                  {R"("maxRecordCountFactor": 2)", 8},
                                                  {R"("maxRecordCountFactor": 2, "resultRecordCount": 7)", 7},
                                                  {R"("maxRecordCountFactor": 50, "resultRecordCount": 50)", 12},
                                                  {R"("resultType": "standard")", 8},
                                                  {R"("resultType": "tile")", 16}};
  for (const auto& [members, count] : cases) {
    const String groups = R"(, "groupByFieldsForStatistics": "name", "outStatistics": [{"statisticType": "count"}])";
    for (const String& more : {String(), groups}) {
      const Answer answer =
          service.Ask("layers/0", "query", R"({"where": "1=1")" + more + (*members ? ", " : "") + members + "}");
      EXPECT_EQ(Split(answer.At(kNamesFound), ",").size(), count) << members << more;
      EXPECT_EQ(answer.At("exceededTransferLimit"), "true") << members << more;
    }
  }
  const Answer tile =
      service.Ask("layers/0", "query", AllRows(R"("resultType": "tile", "returnExceededLimitFeatures": false)"));
  EXPECT_THAT(tile.body, Not(HasSubstr("attributes")));
  EXPECT_EQ(tile.At("exceededTransferLimit"), "true");
}

TEST_F(LayerQueryTest, TheFlagsChooseTheAnswer) {
  TestService service = Start();
  const String extent = R"("extent":{"bbox":[0,0,100,80],"spatialReference":{"code":3857}})";
  const String ids = R"("objectIdFieldName":"object_id","objectIds":[1,2,3])";
  const struct {
    const char *members, *format;
    String body;
  } cases[] = {
      {R"("returnCountOnly": true, "returnIdsOnly": true)", "json", R"({"count":3})"},
      {R"("returnCountOnly": true, "returnExtentOnly": true)", "json", R"({"count":3,)" + extent + "}"},
      {R"("returnCountOnly": true, "returnExtentOnly": true, "returnIdsOnly": true)", "json",
       R"({"count":3,)" + extent + "}"},
      {R"("returnExtentOnly": true)", "pbf", "{" + extent + "}"},
      {R"("returnIdsOnly": true, "returnExtentOnly": true)", "json", "{" + ids + "}"},
      {R"("returnIdsOnly": true, "resultRecordCount": 1)", "json",
       R"({"objectIdFieldName":"object_id","objectIds":[1],"exceededTransferLimit":true})"},
      {R"("returnIdsOnly": true)", "GeoJSON",
       R"({"type":"FeatureCollection","properties":{)" + ids + R"(},"features":[]})"},
      {R"("returnCountOnly": true)", "geojson",
       R"({"type":"FeatureCollection","properties":{"count":3},"features":[]})"},
      {R"("returnCountOnly": true, "returnDistinctValues": true, "outFields": "depth")", "json", R"({"count":2})"},
  };
  for (const auto& [members, format, body] : cases) {
    const Answer answer = service.Ask("layers/0", "query", AllRows(members), format);
    EXPECT_EQ(answer.body, body) << members;
    EXPECT_EQ(JsonAt(answer.properties, "Content-Type"), "text/plain") << members;
  }
  EXPECT_EQ(KeysOf(service.Ask("layers/0", "query", AllRows(R"("returnExtentOnly": true)"), "geojson").json),
            "type,bbox,features");
  const Answer projected =
      service.Ask("layers/0", "query", AllRows(R"("returnExtentOnly": true, "outSR": 3857)"), "geojson");
  EXPECT_EQ(projected.At("bbox"), "[0,0,100,80]");
  EXPECT_EQ(projected.At("crs/properties/name"), "EPSG:3857");
  EXPECT_THAT(service.Ask("layers/0", "getEstimates", "{}", "geojson").At("bbox"), testing::StartsWith("[0,0,0.0008"));
}

TEST_F(LayerQueryTest, RefusalsSayWhy) {
  TestService service = Start();
  const struct {
    String input;
    const char *format, *words;
  } cases[] = {
      {AllRows(), "AMF", "AMF is deprecated"},
      {"{where", "json", "Parser error: Some parameters could not be recognized."},
      {"{}", "json", "Operation without query criteria is not allowed."},
      {AllRows(R"("sqlFormat": "native")"), "json", "Invalid value for parameter: sqlFormat."},
      {R"({"where": "1=1; DROP TABLE wells", "sqlFormat": "standard"})", "json", R"("message":"Invalid query")"},
      {R"({"where": "1=1; DROP TABLE wells"})", "json", ""},
      {R"({"where": "secret = 1"})", "json", "secret"},
      {AllRows(R"("orderByFields": "secret")"), "json", "orderByFields"},
      {AllRows(R"("outFields": "secret")"), "json", "secret"},
      {AllRows(R"("returnCountOnly": true, "returnDistinctValues": true, "outFields": "name,depth")"), "json",
       "Invalid Query."},
      {AllRows(R"("returnCountOnly": true, "returnDistinctValues": true, "outFields": "*")"), "json", "Invalid Query."},
      {AllRows(R"("returnTrueCurves": true, "quantizationParameters": {"mode": "EDIT"})"), "json",
       "returnTrueCurves, quantization{ mode: edit }"},
      {AllRows(R"("quantizationParameters": {"tolerance": 0})"), "json", "tolerance above 0"},
      {AllRows(R"("quantizationParameters": {"extent": "wide"})"), "json", "is invalid."},
      {AllRows(R"("returnEnvelope": true)"), "json", "'returnEnvelope' parameter is invalid."},
      {AllRows(R"("returnCentroid": true)"), "pbf", "does not support return centroid."},
      {AllRows(R"("datumTransformation": 1672)"), "json", "Invalid DatumTransformation."},
      {AllRows(R"("outSR": {})"), "geojson", "not supported with geoJSON format."},
      {AllRows(), "csv", "json, geojson, pbf"},
      {AllRows(R"("outStatistics": [{"statisticType": "count"}])"), "csv", "json, geojson, pbf"},
  };
  for (const auto& [input, format, words] : cases) {
    const Answer answer = service.Ask("layers/0", "query", input, format);
    EXPECT_EQ(answer.status, 400) << input << answer.body;
    EXPECT_THAT(answer.body, HasSubstr(words)) << input;
  }
  EXPECT_EQ(Rows(wells, "name").size(), 3u);
  EXPECT_THAT(service.Ask("layers/0", "query", AllRows(R"("outFields": "*")")).body, Not(HasSubstr("secret")));
}

TEST_F(LayerQueryTest, NothingIsReadWithoutTheCapability) {
  TestService service = Start({.capabilities = "Create"});
  const std::pair<const char*, const char*> operations[] = {
      {"layers/0", "query"},     {"layers/0", "query3D"}, {"layers/0", "getEstimates"}, {"layers/0", "validateSQL"},
      {"layers/0", "calculate"}, {"", "query"},           {"", "getEstimates"},         {"", "queryDataElements"}};
  for (const auto& [resource, operation] : operations) {
    EXPECT_EQ(service.Ask(resource, operation, AllRows()).result, ResultOf(0x80040070)) << resource << operation;
  }
}

TEST_F(LayerQueryTest, QuantizesInTheOutputReference) {
  TestService service = Start();
  const auto quantized = [&](std::string_view members) { return service.Ask("layers/0", "query", AllRows(members)); };

  const Answer overLayer = quantized(R"("quantizationParameters": {"tolerance": 10})");
  EXPECT_EQ(overLayer.At("transform"), R"({"scale":[10,-10],"translate":[0,80]})");
  EXPECT_EQ(overLayer.At("features/*/geometry/coordinates"), "[0,8],[10,3],[4,0]");

  const Answer fromBelow = quantized(
      R"("quantizationParameters": {"tolerance": 10, "originPosition": "lowerLeft", "extent": {"bbox": [-20, -20, 200, 200]}})");
  EXPECT_EQ(fromBelow.At("features/*/geometry/coordinates"), "[2,2],[12,7],[6,10]");

  // The extent is in the layer's metres, the grid in degrees.
  const Answer projected = quantized(
      R"("outSR": 4326, "quantizationParameters": {"tolerance": 0.0001, "extent": {"bbox": [0, 0, 100, 80]}})");
  EXPECT_EQ(projected.At("features/*/geometry/coordinates"), "[0,7],[9,3],[4,0]");
}

TEST(LayerQuery, ReadsVersionsAndNamesAMissingOne) {
  TestGeodatabase town;
  const auto roads = town.Create(Class("roads").Points().Text("name").Tracked().History(Registration::BranchVersioned));
  Insert(roads, {{"name", "High Street"}});
  TestService service(town);
  for (const char* kind : {"returnGeometry", "returnIdsOnly", "returnCountOnly", "returnExtentOnly"}) {
    const Answer answer =
        service.Ask("layers/0", "query", AllRows(Format(R"("gdbVersion": "nope", "%s": true)", kind)));
    EXPECT_EQ(answer.status, 400);
    EXPECT_EQ(answer.Error(), "Failed to find Version 'nope'.") << kind;
  }
  EXPECT_EQ(service.Ask("", "query", R"({"layerDefs": "0:1=1", "gdbVersion": "nope"})").Error(),
            "Failed to find Version 'nope'.");

  const Moment before = town->GetMoment();
  Update(roads, 1, {{"name", "Low Street"}});
  const auto nameWith = [&](const String& members) {
    return service.Ask("layers/0", "query", AllRows(R"("outFields": "name", )" + members)).At(kNamesFound);
  };
  EXPECT_EQ(nameWith(R"("gdbVersion": "DVN.DEFAULT")"), "Low Street");
  EXPECT_EQ(nameWith(Format(R"("historicMoment": %d)", before)), "High Street");

  const As ann("ann");
  Insert(Branch::Create(town.Get(), "plan").Open("roads"), {{"name", "Bypass"}});
  EXPECT_EQ(nameWith(R"("gdbVersion": "ann.plan")"), "Low Street,Bypass");
  const String statistic = R"({"gdbVersion": "ann.plan", "outStatistics": [{"statisticType": "count", "name": "n"}]})";
  EXPECT_EQ(service.Ask("layers/0", "query", statistic).At("features/0/attributes/n"), "2");
}

TEST(LayerQuery, GivesMultipatchesCentroidsAndEnvelopesAsAsked) {
  TestGeodatabase town;
  const auto geometry = MakeGeometry(
      ParseShape(R"({"type": "MultiPatch", "coordinates": [[[[0,0,0],[4,0,0],[4,2,5],[0,0,0]]]]})", GeometryType::Any));
  Insert(town.Create(Class("roofs").Shapes(GeometryType::MultiPatch, kTestReference, true)), {{"shape", geometry}});
  Insert(town.Create(Class("plots").Polygons()), {{"shape", Box(0, 0, 4, 2)}});
  TestService service(town);
  const struct {
    const char *layer, *members, *format, *path, *value;
  } cases[] = {
      {"layers/0", "", "json", "features/0/geometry/type", "Polygon"},
      {"layers/0", R"("multipatchOption": "stripMaterials")", "json", "features/0/geometry/type", "MultiPatch"},
      {"layers/0", "", "geojson", "features/0/geometry/type", "Polygon"},
      {"layers/0", "", "pbf", "error/message",
       "'featureEncoding = kelvoDefault' is not supported for layer with geometry type kelvoGeometryMultiPatch."},
      {"layers/0", R"("returnGeometry": false)", "pbf", "error", "absent"},
      {"layers/0", R"("featureEncoding": "kelvoCompressedShapeBuffer")", "pbf", "error", "absent"},
      {"layers/1", R"("returnCentroid": true, "returnGeometry": false)", "json", "features/0/centroid/coordinates",
       "[2,1]"},
      {"layers/1", R"("returnEnvelope": true)", "json", "features/0/envelope/bbox", "[0,0,4,2]"},
      {"layers/1", R"("returnExtentOnly": true, "objectIds": "9")", "geojson", "bbox", "absent"},
  };
  for (const auto& [layer, members, format, path, value] : cases) {
    const Answer answer = service.Ask(layer, "query", AllRows(members), format);
    EXPECT_EQ(answer.At(path), value) << members << answer.body;
  }
}

TEST(LayerQuery, SearchesTheFullTextIndex) {
  TestGeodatabase town;
  const auto notes = town.Create(Class("notes").Text("text").FullText());
  for (const char* text : {"old well", "new pump", "dry well"}) Insert(notes, {{"text", text}});
  TestService service(town);
  const String search = R"({"fullText": [{"searchTerms": "well"}], )";
  EXPECT_EQ(service.Ask("layers/0", "query", search + R"("returnIdsOnly": true})").At("objectIds"), "[1,3]");
  EXPECT_EQ(service.Ask("layers/0", "query", search + R"("outStatistics": [{"statisticType": "count", "name": "n"}]})")
                .At("features/0/attributes/n"),
            "2");
}

TEST(LayerQuery, DatesInAnUnknownZoneNeedAClientThatKnows) {
  TestGeodatabase town;
  Insert(town.Create(Class("notes").Date("seen")), {{"seen", Variant::FromDate(43831.5)}});
  TestService service(town, {.map = R"({"timeZone": "unknown", "tables": [{"id": 0, "source": "notes"}]})"});
  const String members = R"("outFields": "seen")";
  for (const auto& [resource, operation, more] : {std::tuple{"layers/0", "query", ""},
                                                  {"", "query", R"(, "layerDefs": {"0": "1=1"})"},
                                                  {"layers/0", "calculate", R"(, "calcExpression": [])"}}) {
    EXPECT_THAT(service.Ask(resource, operation, AllRows(members + more)).Error(), HasSubstr("in database time"))
        << operation;
  }
  EXPECT_EQ(service.Ask("layers/0", "query", AllRows(members + R"(, "timeReferenceUnknownClient": true)"))
                .At("features/0/attributes/seen"),
            "1577880000000");
}

}  // namespace
}  // namespace kelvo::test
