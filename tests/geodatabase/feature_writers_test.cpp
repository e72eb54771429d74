#include "geodatabase/feature_writers.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "geodatabase/cursor.h"
#include "geodatabase/features.pb.h"
#include "geodatabase/filter.h"
#include "geodatabase/pbf_edits.h"
#include "geometry/stored.h"
#include "json/amf_writer.h"
#include "json/writer.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kGlobalId[] = "{0A1B2C3D-0000-4000-8000-00000000000A}";

// Rows that no table would hold, and failures at will.
class ListedRows : public Object<ICursor> {
 public:
  const Fields& GetFields() noexcept override { return fields; }
  const Cell* Next(int64_t*) override {
    if (next < rows.size()) return rows[next++].data();
    ThrowIfFailed(end);
    return nullptr;
  }
  const std::shared_ptr<const Projector>& GetProjector() noexcept override { return m_projector; }
  ComPtr<IRow> NextRow() override { Fail(E_NOTIMPL); }
  void Update(IRow*) override { Fail(E_NOTIMPL); }
  void Delete() override { Fail(E_NOTIMPL); }

  Fields fields;
  std::vector<std::vector<Cell>> rows;
  HRESULT end = S_FALSE;
  size_t next = 0;

 private:
  std::shared_ptr<const Projector> m_projector;
};

class FeatureWriters : public testing::Test {
 protected:
  FeatureWriters() {
    WriteStored(PointShape({3, -4.5}), kTestReference, &point);
    format.shape.reference = Reference();
    cursor->fields = {{.name = "id", .type = FieldType::OID},
                      {.name = "shape", .type = FieldType::Geometry, .geometryType = GeometryType::Point},
                      {.name = "na\"me", .alias = "Name", .type = FieldType::String, .length = 400},
                      {.name = "kind", .type = FieldType::Integer, .domain = Codes("kinds", {{-2, "Oak"}})},
                      {.name = "share", .type = FieldType::Single, .scale = 1},
                      {.name = "seen", .type = FieldType::Date},
                      {.name = "day", .type = FieldType::DateOnly},
                      {.name = "stamp", .type = FieldType::TimestampOffset},
                      {.name = "photo", .type = FieldType::Blob},
                      {.name = "global", .type = FieldType::GlobalID}};
    cursor->rows = {{Cell::OfInt(1), Cell::OfBlob(point), Cell::OfText("a\n<ä>"), Cell::OfInt(-2), Cell::OfReal(1.26),
                     Cell::OfDate(-1000), Cell::OfText("1970-01-02"), Cell::OfText("1970-01-01T00:00:01-01:30"),
                     Cell::OfBlob("hi"), Cell::OfText(kGlobalId)},
                    std::vector<Cell>(10)};
    cursor->rows[1][0] = Cell::OfInt(int64_t{1} << 52);
  }

  String JSON(size_t row, RowHook hook = {}) {
    JSONWriter writer;
    FeatureJSON(writer, cursor->fields, format, hook).Write(cursor->rows[row].data());
    writer.Finish();
    return writer.TakeText();
  }

  kelvoPBuffer::Features PBF(RowHook hook = {}) {
    cursor->next = 0;
    const String bytes = pbf.Encode(cursor, format, hook);
    kelvoPBuffer::Answer answer;
    EXPECT_TRUE(answer.ParseFromString(bytes));
    EXPECT_EQ(answer.SerializeAsString(), bytes);
    return answer.features();
  }

  String point;
  ComPtr<ListedRows> cursor = Make<ListedRows>();
  FeatureFormat format;
  FeaturePBF pbf;
};

TEST_F(FeatureWriters, JSONHasEveryAttributeButBlobs) {
  EXPECT_EQ(JSON(0),
            R"({"attributes":{"id":1,"na\"me":"a\n<ä>","kind":-2,"share":1.26,"seen":-1000,"day":"1970-01-02",)"
            R"("stamp":"1970-01-01T00:00:01-01:30","global":"{0A1B2C3D-0000-4000-8000-00000000000A}"},)"
            R"("geometry":{"type":"Point","coordinates":[3,-4.5]}})");
}

TEST_F(FeatureWriters, JSONFollowsTheFormat) {
  format.columns = {{8, "photo"}, {1, "shape"}, {4, "part"}, {3, "kind"}, {6, "day"}, {4, "part"}};
  format.writeBlobs = format.applyScale = format.writeCentroid = true;
  format.writeGeometry = false;
  cursor->fields[6].type = FieldType::Date;
  EXPECT_EQ(JSON(0), R"({"attributes":{"photo":"aGk=","part":1.3,"kind":-2,"day":86400000},)"
                     R"("centroid":{"type":"Point","coordinates":[3,-4.5]}})");
  EXPECT_EQ(JSON(1), R"({"attributes":{"photo":null,"part":null,"kind":null,"day":null}})");
}

TEST_F(FeatureWriters, GeoJSONAlwaysHasItsGeometryMember) {
  format.shape.format = ShapeFormat::GeoJson;
  format.columns = {{3, "kind"}};
  EXPECT_EQ(JSON(0),
            R"({"type":"Feature","id":1,"geometry":{"type":"Point","coordinates":[3,-4.5]},"properties":{"kind":-2}})");
  EXPECT_EQ(JSON(1), R"({"type":"Feature","id":4503599627370496,"geometry":null,"properties":{"kind":null}})");
}

TEST_F(FeatureWriters, WholeNumbersOfADecimalColumnHaveADecimalPointInGeoJSON) {
  format.columns = {{4, "share"}};
  const struct {
    double share;
    const char *geoJson, *json;
  } cases[] = {{49, "49.0", "49"},        {-3, "-3.0", "-3"},
               {49.75, "49.75", "49.75"}, {0, "0.0", "0"},
               {1e25, "1e+25", "1e+25"},  {1e20, "100000000000000000000.0", "100000000000000000000"},
               {NAN, "null", "null"}};
  for (const auto& [share, geoJson, json] : cases) {
    cursor->rows[0][4] = Cell::OfReal(share);
    format.shape.format = ShapeFormat::GeoJson;
    EXPECT_THAT(JSON(0), HasSubstr(String(R"("properties":{"share":)") + geoJson + "}"));
    format.shape.format = ShapeFormat::Json;
    EXPECT_THAT(JSON(0), HasSubstr(String(R"("attributes":{"share":)") + json + "}"));
  }
  format.shape.format = ShapeFormat::GeoJson;
  format.applyScale = true;
  cursor->rows[0][4] = Cell::OfReal(2.04);
  EXPECT_THAT(JSON(0), HasSubstr(R"({"share":2.0})"));
}

TEST_F(FeatureWriters, TheHookChangesACopy) {
  const String longText(300, 'x');
  const RowHook hook = [&](std::span<Cell> cells) {
    cells[2] = Cell::OfText(longText);
    return S_OK;
  };
  EXPECT_THAT(JSON(0, hook), HasSubstr(longText));
  EXPECT_EQ(PBF(hook).features(1).values(1).text(), longText);
  EXPECT_EQ(cursor->rows[0][2].View(), "a\n<ä>");
}

TEST_F(FeatureWriters, PBFIsWhatTheGeneratedClassesRead) {
  format.writeBlobs = true;
  const kelvoPBuffer::Features set = PBF();
  EXPECT_EQ(set.object_id_field() + " " + set.global_id_field(), "id global");
  EXPECT_EQ(set.geometry_type(), 1);
  EXPECT_EQ(set.fields(1).ShortDebugString(), R"(name: "na\"me" alias: "Name" type: 4 length: 400)");
  EXPECT_FALSE(set.exceeded_transfer_limit());
  ASSERT_EQ(set.features_size(), 2);

  std::vector<String> values;
  for (const auto& value : set.features(0).values()) values.push_back(value.ShortDebugString());
  EXPECT_THAT(values,
              ElementsAre("integer: 1", R"(text: "a\n<\303\244>")", "integer: -2", HasSubstr("number: 1.26"),
                          "date: -1000", R"(text: "1970-01-02")", "stamp { local_ms: 1000 offset_minutes: -90 }",
                          R"(blob: "hi")", HasSubstr(kGlobalId)));
  EXPECT_EQ(set.features(1).values(0).integer(), int64_t{1} << 52);
  EXPECT_TRUE(set.features(1).values(8).is_null());
  EXPECT_FALSE(set.features(1).has_geometry());
}

TEST_F(FeatureWriters, AShapeOfAnAnswerCanBeSentBackAsAnEdit) {
  for (const ShapeFormat encoding : {ShapeFormat::Pbf, ShapeFormat::Compact}) {
    format.shape.format = encoding;
    const kelvoPBuffer::Features set = PBF();
    EXPECT_EQ(set.features(0).has_compact_shape(), encoding == ShapeFormat::Compact);

    kelvoPBuffer::LayerHeader header;
    *header.mutable_spatial_reference() = set.spatial_reference();
    *header.mutable_transform() = set.transform();
    Shape shape;
    ASSERT_TRUE(DecodeShape(&header, set.features(0), Reference(4326), &shape));
    EXPECT_NEAR(shape.VertexAt(0).y, -4.5, 1e-9);
    EXPECT_EQ(shape.reference->Code(), kTestReference);
    EXPECT_FALSE(DecodeShape(&header, set.features(1), nullptr, &shape));
    EXPECT_EQ(Guarded([&] { DecodeShape(nullptr, set.features(0), nullptr, &shape); }), E_FAIL);
  }
}

TEST_F(FeatureWriters, OnlyARowBehindTheLimitExceedsIt) {
  const std::tuple<int64_t, bool, int, bool> cases[] = {
      {2, true, 2, false}, {1, true, 1, true}, {1, false, 0, true}, {0, true, 0, true}};
  for (const auto& [limit, keep, written, exceeded] : cases) {
    format.recordLimit = limit;
    format.keepFeaturesWhenExceeded = keep;
    const kelvoPBuffer::Features set = PBF();
    EXPECT_EQ(set.features_size(), written) << limit;
    EXPECT_EQ(set.exceeded_transfer_limit(), exceeded) << limit;
    EXPECT_EQ(pbf.FeatureCount(), limit);
  }
}

TEST_F(FeatureWriters, AFailedStepIsNoEnd) {
  cursor->end = E_DATABASE;
  EXPECT_EQ(Guarded([&] { pbf.Encode(cursor, format, {}); }), E_DATABASE);
}

TEST_F(FeatureWriters, ACorruptShapeFailsTheAnswer) {
  cursor->rows[0][1] = Cell::OfBlob("GPnonsense");
  EXPECT_EQ(Guarded([&] { pbf.Encode(cursor, format, {}); }), E_INVALID_GEOMETRY);
  JSONWriter writer;
  FeatureJSON json(writer, cursor->fields, format);
  EXPECT_EQ(Guarded([&] { json.Write(cursor->rows[0].data()); }), E_INVALID_GEOMETRY);
}

TEST_F(FeatureWriters, CountsAndIds) {
  kelvoPBuffer::Answer answer;
  ASSERT_TRUE(answer.ParseFromString(pbf.EncodeCount(0)));
  EXPECT_TRUE(answer.has_count());
  ASSERT_TRUE(answer.ParseFromString(pbf.EncodeObjectIds("id", true, std::vector<int64_t>{4, 2})));
  EXPECT_EQ(answer.ShortDebugString(), R"(object_ids { field: "id" ids: 4 ids: 2 exceeded_transfer_limit: true })");
}

TEST(FeatureAMF, AClassIsDefinedOnce) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  AMFWriter writer(stream);
  FeatureAMF features(writer);
  ShapeEncoder shapes({});
  const Shape point = PointShape({3, 4});
  writer.StartArray(2);
  for (const Shape* shape : {&point, static_cast<const Shape*>(nullptr)}) {
    features.StartFeature();
    writer.WriteNull();
    features.WriteGeometry(shape, shapes);
    writer.EndObject();
  }
  writer.EndArray();
  writer.Finish();
  const std::string_view bytes = stream->Bytes();
  EXPECT_THAT(String(bytes), HasSubstr("coordinates"));
  EXPECT_EQ(bytes.find("tasks.Feature"), bytes.rfind("tasks.Feature"));
  EXPECT_TRUE(bytes.ends_with("\x0A\x01\x01\x01"));
}

TEST(FeaturesOfATable, ARowAndAStepGiveTheSameProjectedFeature) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Points().Text("name").Date("seen").Add("opens", FieldType::TimeOnly));
  Insert(wells, {{"name", "Old"}, {"seen", "2020-05-01"}, {"opens", "08:30"}, {"shape", Point(111'319.490793, 0)}});
  const auto write = [&](bool asObject) {
    const ComPtr<ICursor> cursor = wells->Search({.outputReference = Reference(4326)});
    JSONWriter writer;
    FeatureJSON features(writer, cursor->GetFields(),
                         {.shape = {.decimals = 6, .projector = cursor->GetProjector()}, .collectGlobalIds = true});
    if (asObject) {
      features.Write({}, cursor->NextRow());
    } else {
      features.Write(cursor->Next());
    }
    EXPECT_THAT(features.GlobalIds(), ElementsAre(ValueOf(wells, 1, "global_id").AsText()));
    return writer.TakeText();
  };
  EXPECT_THAT(write(false), HasSubstr(R"("name":"Old","seen":1588291200000,"opens":"08:30:00")"));
  EXPECT_THAT(write(false), HasSubstr("[1,0]"));
  EXPECT_EQ(write(true), write(false));
}

}  // namespace
}  // namespace kelvo::test
