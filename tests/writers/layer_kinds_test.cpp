#include "writers/json_serializer.h"
#include "writers/published_layers.h"

namespace orvane::test {
namespace {

using testing::HasSubstr;
using testing::Not;

using LayerKinds = PublishedLayers;

TEST_F(LayerKinds, ALayerThatHasEverythingTellsItInThisOrder) {
  const auto plots = db.Create(Class("plots")
                                   .Shapes(GeometryType::Polygon, kTestReference, true, true)
                                   .Measures()
                                   .Text("note", 20)
                                   .FullText()
                                   .SubtypeField("kind")
                                   .Subtype(1, "Dry")
                                   .Tracked()
                                   .History(Registration::BranchVersioned));
  db.EnableAttachments(plots);
  Publish({.properties = {
               {"enableZDefaults", "true"}, {"zDefaultValue", "2"}, {"enableOwnershipBasedAccessControl", "true"}}});
  const Answer layer = service->Ask("layers/0");
  EXPECT_EQ(
      KeysOf(layer.json),
      "currentVersion cimVersion id name type parentLayer defaultVisibility minScale maxScale canScaleSymbols "
      "geometryType description copyrightText editorTrackingInfo ownershipBasedAccessControlForFeatures "
      "syncCanReturnChanges relationships isDataVersioned isDataArchived infoInEstimates isDataBranchVersioned "
      "isDataReplicaTracked isCoGoEnabled modelName supportsRollbackOnFailureParameter archivingInfo "
      "supportsStatistics supportsExceedsLimitStatistics supportsAdvancedQueries supportsValidateSQL "
      "supportsCoordinatesQuantization supportsQuantizationEditMode supportsCalculate supportsASyncCalculate "
      "supportsDatumTransformation advancedQueryCapabilities hasLastEditTime advancedQueryAnalyticCapabilities "
      "advancedEditingCapabilities hasGeometryProperties geometryProperties extent spatialReference drawingInfo hasM "
      "hasZ enableZDefaults zDefault supportsVCSProjection allowUpdateWithoutMValues allowGeometryUpdates "
      "allowTrueCurvesUpdates onlyAllowTrueCurveUpdatesByTrueCurveClients timeInfo hasAttachments "
      "supportsAttachmentsByUploadId supportsAttachmentsResizing supportsApplyEditsWithGlobalIds "
      "supportsOidReservation htmlPopupType objectIdField globalIdField displayField typeIdField subtypeField "
      "defaultSubtypeCode fields geometryField indexes datesInUnknownTimezone dateFieldsTimeReference "
      "preferredTimeReference types templates subtypes maxRecordCount supportedTrueCurvePbfFeatureEncodings "
      "supportedQueryFormats supportedExportFormats capabilities useStandardizedQueries "
      "supportedSpatialRelationships attachmentProperties attachmentFields supportsAppend supportedAppendFormats "
      "standardMaxRecordCount tileMaxRecordCount standardMaxRecordCountNoGeometry maxRecordCountFactor");
  EXPECT_EQ(
      KeysOf(ParseJSON(layer.At("advancedQueryCapabilities"))),
      "supportsPagination supportsQueryWithDistance supportsReturningQueryExtent supportsStatistics "
      "supportsPercentileStatistics supportsHavingClause supportsOrderBy supportsDistinct supportsCountDistinct "
      "supportsAdvancedQueryRelated supportsQueryRelatedPagination supportsCurrentUserQueries supportsFullTextSearch "
      "fullTextSearchCapabilities fullTextSearchableFields supportsQueryAttachments "
      "supportsQueryAttachmentsWithReturnUrl supportsQueryAttachmentOrderByFields supportsQueryWithResultType "
      "supportsReturningGeometryCentroid supportsReturningGeometryEnvelope supportsSqlExpression "
      "supportsQueryWithDatumTransformation supportsLod supportsQueryWithLodSR supportsQueryAnalytic "
      "supportsTrueCurve supportedCurveTypes supportsUseEstimateForExceedsLimit supportsQueryWithCacheHint "
      "supportsMaxRecordCountFactor");
  EXPECT_EQ(layer.At("advancedQueryCapabilities/fullTextSearchableFields"), R"(["note"])");
  EXPECT_EQ(layer.At("zDefault"), "2");
}

TEST_F(LayerKinds, AnnotationDimensionsAndCatalogsHaveNoDrawingTypesOrTemplates) {
  for (const auto& [name, type] : {std::pair("labels", FeatureType::Annotation),
                                   {"widths", FeatureType::Dimension},
                                   {"sheets", FeatureType::Simple}}) {
    Class wanted = Class(name).Polygons();
    wanted.info.featureType = type;
    Insert(db.Create(wanted), {{"shape", Box(0, 0, 1, 1)}});
  }
  Publish({.map = R"({"layers": [{"id": 0, "name": "Labels", "source": "labels"},
                                 {"id": 1, "name": "Widths", "source": "widths"},
                                 {"id": 2, "name": "Sheets", "source": "sheets", "type": "Catalog Layer"}]})"});
  for (const char* layer : {"layers/0", "layers/1", "layers/2"}) {
    const Answer description = service->Ask(layer);
    ASSERT_EQ(description.status, 200) << description.body;
    for (const char* key : {"drawingInfo", "types", "templates"}) EXPECT_EQ(description.At(key), "absent") << layer;
    EXPECT_EQ(service->Ask(layer, "query", R"({"where": "1=1"})").At("features/*/geometry/type"), "Polygon") << layer;
  }
}

TEST_F(LayerKinds, AClassOfTheRendererThatIsNoSubtypeIsNamedByItsValue) {
  db.Create(Class("roads").Lines().Integer("lanes").SubtypeField("kind").Subtype(1, "Street", {{"lanes", 2}}));
  Publish({.map = R"({"layers": [{"id": 0, "name": "Roads", "source": "roads", "renderer": {"type": "uniqueValues",
                        "fields": ["kind"], "classes": [{"value": "1"}, {"value": "9", "label": "Planned"}]}}]})"});
  const Answer layer = service->Ask("layers/0");
  EXPECT_EQ(layer.At("types/*/name"), "Street,9") << layer.body;
  EXPECT_EQ(layer.At("types/*/templates/0/prototype/attributes"), R"({"lanes":2,"kind":1},{"lanes":null,"kind":9})");
}

TEST_F(LayerKinds, AColumnWithADotInItsNameLendsNoDefaultToAnother) {
  const auto file =
      TestGeodatabase::Foreign(ForeignTable("notes", R"("old.state" TEXT DEFAULT 'gone', state TEXT DEFAULT 'new')"));
  EXPECT_EQ(TestService(file).Ask("layers/0").At("templates/0/prototype/attributes"),
            R"({"old.state":"gone","state":"new"})");
}

class Multipatches : public PublishedLayers {
 protected:
  Multipatches() {
    roofs = db.Create(Class("roofs").Shapes(GeometryType::MultiPatch, kTestReference, true));
    Publish();
    const Answer added = service->Ask("layers/0", "addFeatures", R"({"features": [{"attributes": {}, "geometry":
        {"type": "MultiPatch", "coordinates": [[[[0,0,0],[2,0,0],[2,1,5],[0,0,0]]]]}}]})");
    EXPECT_EQ(added.At("addResults/0/success"), "true") << added.body;
  }

  ComPtr<ITable> roofs;
};

TEST_F(Multipatches, OfferTheirOptionsButNoPbf) {
  const Answer layer = service->Ask("layers/0");
  EXPECT_EQ(layer.At("supportedQueryFormats"), "JSON, geoJSON");
  EXPECT_THAT(layer.body, Not(HasSubstr("PbfFeatureEncodings")));
  EXPECT_EQ(layer.At("advancedQueryCapabilities/supportedMultipatchOptions/*"),
            "embedMaterials,xyFootprint,externalizeTextures,stripMaterials,extent,boundingBoxMultipatch");
}

TEST_F(Multipatches, AnAnswerNamesTheTypeThatItsShapesHave) {
  for (const auto& [option, type] : {std::pair<String, String>("embedMaterials", "MultiPatch"),
                                     {"xyFootprint", "Polygon"},
                                     {"extent", "Polygon"},
                                     {"boundingBoxMultipatch", "MultiPatch"}}) {
    const Answer answer =
        service->Ask("layers/0", "query", R"({"where": "1=1", "multipatchOption": ")" + option + "\"}");
    EXPECT_EQ(answer.At("geometryType"), "kelvoGeometry" + type) << answer.body;
    EXPECT_EQ(answer.At("features/0/geometry/type"), type) << answer.body;
  }
}

TEST_F(Multipatches, EditedRowsAreNeverFlattened) {
  const ComPtr<IRow> row = roofs->GetRow(1);
  JSONWriter writer;
  writer.StartObject();
  JSONSerializerZRN serializer(writer, Layer(),
                               {.shapes = {.returnZ = true, .multipatchOption = MultipatchOption::XyFootprint}});
  serializer.WriteEditedRows("adds", std::vector{row}, {});
  writer.EndObject();
  EXPECT_EQ(JsonAt(ParseJSON(Finished(writer)), "adds/0/geometry/type"), "MultiPatch");
}

}  // namespace
}  // namespace orvane::test
