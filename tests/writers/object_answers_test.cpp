#include "writers/amf_serializer.h"
#include "writers/json_serializer.h"
#include "writers/published_layers.h"

namespace orvane::test {
namespace {

using testing::HasSubstr;
using testing::Not;

size_t Occurrences(std::string_view text, std::string_view part) {
  size_t count = 0;
  for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
  return count;
}

class ObjectAnswers : public PublishedLayers {
 protected:
  ObjectAnswers() {
    wells = db.Create(Class("wells")
                          .Shapes(GeometryType::Point, kTestReference, true)
                          .Text("name", 20)
                          .Add("dug", FieldType::DateOnly)
                          .Add("photo", FieldType::Blob)
                          .Text("secret"));
    Publish({.map = R"({"layers": [{"id": 0, "name": "Wells", "source": "wells", "fields": [
                          {"name": "secret", "visible": false}]}]})"});
  }

  static DataObject Feature(const Values& values) {
    DataObject object = {.state = ObjectState::Feature};
    Must(CreatePropertySet(object.properties.Out()));
    for (const auto& [name, value] : values) Must(object.properties->SetProperty(name, value));
    object.geometry = MakeGeometry(PointShape({1, 2, 3}));
    return object;
  }

  ComPtr<IRow> Stored(std::string_view name) {
    const int64_t id = Insert(wells, {{"name", name}, {"secret", "classified"}, {"shape", Feature({}).geometry}});
    return wells->GetRow(id);
  }

  ComPtr<ITable> wells;
  JSONWriter writer;
  const DataObject oldWell = Feature({{"name", "Old"},
                                      {"dug", Variant::FromDate(25570.0)},
                                      {"photo", Variant::FromBytes("picture")},
                                      {"computed", 4}});
  DataObjectGroups groups = {{{1, {}}, {2, {oldWell, oldWell}}, {3, {oldWell}}}, Reference()};
};

TEST_F(ObjectAnswers, AFeatureSetConvertsValuesAndLeavesTheObjectsAlone) {
  writer.StartObject();
  JSONSerializerZRN(writer, Layer())
      .WriteFeatureSet({.objects = {oldWell}, .spatialReference = Reference(), .exceeded = true});
  writer.EndObject();
  const ComPtr<IJSONObject> json = ParseJSON(Finished(writer));
  EXPECT_EQ(KeysOf(json),
            "objectIdFieldName globalIdFieldName geometryType spatialReference hasZ fields features "
            "exceededTransferLimit");
  EXPECT_EQ(JsonAt(json, "fields/*/name"), "name,dug,photo");
  EXPECT_EQ(JsonAt(json, "features/0"), R"({"geometry":{"type":"Point","coordinates":[1,2]},"attributes":)"
                                        R"({"name":"Old","dug":"1970-01-02","photo":"cGljdHVyZQ==","computed":4}})");
  EXPECT_TRUE(oldWell.properties->Find("photo")->IsBytes());
  EXPECT_TRUE(oldWell.geometry->Get().hasZ);
}

TEST_F(ObjectAnswers, AnEmptyFeatureSetHasNoHeader) {
  writer.StartObject();
  JSONSerializerZRN(writer, Layer()).WriteFeatureSet({});
  writer.EndObject();
  EXPECT_EQ(Finished(writer), R"({"objectIdFieldName":"object_id","globalIdFieldName":"global_id","features":[]})");
}

TEST_F(ObjectAnswers, OnlyACountTellsOfObjectsWithoutRelatedRecords) {
  JSONSerializerZRN serializer(writer, Layer());
  groups.exceeded = true;
  serializer.WriteRelatedQueryResult(groups, false);
  const ComPtr<IJSONObject> json = ParseJSON(Finished(writer));
  EXPECT_EQ(KeysOf(json), "geometryType spatialReference hasZ fields relatedRecordGroups exceededTransferLimit");
  EXPECT_EQ(JsonAt(json, "relatedRecordGroups/*/objectId"), "2,3");
  EXPECT_EQ(serializer.WrittenCount(), 3);

  groups.exceeded = false;
  serializer.WriteRelatedQueryResult(groups, true);
  EXPECT_EQ(Finished(writer), R"({"relatedRecordGroups":[{"objectId":1,"count":0},{"objectId":2,"count":2},)"
                              R"({"objectId":3,"count":1}]})");
}

TEST_F(ObjectAnswers, UngroupedRelatedRecordsNameNoObject) {
  const DataObjects set = {{oldWell, oldWell}, Reference()};
  JSONSerializerZRN serializer(writer, Layer());
  serializer.WriteRelatedQueryResult(set, false);
  EXPECT_THAT(Finished(writer), HasSubstr(R"("relatedRecordGroups":[{"relatedRecords":[{"geometry")"));
  serializer.WriteRelatedQueryResult(set, true);
  EXPECT_EQ(Finished(writer), R"({"count":2})");
}

TEST_F(ObjectAnswers, EditedRowsAreProjectedAndShowOnlyPublishedFields) {
  const EditedRowOptions options = {.spatialReference = Reference(4326)};
  JSONSerializerZRN serializer(writer, Layer(), {.shapes = {.returnZ = true, .geometryPrecision = 6}});
  writer.StartObject();
  EXPECT_EQ(Guarded([&] { serializer.WriteEditedRows("deletes", {}, options); }), E_FAIL);
  serializer.WriteUpdatedRows("none", {}, options);
  serializer.WriteEditedRows("adds", std::vector{Stored("New")}, options);
  serializer.WriteUpdatedRows("updates", std::vector{RowPair(Stored("Before"), Stored("After"))}, options);
  writer.EndObject();
  const String text = Finished(writer);
  const ComPtr<IJSONObject> json = ParseJSON(text);
  EXPECT_EQ(KeysOf(json), "adds updates");
  EXPECT_EQ(JsonAt(json, "adds/0/geometry"), R"({"type":"Point","coordinates":[0.000009,0.000018,3]})");
  EXPECT_EQ(JsonAt(json, "updates/0/*/attributes/name"), "Before,After");
  EXPECT_THAT(text, Not(HasSubstr("classified")));

  writer.StartObject();
  const std::vector alone{RowPair(Stored("Alone"), nullptr)};
  EXPECT_EQ(Guarded([&] { serializer.WriteUpdatedRows("updates", alone, options); }), E_POINTER);
}

// The AMF writer's Finish refuses a document whose objects and arrays do not hold what they announce.
TEST_F(ObjectAnswers, AmfDefinesEachClassOnceAndLeavesOutBlobsAndEmptyGroups) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  AMFWriter amf(stream);
  AMFSerializerZRN serializer(amf, Layer(), {});
  amf.StartArray(5);
  serializer.WriteFeatureSet({.objects = {oldWell, {}}, .spatialReference = Reference(), .exceeded = true});
  serializer.WriteFeatureSet({});
  serializer.WriteRelatedRecordSet(groups);
  serializer.WriteRelatedRecordSet(DataObjectGroups{});
  serializer.WriteRelatedRecordSet(DataObjects{{oldWell}});
  amf.EndArray();
  amf.Finish();
  for (const char* once : {"tasks.FeatureSet", "tasks.RelatedRecordSet", "tasks.RelatedRecordGroup", "exceeded"}) {
    EXPECT_EQ(Occurrences(stream->Bytes(), once), 1u) << once;
  }
  EXPECT_EQ(Occurrences(stream->Bytes(), "Old"), 5u);
  EXPECT_EQ(Occurrences(stream->Bytes(), "picture"), 0u);

  const DataObjectGroups beyond{{{1LL << 31, {oldWell}}}};
  EXPECT_EQ(Guarded([&] { serializer.WriteRelatedRecordSet(beyond); }), E_ID_TOO_LARGE);
}

}  // namespace
}  // namespace orvane::test
