/*
 * Checks that value objects survive being saved to a stream, written to XML and cloned, and that
 * damaged or foreign input is refused. Builders such as Row and OneRow supply filled values,
 * Samples wraps them as objects with the XML members they should have, and Saved, Load, ToSoap and
 * FromSoap carry them each way. Later tests cover document versions, dirty flags, large ids and
 * the two states of a DataObject. Tests that replace the log sink put it back before they end,
 * because it outlives them.
 */
#include <gmock/gmock.h>

#include "base/log.h"
#include "faces/value_faces.h"
#include "json/writer.h"
#include "support/geodatabase.h"
#include "xml/message.h"

namespace orvane {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Names = std::vector<String>;

// Passing false leaves the dirty flag alone, which the test of that flag depends on. The version
// is set on the stream before the object is saved to it. EXPECT is used because ASSERT works only
// in functions that return void.
String Saved(IUnknown* object, int32_t version = kCurrentDocumentVersion) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  test::Must(stream->PutDocumentVersion(version));
  EXPECT_EQ(SaveObject(object, stream, false), S_OK);
  return String(stream->Bytes());
}

HRESULT Load(const String& bytes, ComPtr<IUnknown>* object) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream(bytes);
  return LoadObject(stream, object->Out());
}

HRESULT ToSoap(IUnknown* object, String* bytes, int32_t version = kCurrentDocumentVersion) {
  const SoapMessage message("Call", NamespaceOf(version));
  RETURN_IF_FAILED(message.parameters->AddObject("Value", object));
  return WriteSoap(message, bytes);
}

// type says what to build when the element itself names no type, as in the text of Request; output
// of ToSoap is read back without it.
HRESULT FromSoap(std::string_view bytes, std::string_view type, ComPtr<IUnknown>* object) {
  SoapMessage message;
  RETURN_IF_FAILED(ReadSoap(bytes, &message));
  return GetXMLObject(message.parameters, "Value", type, object->Out());
}

// As a client writes it who names no types.
String Request(std::string_view members) {
  return Format(R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body>)"
                R"(<Call xmlns="urn:kelvo:schema"><Value>%s</Value></Call></s:Body></s:Envelope>)",
                members);
}

// The names of the elements directly below the object's own.
Names XmlMembers(IUnknown* object, int32_t version = kCurrentDocumentVersion) {
  String xml;
  EXPECT_EQ(ToSoap(object, &xml, version), S_OK);
  Names names;
  int depth = 0;
  // The walk begins after the opening Value tag with depth 0 and ends when its closing tag makes
  // depth -1. For members A, holding an empty B, and C: A is recorded and depth becomes 1, B is
  // skipped, the end of A returns to 0, and C is recorded. Text cannot confuse it, since XML
  // escapes a literal less-than sign.
  for (size_t at = xml.find('<', xml.find("<Value") + 1); depth >= 0; at = xml.find('<', at + 1)) {
    if (xml[at + 1] == '/') {
      --depth;
      continue;
    }
    if (depth == 0) names.push_back(xml.substr(at + 1, xml.find_first_of(" />", at) - at - 1));
    if (xml[xml.find('>', at) - 1] != '/') ++depth;
  }
  return names;
}

DataObject Row(ObjectState state = ObjectState::Feature) {
  DataObject row{state};
  test::Must(CreatePropertySet(row.properties.Out()));
  test::Must(row.properties->SetProperty("OBJECTID", 7));
  test::Must(row.properties->SetProperty("NAME", "Mühle & <Co>"));
  test::Must(row.properties->SetProperty("NOTE", Variant::Null()));
  if (row.IsFeature()) row.geometry = MakeGeometry(PointShape({8.5, 47.25}));
  return row;
}

// Despite the name this holds two rows, one in each state, so a round trip also covers a list that
// mixes them.
DataObjects OneRow() {
  DataObjects rows{{Row(), Row(ObjectState::DataObject)}};
  rows.spatialReference = FindReference(kWgs84);
  test::Must(CreateTimeReference("Europe/Zurich", rows.timeReference.Out()));
  return rows;
}

DomainPtr Surfaces() {
  return std::make_shared<Domain>(Domain{.name = "Surfaces", .codes = {{1, "Tar"}, {2, "Gravel"}}});
}

PropertyInfo SurfaceField() {
  return {{.name = "SURFACE",
           .alias = "Surface",
           .modelName = "surface",
           .type = FieldType::TimestampOffset,
           .length = 4,
           .nullable = false,
           .editable = false,
           .domain = Surfaces()}};
}

DataObjectType RoadType() {
  return {"Road",
          3,
          {{"SURFACE", {Surfaces()}}, {"OWNER", {nullptr, true}}},
          {{"New road", "Tar", DrawingTool::Line, Row()}}};
}

ServiceData Answer(const char* format, TransportType transport) {
  ServiceData data{
      .options = {"old", format, Row().properties, transport}, .notModified = false, .responseETag = "new"};
  if (data.options.IsNative()) {
    data.objects = DataObjectGroups{{{9, {Row()}}}, OneRow().spatialReference};
  } else if (transport == TransportType::Embedded) {
    // The length is given because the text starts with a zero byte, at which a plain C string
    // would end: 2 bytes, a space and 5 letters make 8.
    data.embeddedData = String("\0\xFF bytes", 8);
  } else {
    data.uri = "https://h/out/a.json";
  }
  return data;
}

const EditResult kRefused = EditResult::Failure({1019, "Missing."}, 8);

struct Sample {
  ComPtr<IUnknown> object;
  // These are in the order in which they are written, and a list repeats its element name once per
  // entry.
  Names xmlMembers;
};

// Some samples leave optional members unset to show that no element is written for them: kRefused
// has no GlobalID. An empty list is still written, so TableEditResult with one absent, one empty
// and one filled list shows two of them.
std::vector<Sample> Samples() {
  return {
      {ToObject(Row()), {"Properties", "Geometry"}},
      {ToObject(GraphicFeatures{Row(), Row()}), {"GraphicFeature", "GraphicFeature"}},
      {ToObject(OneRow()), {"DataObjectArray", "SpatialReference", "TimeReference"}},
      {ToObject(DataObjectGroup{9, {Row()}}), {"DataObjectArray", "GroupID"}},
      {ToObject(SurfaceField()),
       {"AliasName", "Domain", "Editable", "IsNullable", "Length", "Name", "Type", "ModelName"}},
      {ToObject(RoadType()), {"Name", "PropDomains", "Templates", "TypeID"}},
      {ToObject(RoadType().templates[0]), {"DefaultTool", "Description", "Name", "Prototype"}},
      {ToObject(EditResult::Success(7, "{A}")), {"Code", "Description", "GlobalID", "OID", "Succeeded"}},
      {ToObject(kRefused), {"Code", "Description", "OID", "Succeeded"}},
      {ToObject(TableEdit{2, OneRow(), OneRow(), std::vector<int64_t>{4, 5}}),
       {"Adds", "Deletes", "LayerOrTableID", "Updates"}},
      {ToObject(TableEditResult{2, std::nullopt, EditResults{}, EditResults{kRefused}}),
       {"DeleteResults", "LayerOrTableID", "UpdateResults"}},
      {ToObject(SplitEdit{7, Row().geometry, std::vector<int64_t>{8, 9}}), {"ObjectID", "Geometry", "Results"}},
      {ToObject(DivideEdit{kDataObjectClass.id, {2, 3}, Names{"{A}"}}), {"GlobalID", "NumUnits", "DividedGlobalIDs"}},
      {ToObject(CombineEdit{{kDataObjectClass.id}, kGraphicFeatureClass.id}), {"GlobalIDs", "CombinedGlobalID"}},
      {ToObject(DeleteAssociationEdit{Row().properties}), {"Association"}},
      {ToObject(Answer("native", TransportType::Embedded)),
       {"ServiceDataOptions", "Object", "NotModified", "ResponseETag"}},
      {ToObject(Answer("json", TransportType::Embedded)),
       {"ServiceDataOptions", "EmbeddedData", "NotModified", "ResponseETag"}},
      {ToObject(Answer("json", TransportType::Url)), {"ServiceDataOptions", "URI", "NotModified", "ResponseETag"}},
      {ToObject(ServiceDataOptions{"old", "Native"}), {"ETag", "Format"}},
      {ToObject(TableIdentities{{3, "Roads"}}), {"TableIdentity"}},
      {ToObject(ZRNReplicaDescription{ZRNTableDescriptions{{1, "A > 1"}, {2}}, Row().geometry, true,
                                      ModelType::FullGeodatabase}),
       {"TableDescriptions", "QueryGeometry", "SingleGeneration", "ModelType"}},
      {ToObject(GFLayerTableDataMapping{"roads", "Roads", 3}), {"DatasetName", "LayerOrTableName", "LayerOrTableID"}},
  };
}

TEST(ValueClasses, ComeBackEqualFromStreamsXmlAndClones) {
  for (const auto& [object, xmlMembers] : Samples()) {
    SCOPED_TRACE(Join(xmlMembers, ","));
    EXPECT_EQ(XmlMembers(object), xmlMembers);

    ComPtr<IUnknown> loaded, read, cloned;
    String xml;
    ASSERT_EQ(Load(Saved(object), &loaded), S_OK);
    ASSERT_EQ(ToSoap(object, &xml), S_OK);
    ASSERT_EQ(FromSoap(xml, {}, &read), S_OK) << xml;
    ASSERT_EQ(CloneOrShare(object, cloned.Out()), S_OK);
    for (const ComPtr<IUnknown>& copy : {loaded, read, cloned}) {
      bool isIdentical = true;
      // IsIdentical asks whether both are the same object, so it must say no for a copy, whereas
      // EqualObjects compares contents. The flag starts true to prove that it is written.
      EXPECT_EQ(query<IClone>(copy)->IsIdentical(query<IClone>(object), &isIdentical), S_FALSE);
      EXPECT_FALSE(isIdentical);
      EXPECT_TRUE(EqualObjects(copy, object)) << xml;
      EXPECT_EQ(Saved(copy), Saved(object));
    }
  }
}

TEST(ValueClasses, ACloneIsDeep) {
  const ComPtr<IUnknown> source = ToObject(TableEdits{{2, OneRow()}});
  ComPtr<IUnknown> clone;
  ASSERT_EQ(CloneOrShare(source, clone.Out()), S_OK);
  // The change goes through the list and the row down to the property set. A clone that shared
  // that pointer would change the source too.
  test::Must(ValueIn<TableEdits>(clone)->at(0).adds->objects[0].properties->SetProperty("NAME", "Other"));
  EXPECT_FALSE(EqualObjects(source, clone));
  EXPECT_TRUE(EqualObjects(source, AsUnknown(ToObject(TableEdits{{2, OneRow()}}))));
}

TEST(ValueClasses, ThumbnailsAndAssetsStayWithTheOriginal) {
  TemplateInfo info = {.prototype = Row(), .thumbnail = MakeJSONObject()};
  info.prototype->assetMappings = {{.assetName = "roof.glb"}};
  const ComPtr<IUnknown> source = ToObject(info);
  ComPtr<IUnknown> clone;
  ASSERT_EQ(CloneOrShare(source, clone.Out()), S_OK);
  // Equality disregards the thumbnail and the asset mappings, so the clone counts as equal
  // although the next lines show that it lacks both.
  EXPECT_TRUE(EqualObjects(source, clone));
  EXPECT_FALSE(ValueIn<TemplateInfo>(clone)->thumbnail || ValueIn<TemplateInfo>(clone)->prototype->assetMappings);
  EXPECT_TRUE(ValueIn<TemplateInfo>(source)->thumbnail && ValueIn<TemplateInfo>(source)->prototype->assetMappings);
}

TEST(ValueClasses, AreDirtyFromAChangeUntilTheyAreSavedOrLoaded) {
  ComPtr<IPersistStream> list;
  ASSERT_EQ(CreateObject(ValueTraits<EditResults>::kClass.id, list.Out()), S_OK);
  EXPECT_EQ(list->IsDirty(), S_FALSE);
  // Changing the value through ValueIn is enough to make the object dirty. Saving without
  // clearing, as Saved does, keeps it dirty; only Save with true resets it.
  ValueIn<EditResults>(list)->push_back(kRefused);
  const String bytes = Saved(list);
  EXPECT_EQ(list->IsDirty(), S_OK);
  uint64_t size = 0;
  EXPECT_EQ(list->GetSizeMax(&size), E_NOTIMPL);

  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  ASSERT_EQ(list->Save(stream, true), S_OK);
  EXPECT_EQ(list->IsDirty(), S_FALSE);
  ComPtr<IUnknown> loaded;
  ASSERT_EQ(Load(bytes, &loaded), S_OK);
  EXPECT_EQ(query<IPersistStream>(loaded)->IsDirty(), S_FALSE);
}

TEST(ValueClasses, RowsForgetTheReferencesThatADocumentLacks) {
  const ComPtr<IUnknown> rows = ToObject(OneRow());
  // The object already holds a time reference. Reading a document without one must remove it and
  // not keep the old value.
  ASSERT_EQ(query<IXMLSerialize>(rows)->Deserialize(SoapMessage("Empty", PresentNamespace()).parameters), S_OK);
  EXPECT_FALSE(ValueIn<DataObjects>(rows)->timeReference);
}

TEST(ValueClasses, AListInAStreamIsAWordACountAndRecords) {
  const String record = Saved(ToObject(TableIdentity{3, "Roads"}));
  // After the object header come a two-byte word, the id 3 in four bytes, the length 5 in four
  // bytes and the text, 15 bytes in all. Lengths are passed explicitly because of the zero bytes.
  EXPECT_EQ(record.substr(kObjectRecordBytes), String("\1\0\3\0\0\0\5\0\0\0Roads", 15));
  const String list = Saved(ToObject(TableIdentities{{3, "Roads"}}));
  const String head = list.substr(0, kObjectRecordBytes + 6);
  EXPECT_EQ(list.substr(kObjectRecordBytes), String("\1\0\1\0\0\0", 6) + record);

  ComPtr<IUnknown> loaded;
  // head ends just before the first record, so another can be attached. A record of another class
  // is refused, as is a count of 2,147,483,647 with one record behind it; a null record is
  // accepted and gives a default entry with id -1.
  EXPECT_EQ(Load(head + Saved(ToObject(kRefused)), &loaded), E_NOINTERFACE);
  EXPECT_EQ(Load(Replace(list, String("\1\0\1\0\0\0", 6), String("\1\0\xFF\xFF\xFF\x7F", 6)), &loaded), E_FAIL);
  ASSERT_EQ(Load(head + Saved(nullptr), &loaded), S_OK);
  EXPECT_EQ(ValueIn<TableIdentities>(loaded)->at(0).id, -1);
}

TEST(ValueClasses, BrokenStreamsAreRefused) {
  ComPtr<IUnknown> loaded;
  for (const Sample& sample : Samples()) {
    const String bytes = Saved(sample.object);
    // The sizes 0, 5, 10 and so on stay below the full length, so each of these streams is cut
    // short and must fail.
    for (size_t size = 0; size < bytes.size(); size += 5) EXPECT_TRUE(Failed(Load(bytes.substr(0, size), &loaded)));
  }
  String row = Saved(ToObject(Row()));
  row[kObjectRecordBytes + 2] = 7;
  EXPECT_EQ(Load(row, &loaded), E_FAIL);

  // This class can be created by its id, but it is not a value class, so loading it from a stream
  // must be refused.
  const Guid& service = kGraphicOrvaneClass.id;
  EXPECT_EQ(Load(String(reinterpret_cast<const char*>(&service), sizeof service) + String(8, '\0'), &loaded),
            REGDB_E_CLASSNOTREG);
}

TEST(ValueClasses, OldDocumentsLeaveLaterMembersOut) {
  const ComPtr<IUnknown> mapping = ToObject(GFLayerTableDataMapping{"roads", "Roads", 3});
  ComPtr<IUnknown> loaded;
  // Version 4 has no place for the layer id, so it is lost on saving and comes back as the default
  // -1, not as 3. The XML for that version leaves out the same member.
  ASSERT_EQ(Load(Saved(mapping, 4), &loaded), S_OK);
  EXPECT_EQ(ValueIn<GFLayerTableDataMapping>(loaded)->layerOrTableId, -1);
  EXPECT_THAT(XmlMembers(mapping, 4), ElementsAre("DatasetName", "LayerOrTableName"));

  ASSERT_EQ(Load(Saved(ToObject(PropertyInfos{SurfaceField()}), 9), &loaded), S_OK);
  EXPECT_EQ(ValueIn<PropertyInfos>(loaded)->at(0).modelName, "");
  EXPECT_EQ(XmlMembers(ToObject(SurfaceField()), 5).back(), "Type");

  // The flag starts true for the expected false and is then false for the expected true, so both
  // calls must write it.
  bool supported = true;
  test::Must(query<IDocumentVersionSupport>(ToObject(TableIdentities{}))->SupportsVersion(4, &supported));
  EXPECT_FALSE(supported);
  test::Must(query<IDocumentVersionSupport>(mapping)->SupportsVersion(4, &supported));
  EXPECT_TRUE(supported);
}

TEST(ValueClasses, IdsBeyond32BitsAreNeverCut) {
  SetLogSink([](std::string_view) {});
  // This is 2,147,483,648, one more than a signed 32-bit id can hold. In the last case a single
  // such id beside a small one makes the whole object fail.
  constexpr int64_t kLarge = int64_t{1} << 31;
  const ComPtr<IUnknown> cases[] = {ToObject(EditResults{EditResult::Success(kLarge)}),
                                    ToObject(DataObjectGroup{kLarge}),
                                    ToObject(TableEdit{.deletes = std::vector<int64_t>{1, kLarge}})};
  String xml;
  for (const ComPtr<IUnknown>& object : cases) EXPECT_EQ(ToSoap(object, &xml), E_ID_TOO_LARGE);
  SetLogSink({});
}

TEST(ValueClasses, ReadsXmlWithoutTypesAndRefusesUnknownWords) {
  ComPtr<IUnknown> read;
  ASSERT_EQ(
      FromSoap(Request("<TableEdit><Deletes><Int>4</Int></Deletes><LayerOrTableID>2</LayerOrTableID></TableEdit>"),
               "ArrayOfTableEdit", &read),
      S_OK);
  // This refers into the object that read holds, so it must not be used after the calls below,
  // which reuse read.
  const TableEdit& edit = ValueIn<TableEdits>(read)->at(0);
  EXPECT_EQ(edit.layerOrTableId, 2);
  EXPECT_EQ(edit.deletes, std::vector<int64_t>{4});
  EXPECT_FALSE(edit.adds);

  EXPECT_EQ(FromSoap(Request("<Type>kelvofieldtypeinteger</Type>"), "PropertyInfo", &read), E_PARAMETER_VALUE);
  EXPECT_EQ(FromSoap(Request("<DefaultTool>NoKnownToolName</DefaultTool>"), "TemplateInfo", &read), E_FAIL);

  String logged;
  // The sink keeps a reference to a local variable and must be removed before the test returns.
  // Only the last line is kept, so the expected message has to come last.
  SetLogSink([&](std::string_view line) { logged = line; });
  EXPECT_TRUE(Failed(
      FromSoap(Request("<SpatialReference><Definition>x</Definition></SpatialReference>"), "DataObjects", &read)));
  SetLogSink({});
  EXPECT_THAT(logged, HasSubstr("SpatialReference Deserialization failed."));
}

TEST(DataObject, ItsStateDecidesItsClass) {
  DataObject row = Row();
  // The geometry is still there, but the state alone decides: the feature interface is not offered
  // and no Geometry is written.
  row.state = ObjectState::DataObject;
  const ComPtr<IUnknown> object = ToObject(row);
  EXPECT_FALSE(query<IUnknown>(object, ValueTraits<DataObject>::kFeatureIid));
  EXPECT_THAT(XmlMembers(object), ElementsAre("Properties"));

  // Calling Load on an existing object needs the data without the leading object header. Loading a
  // feature turns this plain row into one, interface and class id included.
  const ComPtr<IMemoryStream> stream = CreateMemoryStream(Saved(ToObject(Row())).substr(kObjectRecordBytes));
  ASSERT_EQ(query<IPersistStream>(object)->Load(stream), S_OK);
  EXPECT_TRUE(query<IUnknown>(object, ValueTraits<DataObject>::kFeatureIid));
  Guid classId;
  test::Must(query<IPersistStream>(object)->GetClassID(&classId));
  EXPECT_EQ(classId, kGraphicFeatureClass.id);
}

TEST(DataObject, DoesNotPassForAFeature) {
  const ComPtr<IUnknown> row = ToObject(Row(ObjectState::DataObject)), feature = ToObject(Row());
  // The refused assignment must leave the target a feature. A feature without geometry may be
  // assigned, and it clears the geometry that was there.
  EXPECT_EQ(query<IClone>(feature)->Assign(query<IClone>(row)), E_FAIL);
  EXPECT_TRUE(ValueIn<DataObject>(feature)->IsFeature());
  EXPECT_EQ(query<IClone>(feature)->Assign(query<IClone>(ToObject(DataObject{ObjectState::Feature}))), S_OK);
  EXPECT_FALSE(ValueIn<DataObject>(feature)->geometry);

  ComPtr<IUnknown> loaded;
  // A plain row in a list of features can be saved, but loading the list fails.
  EXPECT_EQ(Load(Saved(ToObject(GraphicFeatures{Row(ObjectState::DataObject)})), &loaded), E_NOINTERFACE);
}

TEST(EditResult, ItsArraysFollowItsOwnMembers) {
  EditResult result = EditResult::Success(7);
  result.details = ParseJSON<IJSONArray>("[1]");
  result.infos = ParseJSON<IJSONArray>("[2]");
  JSONWriter writer;
  writer.StartObject();
  WriteEditResultMembers(writer, result, false);
  writer.EndObject();
  EXPECT_EQ(writer.TakeText(), R"({"objectId":7,"success":true,"details":[1],"infos":[2]})");
}

TEST(TemplateInfo, ItsPrototypeIsACopyWithEditableFieldsOnly) {
  const DataObject source = Row();
  TemplateInfo info;
  // Names are matched without regard to case, so objectid removes OBJECTID. The source keeps its
  // own: the text below shows its id 7, and -1 for the prototype, which has none.
  info.prototype = PrototypeOf(source.properties, {{{.name = "objectid", .editable = false}}, {{.name = "NAME"}}});
  EXPECT_FALSE(info.prototype->properties->Find("OBJECTID"));
  EXPECT_TRUE(info.prototype->properties->Find("NAME"));
  EXPECT_EQ(LayerOidArrayToString(2, "OBJECTID", {source, *info.prototype}),
            "(LayerOrTableID, OID) Array = [(2, 7), (2, -1)]");
}

}  // namespace
}  // namespace orvane
