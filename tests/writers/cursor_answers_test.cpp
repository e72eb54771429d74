/*
 * Checks how the rows of a cursor become an answer, as JSON, GeoJSON or protocol buffers. The
 * fixture publishes two layers and a table; a test adjusts `filter` and `options`, and Text(),
 * Json() or Pbf() then search the layer and run the serializer over the cursor. The same
 * expectations are often held against both formats, since they must agree on hidden columns,
 * limits and output rules. JSON members are compared in order, because a reader may take in the
 * answer as a stream.
 */
#include "writers/cursor_answers.h"

#include "geodatabase/features.pb.h"
#include "writers/json_serializer.h"
#include "writers/published_layers.h"

namespace orvane::test {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// Fails where the rows of the cursor that it wraps end.
class BrokenCursor : public Object<ICursor> {
 public:
  explicit BrokenCursor(ICursor* rows) : m_rows(rows) {}

  const Fields& GetFields() noexcept override { return m_rows->GetFields(); }
  const Cell* Next(int64_t* id) override {
    // Where a healthy cursor returns null, this one fails, so code that reads one row too many
    // meets the error.
    const Cell* row = m_rows->Next(id);
    if (!row) Fail(E_DATABASE);
    return row;
  }
  const std::shared_ptr<const Projector>& GetProjector() noexcept override { return m_rows->GetProjector(); }
  ComPtr<IRow> NextRow() override { Fail(E_NOTIMPL); }
  void Update(IRow*) override { Fail(E_NOTIMPL); }
  void Delete() override { Fail(E_NOTIMPL); }

 private:
  ComPtr<ICursor> m_rows;
};

// Three wells with a column that the map hides, a note with markup and a date, and a summit with
// height and measure give each output rule a row to work on.
class CursorAnswers : public PublishedLayers {
 protected:
  CursorAnswers() {
    const auto wells = db.Create(Class("wells").Points().Text("name", 20).Text("secret").Integer("depth"));
    for (const int i : {1, 2, 3}) {
      Insert(wells,
             {{"name", Format("Well %d", i)}, {"secret", "classified"}, {"depth", i}, {"shape", Point(i, 0.125)}});
    }
    Insert(db.Create(Class("notes").Text("text").Date("seen")),
           {{"text", "<script>x</script>"}, {"seen", Variant::FromDate(25570.0)}});
    // The height is 3 and the measure 4, so a wrongly written ordinate can be recognized.
    Shape summit = PointShape({1, 2, 3, 4});
    const ComPtr<IGeometry> geometry = MakeGeometry(summit);
    Insert(db.Create(Class("summits").Shapes(GeometryType::Point, kTestReference, true, true)), {{"shape", geometry}});
    Publish({.map = R"({"layers": [
               {"id": 0, "name": "Wells", "source": "wells", "fields": [
                 {"name": "name", "alias": "Called"}, {"name": "secret", "visible": false}]},
               {"id": 2, "name": "Summits", "source": "summits"}],
               "tables": [{"id": 1, "name": "Notes", "source": "notes"}]})",
             .properties = {{"xssPreventionRule", "inputOutput"}}});
  }

  ComPtr<ICursor> Search(int32_t id = 0) { return Layer(id).source.table->Search(filter); }

  String Text(int32_t id = 0) {
    JSONWriter writer;
    JSONSerializerZRN serializer(writer, Layer(id), options);
    writer.StartObject();
    // Writes only the members, so the caller has to open and close the object around it.
    serializer.WriteInnerJSONFromCursor(Search(id), filter);
    writer.EndObject();
    written = serializer.WrittenCount();
    return Finished(writer);
  }
  ComPtr<IJSONObject> Json(int32_t id = 0) { return ParseJSON(Text(id)); }

  kelvoPBuffer::Features Pbf(int32_t id = 0) {
    kelvoPBuffer::Answer answer;
    EXPECT_TRUE(answer.ParseFromString(PBFSerializerZRN().Encode(Layer(id), Search(id), filter, options)));
    return answer.features();
  }

  QueryFilter filter;
  FeatureOptions options = {.resultLimit = 10};
  // Starts at -1 so that a count of 0 can be told from one that was never taken.
  int64_t written = -1;
};

TEST_F(CursorAnswers, AFeatureSetHasTheFieldsAskedForInTheirOrder) {
  // The attributes follow subFields, depth before name. The shape among them yields the geometry
  // and not a field. One decimal turns 0.125 into 0.1, and a field without an alias repeats its
  // name.
  filter = {.where = "depth = 2", .subFields = "depth,shape,name"};
  options.shapes.geometryPrecision = 1;
  const ComPtr<IJSONObject> json = Json();
  EXPECT_EQ(KeysOf(json), "objectIdFieldName globalIdFieldName geometryType spatialReference fields features");
  EXPECT_EQ(JsonAt(json, "geometryType"), "kelvoGeometryPoint");
  EXPECT_EQ(JsonAt(json, "fields"), R"([{"name":"depth","alias":"depth","type":"kelvoFieldTypeInteger"},)"
                                    R"({"name":"name","alias":"Called","type":"kelvoFieldTypeString","length":20}])");
  EXPECT_EQ(JsonAt(json, "features"), R"([{"attributes":{"depth":2,"name":"Well 2"},)"
                                      R"("geometry":{"type":"Point","coordinates":[2,0.1]}}])");
}

TEST_F(CursorAnswers, NoFormatShowsAHiddenColumn) {
  // The hidden column must stay out both when all fields are asked for and when it is named
  // itself.
  for (const char* subFields : {"*", "secret,name"}) {
    filter.subFields = subFields;
    for (const bool geoJson : {false, true}) {
      options.geoJson = geoJson;
      EXPECT_THAT(Text(), AllOf(HasSubstr("Well 1"), Not(HasSubstr("secret")), Not(HasSubstr("classified"))));
    }
    EXPECT_THAT(Pbf().SerializeAsString(), AllOf(HasSubstr("Well 1"), Not(HasSubstr("classified"))));
  }
  // With nothing visible left to return, the request is refused instead of answered with empty
  // rows.
  filter.subFields = "secret";
  EXPECT_EQ(Guarded([&] { PBFSerializerZRN().Encode(Layer(), Search(), filter, options); }), E_INVALIDARG);
}

TEST_F(CursorAnswers, TheRowBehindTheLimitMarksTheAnswer) {
  constexpr struct {
    int64_t limit, page;
    bool keep;
    const char* lastKeys;
    // There are three wells. A limit of 3 takes them all and sets no flag; a limit of 2 leaves one
    // over and does. Without `keep` the features are then dropped, though the count still says 2.
    // With limit 0 no row is written, so the fields are missing as well.
    int64_t written;
  } kCases[] = {
      {3, -1, true, "spatialReference fields features", 3},
      {3, -1, false, "spatialReference fields features", 3},
      {2, -1, true, "fields features exceededTransferLimit", 2},
      {2, -1, false, "spatialReference fields exceededTransferLimit", 2},
      {0, -1, true, "spatialReference features exceededTransferLimit", 0},
      {10, 1, true, "fields features exceededTransferLimit", 1},
      {10, 3, true, "spatialReference fields features", 3},
  };
  for (const auto& wanted : kCases) {
    SCOPED_TRACE(Format("limit %d, page %d", wanted.limit, wanted.page));
    // A page of -1 stands for no paging. Otherwise oneMore asks for a row behind the page: page 1
    // finds one and sets the flag, page 3 does not.
    filter = {.count = wanted.page, .oneMore = wanted.page >= 0};
    options = {.resultLimit = wanted.limit, .returnFeaturesIfExceededFlagSet = wanted.keep};
    EXPECT_THAT(KeysOf(Json()), testing::EndsWith(wanted.lastKeys));
    EXPECT_EQ(written, wanted.written);
    const kelvoPBuffer::Features set = Pbf();
    EXPECT_EQ(set.exceeded_transfer_limit(), wanted.written < 3);
    // The condition groups as (keep or written == 3) ? written : 0, so the case with limit 2 and
    // no `keep` expects an empty set.
    EXPECT_EQ(set.features_size(), wanted.keep || wanted.written == 3 ? wanted.written : 0);
  }
  EXPECT_THAT(
      service->log.Texts(),
      Contains("Result limit: 2 reached; ignoring any remaining objects in the query result for Layer: Wells."));
}

TEST_F(CursorAnswers, ARowThatCannotBeReadFailsTheAnswer) {
  // Also where it would only have told that more is left.
  for (const int64_t limit : {10, 3}) {
    // With limit 10 the failure comes while rows are still wanted. With limit 3 all wells are
    // already written, and it is the fourth read, which only looks for more, that fails.
    options.resultLimit = limit;
    JSONWriter writer;
    writer.StartObject();
    JSONSerializerZRN serializer(writer, Layer(), options);
    const auto broken = Make<BrokenCursor>(Search());
    EXPECT_EQ(Guarded([&] { serializer.WriteInnerJSONFromCursor(broken, filter); }), E_DATABASE);
  }
}

TEST_F(CursorAnswers, TablesAndEmptyAnswersLeaveOutWhatTheyLack) {
  EXPECT_EQ(KeysOf(Json(1)), "objectIdFieldName globalIdFieldName fields features");
  EXPECT_FALSE(Pbf(1).has_geometry_type());
  filter.where = "depth > 3";
  // Without a row the fields are left out, but the layer still tells its geometry type and
  // reference.
  EXPECT_EQ(KeysOf(Json()), "objectIdFieldName globalIdFieldName geometryType spatialReference features");
}

TEST_F(CursorAnswers, ValuesPassTheLayersOutputRules) {
  Layer(1).time.dates = DateZone::Named("Europe/Berlin");
  const ComPtr<IJSONObject> json = Json(1);
  EXPECT_EQ(JsonAt(json, "features/0/attributes/text"), "&lt;script&gt;x&lt;/script&gt;");
  // The date is midnight of 2 January 1970, or 86400000 ms. Read as Berlin time, one hour ahead of
  // UTC, it becomes 82800000.
  EXPECT_EQ(JsonAt(json, "features/0/attributes/seen"), "82800000");
  EXPECT_THAT(Pbf(1).SerializeAsString(), HasSubstr("&lt;script"));
}

TEST_F(CursorAnswers, HeightsAndMeasuresComeOnlyWhenAskedFor) {
  options.shapes.returnZ = true;
  const ComPtr<IJSONObject> json = Json(2);
  EXPECT_THAT(KeysOf(json), HasSubstr("spatialReference hasM hasZ fields"));
  // The summit has a measure too, but only heights were asked for, so hasM is false and the 4 is
  // missing from the coordinates.
  EXPECT_EQ(JsonAt(json, "hasM") + JsonAt(json, "hasZ"), "falsetrue");
  EXPECT_EQ(JsonAt(json, "features/0/geometry"), R"({"type":"Point","coordinates":[1,2,3]})");
  EXPECT_TRUE(Pbf(2).has_z());
  // returnZ is still set here; a layer without heights does not claim them.
  EXPECT_FALSE(Pbf(0).has_z());
}

TEST_F(CursorAnswers, GeoJsonNamesItsReferenceUnlessItIsWgs84) {
  options = {.geoJson = true, .resultLimit = 1};
  EXPECT_EQ(KeysOf(Json()), "type crs features exceededTransferLimit properties");
  // 4326 is WGS 84, which GeoJSON assumes, so crs disappears. Well 1 lies at (1, 0.125), a tiny
  // fraction of a degree from the origin; with five decimals its latitude would round to 0.
  filter.outputReference = Reference(4326);
  options.shapes.geometryPrecision = 6;
  const ComPtr<IJSONObject> json = Json();
  EXPECT_EQ(KeysOf(json), "type features exceededTransferLimit properties");
  EXPECT_EQ(JsonAt(json, "features/0/geometry/coordinates"), "[0.000009,0.000001]");
  EXPECT_EQ(JsonAt(json, "properties"), R"({"exceededTransferLimit":true})");
}

TEST_F(CursorAnswers, AGridIsToldBeforeTheFeaturesThatLieOnIt) {
  options.quantization = Grid{.scale = {0.125, 0.125, 1, 1}};
  const ComPtr<IJSONObject> json = Json();
  EXPECT_THAT(KeysOf(json), HasSubstr("spatialReference transform fields"));
  // Well 2 at (2, 0.125) is divided by the scale: 2 / 0.125 = 16 and 0.125 / 0.125 = 1.
  EXPECT_EQ(JsonAt(json, "features/1/geometry"), R"({"type":"Point","coordinates":[16,1]})");
}

TEST_F(CursorAnswers, PbfPresentsTheLayersAliases) {
  filter.subFields = "name,shape";
  options.compactShapes = true;
  const kelvoPBuffer::Features set = Pbf();
  EXPECT_EQ(set.object_id_field(), "object_id");
  // Only the name counts as a field: the shape travels as geometry, and the object id is named
  // separately.
  ASSERT_EQ(set.fields_size(), 1);
  EXPECT_EQ(set.fields(0).alias(), "Called");
  EXPECT_TRUE(set.features(2).has_compact_shape());
}

TEST_F(CursorAnswers, ALongAnswerFlowsIntoItsStreamWhileItIsWritten) {
  // Adds 5000 notes, each with a distinct global id made from its number.
  db.Sql(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000) "
      "INSERT INTO notes (text, global_id) SELECT 'A note', printf('{%08X-0000-4000-8000-000000000000}', i) FROM n");
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  JSONWriter writer(stream);
  writer.StartObject();
  // A limit of -1 lets all rows through, which the size of over 400,000 bytes confirms.
  JSONSerializerZRN(writer, Layer(1), {.resultLimit = -1}).WriteInnerJSONFromCursor(Search(1), filter);
  EXPECT_GT(writer.Size(), 400'000u);
  // The writer is still open here. Were the answer held back until the end, the difference would
  // be its whole size; it must stay a small remainder.
  EXPECT_LT(writer.Size() - stream->Bytes().size(), 100'000u);
}

TEST_F(CursorAnswers, AnIdListKeepsItsOrderAndMayBeEmpty) {
  // 5,000,000,000 does not fit into 32 bits, so an id that is narrowed on the way would show. An
  // empty list must still give an array.
  for (const auto& [ids, text] :
       {std::pair<std::vector<int64_t>, String>{{7, 5'000'000'000}, "[7,5000000000]"}, {{}, "[]"}}) {
    JSONWriter writer;
    writer.StartObject();
    JSONSerializerZRN(writer, Layer()).WriteObjectIds(ids);
    writer.EndObject();
    EXPECT_EQ(Finished(writer), R"({"objectIdFieldName":"object_id","objectIds":)" + text + "}");
  }
}

}  // namespace
}  // namespace orvane::test
