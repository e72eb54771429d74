/*
 * Checks that layer objects and service infos come back intact from the two forms in which they
 * are stored, a binary stream and SOAP XML. Saved and Xml write an object, Load and ReadXml fill
 * another one, and the two are compared by the XML they then produce or by single fields. Some
 * targets hold other data beforehand, so that values left over from it show up. The stream carries
 * a document version, which decides whether the Z flag, the model name and the archived flag
 * survive.
 */
#include "faces/layer_object.h"
#include "faces/service_info.h"
#include "support/stream_copy.h"
#include "test_layers.h"
#include "xml/message.h"

namespace orvane::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// The version goes into the stream before Save, because it decides what the object can store. The
// stream is then rewound so that the caller can load from it at once.
ComPtr<IMemoryStream> Saved(const auto& object, int32_t document = kCurrentDocumentVersion) {
  ComPtr<IMemoryStream> stream = CreateMemoryStream();
  Must(stream->PutDocumentVersion(document));
  Must(query<IPersistStream>(object)->Save(stream, true));
  Must(stream->Seek(0, SeekFrom::start));
  return stream;
}

String Xml(const auto& object) {
  SoapMessage message("Stored");
  String text;
  Must(query<IXMLSerialize>(object)->Serialize(message.parameters));
  Must(WriteSoap(message, &text));
  return text;
}

// Only the result of Deserialize is handed back, for tests that expect a refusal; text that cannot
// be read as SOAP is left to Must.
HRESULT ReadXml(const String& text, const auto& object) {
  SoapMessage message;
  Must(ReadSoap(text, &message));
  return query<IXMLSerialize>(object)->Deserialize(message.parameters);
}

class StoredLayer : public LayerTest {
 protected:
  StoredLayer() {
    Class wanted = Class("roads")
                       .Shapes(GeometryType::Polyline, kTestReference, true)
                       .SubtypeField("kind")
                       .Date("built")
                       .Tracked();
    wanted.Subtype(1, "Street").Subtype(2, "Highway").info.modelName = "Road";
    const auto roads = db.Create(wanted);
    // The one dated row gives the time field a value, so that the layer has a full time extent to
    // store.
    Insert(roads, {{"built", Variant::FromDate(40000)}});
    db.Relate("signed", roads, db.Create(Class("signs").Integer("road").SubtypeField("kind").Subtype(9, "Stop")),
              "road");
    ownership = {.enabled = true, .othersMayDelete = false};
    LoadMap(R"("tables": [{"id": 7, "name": "Signs", "source": "signs"}],
        "layers": [{"id": 4, "name": "Roads", "source": "roads", "minScale": 500, "definition": "kind > 0",
          "time": {"start": "built", "interval": 2, "units": "kelvoTimeUnitsYears"},
          "renderer": {"type": "uniqueValues", "fields": ["kind"], "classes": [{"value": "1"}, {"value": "2"}]}}])");
  }
};

TEST_F(StoredLayer, AStreamTurnsAUsedObjectIntoTheOneThatWasSaved) {
  const auto roads = Started(4), used = Started(7);
  const auto stream = Saved(roads);
  // The first round loads the roads over a table, the second over the roads themselves, where
  // lists that were appended to instead of replaced would come out doubled.
  for (int round = 0; round < 2; ++round) {
    Must(stream->Seek(0, SeekFrom::start));
    ASSERT_OK(query<IPersistStream>(used)->Load(stream));
    EXPECT_EQ(Xml(used), Xml(roads));
  }
  EXPECT_EQ(used->source.definitionExpression, "kind > 0");
  EXPECT_EQ(used->source.mapLayer->Info().name, "Roads");
  EXPECT_EQ(NamesOf(used->fields.published), NamesOf(roads->fields.published));
  EXPECT_TRUE(query<IGraphicFeatureLayer>(used));
}

TEST_F(StoredLayer, XmlCarriesTheDescription) {
  const String xml = Xml(Started(4));
  const auto used = Make<LayerObject>();
  // Reading the table first leaves its values in the object, which the layer's XML must then
  // replace in full.
  ASSERT_OK(ReadXml(Xml(Started(7)), used));
  ASSERT_OK(ReadXml(xml, used));
  EXPECT_EQ(Xml(used), xml);
  ASSERT_EQ(used->types.types.size(), 2);
  EXPECT_EQ(used->types.types[1].templates.at(0).name, "Highway");
  EXPECT_EQ(used->relations.at(0).relatedId, 7);
  EXPECT_EQ(used->tracking.editorTrackingInfo.creator, "creator");
  EXPECT_FALSE(used->tracking.ownershipBasedAccessControl.othersMayDelete);
  EXPECT_TRUE(used->time.fullTimeExtent && used->geometry.hasZ);
  EXPECT_THAT(xml, HasSubstr("kelvoTimeUnitsYears"));

  EXPECT_EQ(ReadXml(Replace(xml, "kelvoGeometryPolyline", "kelvoGeometryAny"), used), E_PARAMETER_VALUE);
  EXPECT_EQ(ReadXml(Replace(xml, "AsHTMLText", "AsSong"), used), E_FAIL);
}

TEST_F(StoredLayer, ATableIsAClassOfItsOwnWithoutGeometry) {
  const auto signs = Started(7);
  EXPECT_FALSE(query<IGraphicFeatureLayer>(signs));
  EXPECT_THAT(Xml(signs),
              AllOf(HasSubstr("IsDataVersioned"), Not(HasSubstr("MaxScale")), Not(HasSubstr("TimeInterval"))));
  ComPtr<IUnknown> copy;
  // The class id read from the copy shows that a table comes back as a table and not as a layer
  // with geometry.
  ASSERT_OK(kelvo::test::CopyByStream(AsUnknown(signs), copy.Out()));
  EXPECT_EQ(query<IDataObjectTable>(copy)->Layer().ClassId(), kDataObjectTableClass.id);
}

TEST_F(StoredLayer, EveryDocumentVersionReadsWhatItWrote) {
  const auto roads = Started(4);
  for (const int32_t document : {4, 5, 8, 9}) {
    const auto read = Make<LayerObject>();
    ASSERT_OK(read->Load(Saved(roads, document))) << document;
    EXPECT_EQ(read->description.minScale, 500);
    // Version 4 loses the Z flag and the model name, 5 and 8 keep the flag, and 9 keeps both; the
    // minimum scale passes through all four.
    EXPECT_EQ(read->geometry.hasZ, document >= 5);
    EXPECT_EQ(read->description.modelName, document >= 9 ? "Road" : "");
  }
}

TEST_F(StoredLayer, TheServicesFactsSurviveBothForms) {
  const auto info = Make<OrvaneInfo>();
  InitOrvaneInfo(*info, map);
  ReadExtents(*info);
  info->layerIdentities = {{.id = 4, .name = "Roads"}};
  info->dataInGdb = info->hasArchivedData = info->enableZDefaults = true;
  info->zDefault = 2.5;

  const auto fromStream = Make<OrvaneInfo>(), fromXml = Make<OrvaneInfo>();
  fromStream->tableIdentities = fromXml->tableIdentities = {{.id = 1, .name = "Stale"}};
  ASSERT_OK(fromStream->Load(Saved(info)));
  ASSERT_OK(ReadXml(Xml(info), fromXml));
  for (OrvaneInfo* read : {fromStream, fromXml}) {
    EXPECT_EQ(Xml(read), Xml(info));
    EXPECT_TRUE(read->supportsDisconnectedEditing && read->hasArchivedData);
    EXPECT_EQ(read->zDefault, 2.5);
  }
}

TEST(StoredFacts, TheArchivedFlagGoesByTheDocumentVersion) {
  const auto info = Make<OrvaneInfo>();
  info->hasArchivedData = true;
  info->maxRecordCount = 77;
  const auto untold = Saved(info, 8);
  // This stream claims the current version although its body was written under 8. Loading must
  // still succeed, leave the flag false and find the record count of 77.
  Must(untold->PutDocumentVersion(kCurrentDocumentVersion));
  info->initialExtent = nullptr;
  for (const auto& [stream, archived] : {std::pair{Saved(info, 8), false}, {Saved(info, 10), true}, {untold, false}}) {
    const auto read = Make<OrvaneInfo>();
    ASSERT_OK(read->Load(stream));
    EXPECT_EQ(read->hasArchivedData, archived);
    EXPECT_EQ(read->maxRecordCount, 77);
  }
}

}  // namespace
}  // namespace orvane::test
