#include "host/environment.h"
#include "support/geodatabase.h"
#include "writers/attachments.h"
#include "writers/domains.h"
#include "writers/layer_lists.h"
#include "writers/published_layers.h"

namespace orvane::test {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr int32_t kFields = 0, kWells = 1, kOwners = 2;

class Descriptions : public PublishedLayers {
 protected:
  Descriptions() {
    const DomainPtr crops = Codes("crops", {{"rye", "Rye"}, {"oats", "Oats"}});
    const auto fields = db.Create(Class("fields")
                                      .Polygons()
                                      .Measures()
                                      .Text("crop", 10, crops)
                                      .Integer("yield")
                                      .Integer("secret", Range("secrets", 0, 9))
                                      .SubtypeField("kind")
                                      .Subtype(1, "Dry", {{"secret", 7}}, {{"yield", Range("dryYields", 0, 5)}})
                                      .Subtype(2, "Wet")
                                      .Tracked()
                                      .History(Registration::BranchVersioned));
    const auto wells = db.Create(Class("wells")
                                     .Shapes(GeometryType::Point, kTestReference, true)
                                     .Add("dug", FieldType::DateOnly)
                                     .Default(Variant::FromDate(25570.0)));
    const auto owners = db.Create(Class("owners").Text("name").Text("likes", 10, crops).Integer("well"));
    db.Relate("well_owners", wells, owners, "well");
    db.EnableAttachments(wells);
    Publish({.map = R"({"maxRecordCount": 100, "timeZone": "Europe/Berlin", "layers": [
                {"id": 9, "name": "All", "type": "Group Layer", "layers": [
                  {"id": 0, "name": "Fields", "source": "fields", "definition": "yield > 0",
                   "fields": [{"name": "secret", "visible": false}],
                   "renderer": {"type": "uniqueValues", "fields": ["kind"], "classes": [
                     {"value": "1", "label": "Dry"}, {"value": "2", "label": "Wet"}]}}]},
                {"id": 1, "name": "Wells", "source": "wells"}],
                "tables": [{"id": 2, "name": "Owners", "source": "owners"}]})"});
    Must(CreatePropertySet(environment.Out()));
    Must(environment->SetProperty("RequestContextURL", "http://localhost"));
    Must(environment->SetProperty(kServiceNameKey, "farm"));
    request.emplace(environment);
  }

  ComPtr<IJSONObject> Describe(int32_t id) {
    const ComPtr<IJSONObject> ofMap = service->Service().map.server->DescribeLayer(id);
    return QueryJSONLayer(service->Service(), Layer(id), ofMap, options);
  }

  ComPtr<IJSONObject> Attachments(const std::vector<Attachment>& infos, const AttachmentAnswerOptions& wanted) {
    JSONWriter writer;
    WriteQueryAttachmentsResult(Layer(kWells), infos, wanted, writer);
    lastAnswer = Finished(writer);
    return ParseJSON(lastAnswer);
  }

  DescriptionOptions options = {.capabilities = "Update,Query", .maxRecordCount = 50};
  ComPtr<IPropertySet> environment;
  std::optional<RequestScope> request;
  String lastAnswer;
};

TEST_F(Descriptions, ATableHasNothingAboutShapes) {
  EXPECT_EQ(
      KeysOf(Describe(kOwners)),
      "currentVersion cimVersion id name type description copyrightText syncCanReturnChanges relationships "
      "isDataVersioned isDataArchived infoInEstimates isDataBranchVersioned isDataReplicaTracked isCoGoEnabled "
      "modelName supportsRollbackOnFailureParameter archivingInfo supportsStatistics supportsExceedsLimitStatistics "
      "supportsAdvancedQueries supportsValidateSQL supportsCoordinatesQuantization supportsCalculate "
      "supportsASyncCalculate advancedQueryCapabilities hasLastEditTime advancedQueryAnalyticCapabilities "
      "advancedEditingCapabilities timeInfo hasAttachments supportsApplyEditsWithGlobalIds htmlPopupType "
      "objectIdField globalIdField displayField typeIdField subtypeField fields indexes datesInUnknownTimezone "
      "dateFieldsTimeReference preferredTimeReference types templates maxRecordCount "
      "supportedTrueCurvePbfFeatureEncodings supportedQueryFormats supportedExportFormats capabilities "
      "useStandardizedQueries supportsAppend supportedAppendFormats");
}

TEST_F(Descriptions, MembersFollowTheLayer) {
  constexpr struct {
    int32_t id;
    const char *path, *value;
  } kCases[] = {
      {kFields, "parentLayer/name", "All"},
      {kWells, "parentLayer", "null"},
      {kFields, "geometryType", "kelvoGeometryPolygon"},
      {kFields, "capabilities", "Query,Update,ChangeTracking"},
      {kWells, "capabilities", "Query,Update"},
      {kFields, "isDataBranchVersioned", "true"},
      {kFields, "archivingInfo/supportsQueryWithHistoricMoment", "true"},
      {kWells, "archivingInfo", R"({"supportsQueryWithHistoricMoment":false,"startArchivingMoment":-1})"},
      {kFields, "editorTrackingInfo/creatorField", "creator"},
      {kWells, "editorTrackingInfo", "absent"},
      {kFields, "geometryProperties",
       R"({"shapeAreaFieldName":"shape_area","shapeLengthFieldName":"shape_length","units":"kelvoMeters"})"},
      {kFields, "advancedQueryCapabilities/supportsTrueCurve", "true"},
      {kWells, "advancedQueryCapabilities/supportsTrueCurve", "absent"},
      {kWells, "advancedQueryCapabilities/supportsReturningGeometryEnvelope", "false"},
      {kWells, "advancedQueryCapabilities/supportsLod", "false"},
      {kWells, "advancedQueryAnalyticCapabilities/supportsAsync", "true"},
      {kWells, "infoInEstimates", R"(["extent","count"])"},
      {kOwners, "infoInEstimates", R"(["count"])"},
      {kWells, "enableZDefaults", "false"},
      {kWells, "zDefault", "absent"},
      {kFields, "enableZDefaults", "absent"},
      {kFields, "drawingInfo/renderer/type", "uniqueValues"},
      {kFields, "dateFieldsTimeReference/timeZoneIANA", "Europe/Berlin"},
      {kWells, "geometryField/editable", "true"},
      {kWells, "relationships/0/relatedTableId", "2"},
      {kOwners, "relationships/0/role", "kelvoRelRoleDestination"},
      {kOwners, "relationships/0/keyField", "well"},
      {kOwners, "relationships/0/relationshipTableId", "absent"},
      {kFields, "types/*/name", "Dry,Wet"},
      {kFields, "types/0/domains/crop", R"({"type":"inherited"})"},
      {kFields, "types/0/domains/yield/range", "[0,5]"},
      {kFields, "types/1/templates/0/prototype/attributes/kind", "2"},
      {kFields, "templates", "[]"},
      {kWells, "templates/0/prototype/attributes/dug", "1970-01-02"},
      {kWells, "templates/0/drawingTool", "kelvoFeatureEditToolPoint"},
      {kFields, "subtypes/*/code", "1,2"},
      {kWells, "subtypes", "absent"},
      {kWells, "attachmentProperties/*/name", "id,globalId,name,size,contentType,keywords,exifInfo"},
      {kWells, "attachmentProperties/6/isEnabled", "false"},
      {kWells, "attachmentFields/*/name", "attachment_id,global_id,name,size,content_type,keywords"},
      {kFields, "attachmentProperties", "absent"},
  };
  for (const auto& [id, path, value] : kCases) EXPECT_EQ(JsonAt(Describe(id), path), value) << id << ": " << path;
}

TEST_F(Descriptions, AHiddenFieldIsNowhere) { EXPECT_THAT(Describe(kFields)->ToText(), Not(HasSubstr("secret"))); }

TEST_F(Descriptions, TypeIdsReadAsTheirFieldsValuesDo) {
  Publish({.map = R"({"layers": [{"id": 1, "name": "Wells", "source": "wells", "renderer": {
              "type": "uniqueValues", "fields": ["dug"], "classes": [{"value": "2024-05-01"}]}}]})"});
  const ComPtr<IJSONObject> json = Describe(kWells);
  EXPECT_EQ(JsonAt(json, "types/0/id"), "2024-05-01");
  EXPECT_EQ(JsonAt(json, "types/0/templates/0/prototype/attributes/dug"), "2024-05-01");
}

TEST_F(Descriptions, DomainsMayBeOnlyNamed) {
  options.domainNamesOnly = true;
  const ComPtr<IJSONObject> json = Describe(kFields);
  EXPECT_THAT(JsonAt(json, "fields/*/domain"), HasSubstr(R"({"name":"crops"})"));
  EXPECT_EQ(JsonAt(json, "types/0/domains/crop"), R"({"name":"crops"})");
  EXPECT_EQ(JsonAt(json, "types/0/domains/yield"), R"({"name":"dryYields"})");
  EXPECT_EQ(JsonAt(json, "subtypes/0/domains/yield"), R"({"name":"dryYields"})");
}

TEST_F(Descriptions, AReplicaGetsTheDefinitionButNoMeasuresOrZones) {
  EXPECT_THAT(KeysOf(Describe(kFields)), Not(HasSubstr("definitionQuery")));
  EXPECT_THAT(JsonAt(Describe(kFields), "fields/*/name"), HasSubstr("shape_area"));
  EXPECT_THAT(JsonAt(Describe(kWells), "relationships/0/catalogID"), StartsWith("{"));
  options.forReplica = true;
  const ComPtr<IJSONObject> json = Describe(kFields);
  EXPECT_THAT(KeysOf(json), AllOf(HasSubstr("name definitionQuery type"), Not(HasSubstr("TimeReference")),
                                  Not(HasSubstr("eometryProperties"))));
  EXPECT_THAT(JsonAt(json, "fields/*/name"), Not(HasSubstr("shape_")));
  EXPECT_EQ(JsonAt(Describe(kWells), "relationships/0/catalogID"), "absent");
}

TEST_F(Descriptions, TheListHoldsWhatIsPublishedWithTheMapsLimits) {
  const auto [layers, tables] = service->Service().map.server->DescribeLayers();
  const ComPtr<IJSONObject> json = MakeJSONObject();
  json->Put("layers", WriteLayersAndTables(service->Service(), layers, tables, options));
  WriteServiceRelationships(service->Service(), json);
  EXPECT_EQ(JsonAt(json, "layers/*/id"), "0,1,2");
  EXPECT_EQ(JsonAt(json, "layers/*/maxRecordCount"), "100,100,100");
  EXPECT_THAT(JsonAt(json, "layers/1"),
              EndsWith(R"("standardMaxRecordCount":200,"tileMaxRecordCount":400,)"
                       R"("standardMaxRecordCountNoGeometry":200,"maxRecordCountFactor":1})"));
  EXPECT_EQ(JsonAt(json, "layers/2/standardMaxRecordCountNoGeometry"), "absent");
  EXPECT_EQ(JsonAt(json, "relationships/*/name"), "well_owners");
}

TEST_F(Descriptions, EachDomainOfAPublishedFieldIsWrittenOnce) {
  const ComPtr<IJSONObject> json = MakeJSONObject();
  const ComPtr<IJSONArray> domains = json->AddArray("domains");
  std::set<String> written;
  for (const int32_t id : {kFields, kOwners}) WriteDomains(Layer(id), written, domains);
  EXPECT_EQ(JsonAt(json, "domains/*/name"), "crops,dryYields");
}

TEST_F(Descriptions, AttachmentsAreGroupedByTheirParents) {
  const std::vector<Attachment> infos = {
      {.id = 5,
       .parentId = 1,
       .size = 3,
       .name = "a.png",
       .contentType = "image/png",
       .keywords = "k",
       .exifInfo = "[1]"},
      {.id = 6, .parentId = 1, .keywords = "other", .exifInfo = "broken"},
      {.id = 7, .parentId = 2, .keywords = "k"},
      {.id = 8, .parentId = 1, .keywords = "third"},
  };
  ComPtr<IJSONObject> json = Attachments(infos, {.returnUrl = true, .returnMetadata = true});
  EXPECT_EQ(JsonAt(json, "fields/*/name"), "object_id,global_id");
  EXPECT_EQ(JsonAt(json, "attachmentGroups/*/parentObjectId"), "1,2,1");
  EXPECT_THAT(
      lastAnswer,
      HasSubstr(R"({"id":5,"attachment_id":5,"globalId":"","global_id":"","name":"a.png",)"
                R"("contentType":"image/png","content_type":"image/png","size":3,"keywords":"k","exifInfo":[1],)"
                R"("exif_info":[1],"url":)"
                R"("http://localhost/rest/services/farm/Orvane/1/1/attachments/5"})"));
  EXPECT_EQ(JsonAt(json, "attachmentGroups/0/attachmentInfos/1/exifInfo"), "absent");

  json = Attachments(infos, {.returnDistinctKeywords = true});
  EXPECT_EQ(JsonAt(json, "attachmentGroups/*/parentObjectId"), "1,1");
  EXPECT_THAT(lastAnswer, AllOf(Not(HasSubstr("url")), Not(HasSubstr("exif"))));
  EXPECT_EQ(JsonAt(Attachments({}, {}), "attachmentGroups"), "[]");
}

}  // namespace
}  // namespace orvane::test
