/*
 * Builds the JSON description of one layer or table from lists of rows, where a row names a
 * member, the condition under which it appears and the function that writes it. QueryJSONLayer
 * gathers service, layer, table, map description and options into one Described, and WriteMembers
 * applies kDescription to it. Nested objects have row lists of their own, which ObjectOf brings
 * in. Values come from the layer and its table, or from the map's JSON, often with a default for
 * when the map is silent. WriteMaxRecordCounts is a separate step that works on a finished
 * description.
 */
#include "writers/layer_description.h"

#include "geodatabase/dates.h"
#include "geodatabase/history.h"
#include "geodatabase/work.h"
#include "host/environment.h"
#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/description_members.h"
#include "layer/editor_tracking.h"
#include "layer/full_text.h"
#include "layer/membership.h"
#include "layer/versioning.h"
#include "module/service_capabilities.h"
#include "service/graphic_orvane.h"
#include "writers/description_pieces.h"
#include "writers/feature_options.h"
#include "writers/system_layer_description.h"

namespace orvane {

namespace {

using namespace members;
using D = const Described&;
using Rows = std::vector<MemberRow>;

bool IsLayer(D d) { return !d.layer.IsTable(); }
bool IsMultipatch(D d) { return d.layer.geometry.geometryType == GeometryType::MultiPatch; }
bool HasZ(D d) { return d.layer.geometry.hasZ; }
bool HasM(D d) { return d.layer.geometry.hasM; }
bool HasZDefault(D d) { return d.layer.settings.zDefault.has_value(); }
bool HasAttachments(D d) { return d.layer.attachments.hasAttachments; }
// Both halves matter: a negative `subtypeField` means there is no such field, and a field without
// any subtypes is treated as none. SubtypeField relies on this test before it uses the index.
bool HasSubtypes(D d) { return d.table->subtypeField >= 0 && !d.table->subtypes.empty(); }
bool HasTypesAndTemplates(D d) { return d.layer.types.typesAndTemplatesNeeded; }
// DrawingInfo dereferences `layerDrawingDescription` without a test of its own, so this condition
// has to stay on its row.
bool HasDrawingInfo(D d) { return IsLayer(d) && d.layer.description.layerDrawingDescription; }
bool HasModelName(D d) { return !d.layer.description.modelName.empty(); }
bool HasArea(D d) { return !d.layer.fields.areaFieldName.empty(); }
bool HasLength(D d) { return !d.layer.fields.lengthFieldName.empty(); }
// One of the two measures is enough for the object; kGeometryProperties then leaves out the name
// that is missing.
bool HasGeometryProperties(D d) { return IsForClients(d) && (HasArea(d) || HasLength(d)); }
// Anything but an array under "lodInfos", null included, counts as no levels of detail.
bool HasLevelsOfDetail(D d) { return d.map->Kind("lodInfos") == JSONKind::array; }
bool IsTracked(D d) { return d.layer.tracking.editorTrackingInfo.enabled; }
bool HasOwnership(D d) { return d.layer.tracking.ownershipBasedAccessControl.enabled; }
bool IsNoReplica(D d) { return !d.options.forReplica; }
// The definition goes only into a replica's description; an ordinary client is not shown it, even
// when the layer has one.
bool ShowsDefinition(D d) { return d.options.forReplica && !d.layer.source.definitionExpression.empty(); }
bool CanScaleSymbols(D d) { return Member<bool>(d.map, "canScaleSymbols").value_or(false); }
// Decides both the list of PBF curve encodings and the text of "supportedQueryFormats", so the two
// members agree. PBF is withheld while publishing and for multipatch layers.
bool OffersPbf(D d) { return !CurrentDeployment().publishing && !IsMultipatch(d); }
// Caching must be enabled for the layer and a last edit time must be known; either one alone
// leaves the cache members false.
bool IsCached(D d) { return IsResponseCachingEnabledForLayer(d.service, d.layer.id) && HasLastEditTime(d); }

// Only lines and polygons get the curve members; for other types they are left out, not written as
// false.
bool MayHaveCurves(D d) {
  const GeometryType type = d.layer.geometry.geometryType;
  return type == GeometryType::Polyline || type == GeometryType::Polygon;
}

// Relies on the order of JSONKind: only kinds that sort above null count as present, so an
// explicit null fails. The key is captured as a view, so its text must live as long as the row
// lists; literals do.
MemberRow::Condition MapHas(std::string_view key) {
  return [key](D d) { return d.map->Kind(key) > JSONKind::null; };
}

// A missing value is read as 0 and fails like a real 0. An "effectiveMinScale" of 0 is therefore
// left out, while 5000 is copied from the map. Tables fail whatever the map says.
MemberRow::Condition IsPositiveInMap(std::string_view key) {
  return [key](D d) { return IsLayer(d) && Member<double>(d.map, key).value_or(0) > 0; };
}

// The map's type wins; the layer's own type name only fills in when the map gives none.
String TypeName(D d) { return Member<String>(d.map, c_type).value_or(d.layer.description.layerTypeName); }

// Without subtypes the member is still written, as an empty text. The test must come first, since
// a negative `subtypeField` is no valid index.
String SubtypeField(D d) { return HasSubtypes(d) ? d.table->fields[d.table->subtypeField].name : ""; }

// Has three outcomes: true, false, or empty when the map does not say. The functions below depend
// on telling false from empty.
std::optional<bool> MapQueryCapability(D d, std::string_view key) {
  return Member<bool>(ObjectIn(d.map, "advancedQueryCapabilities"), key);
}

// Asks whether the map has an opinion, not which one. If the map says false,
// "supportsQueryAnalytic" is written as false; if it says nothing, the member is left out.
bool MapKnowsAnalytics(D d) { return MapQueryCapability(d, "supportsQueryAnalytic").has_value(); }
bool SupportsAnalytics(D d) { return MapQueryCapability(d, "supportsQueryAnalytic").value_or(false); }
bool SupportsSqlExpression(D d) { return MapQueryCapability(d, "supportsSqlExpression").value_or(false); }

String Capabilities(D d) {
  ServiceCapabilities capabilities(d.options.capabilities);
  // The registration type can add change tracking but never takes away what the request's
  // capabilities already hold. It is set before the choice below, so both the writable and the
  // reading form start from it.
  capabilities.changeTracking |= RecordsEditMoments(d.layer.versioning.registrationType);
  // Writing needs an editable table and also a workspace that offers IUnitOfWork; if either is
  // lacking, only the reading form is passed on.
  const bool isWritable = d.table->editable && query<IUnitOfWork>(d.layer.source.workspace);
  return CapabilitiesOfMember(d.layer, isWritable ? capabilities : capabilities.ForReading()).ToString();
}

// Brings the helper into the form a row's writer must have; the description itself plays no part
// in it.
void CurrentVersion(D, std::string_view key, IJSONObject* json) { AddRESTCurrentVersion(json, key); }

// The row's key is not handed on, because the helper takes only the JSON and the layer.
void SearchableFields(D d, std::string_view, IJSONObject* json) { AddFullTextSearchableFields(json, d.layer); }

// Its row has no condition, so the test for a missing object happens here: when the map has none,
// nothing is written, not even null.
void AnalyticCapabilities(D d, std::string_view key, IJSONObject* json) {
  const auto capabilities = Member<ComPtr<IJSONObject>>(d.map, key);
  if (!capabilities) return;
  (*capabilities)->Put("supportsAsync", SupportsAnalytics(d));
  // This is the map's own object and not a copy, so the "supportsAsync" set above also shows up in
  // the caller's map description.
  json->Put(key, *capabilities);
}

void DrawingInfo(D d, std::string_view key, IJSONObject* json) {
  // A drawing from the map takes precedence; the layer's renderer is only used when the map
  // supplies none.
  if (FromMap(d, key, json)) return;
  const Renderer& renderer = d.layer.description.layerDrawingDescription->Value();
  // Only a single-symbol renderer is written out here. For another kind the member stays, with an
  // explicit null, so clients still find the key.
  if (renderer.kind != Renderer::Kind::Single) return json->Put(key, nullptr);
  const ComPtr<IJSONObject> info = MakeJSONObject(), written = MakeJSONObject();
  renderer.WriteJSON(written);
  info->Put("renderer", written);
  json->Put(key, info);
}

// The count needs no test, since the row that uses this already requires CanEstimateCount. A layer
// that can estimate both gets extent first, then count.
void WriteEstimates(D d, IJSONArray* estimates) {
  if (CanEstimateExtent(d)) estimates->Put(c_extent);
  estimates->Put("count");
}

void WriteMultipatchOptions(D, IJSONArray* options) {
  for (const CodeText& option : multipatchOptions) options->Put(option.text);
}

void WriteSpatialRelationships(D, IJSONArray* relations) {
  using enum SpatialRelation;
  // The list is fixed and does not depend on the layer; clients receive the relations in this
  // order.
  for (const SpatialRelation relation :
       {Intersects, EnvelopeIntersects, Contains, Within, Touches, Overlaps, Crosses}) {
    relations->Put(TypeText(relation));
  }
}

// clang-format off
const Rows kEditorTracking = {
    {"creationDateField", Always, Is([](D d) { return d.layer.tracking.editorTrackingInfo.created; })},
    {"creatorField", Always, Is([](D d) { return d.layer.tracking.editorTrackingInfo.creator; })},
    {"editDateField", Always, Is([](D d) { return d.layer.tracking.editorTrackingInfo.edited; })},
    {"editorField", Always, Is([](D d) { return d.layer.tracking.editorTrackingInfo.editor; })},
    {"isTimeInUTC", Always, Is([](D d) { return d.layer.tracking.editorTrackingInfo.utc; })},
    {"timeReference", [](D d) { return d.layer.time.dateFieldsTimeReference != nullptr; },
     Is([](D d) { return TimeReferenceJSON(d.layer.time.dateFieldsTimeReference); })},
};

// Used only when ownership-based access is enabled, so a layer without it has no such object
// rather than one that permits everything.
const Rows kOwnership = {
    {"allowOthersToDelete", Always, Is(AllowOthersToDelete)},
    {"allowOthersToUpdate", Always, Is(AllowOthersToUpdate)},
    {"allowOthersToQuery", Always, Is(AllowOthersToQuery)},
};

// The row that uses this has no condition. A layer that is not archived gets the object too, with
// "supportsQueryWithHistoricMoment" false.
const Rows kArchiving = {
    {"supportsQueryWithHistoricMoment", Always, Is(IsArchived)},
    {"startArchivingMoment", Always, Is([](D d) { return d.layer.versioning.startArchivingMoment; })},
};

// Must stay above kQueryCapabilities, which passes it to ObjectOf while being initialised.
// Constants of this kind are set up from top to bottom within a file, and the same holds for the
// other nested lists and kDescription.
const Rows kFullTextSearch = {
    {"supportsSearchOperator", Always, Is(true)},
    {"supportsOperator", Always, Is(false)},
    {"supportsSqlExpressionInFullText", Always, Is(true)},
};

// A condition and a computed value give different answers. Without attachments
// "supportsQueryAttachments" is absent, whereas without levels of detail "supportsLod" is present
// and false. Choose between the two forms on purpose when adding a row, because a client can tell
// them apart.
const Rows kQueryCapabilities = {
    {"supportsPagination", Always, Is(true)},
    {"supportsQueryWithDistance", Always, Is(true)},
    {"supportsReturningQueryExtent", Always, Is(true)},
    {"supportsStatistics", Always, Is(true)},
    {"supportsPercentileStatistics", Always, Is(true)},
    {"supportsHavingClause", Always, Is(true)},
    {"supportsOrderBy", Always, Is(true)},
    {"supportsDistinct", Always, Is(true)},
    {"supportsCountDistinct", Always, Is(true)},
    {"supportsAdvancedQueryRelated", Always, Is(true)},
    {"supportsQueryRelatedPagination", Always, Is(true)},
    {"supportsCurrentUserQueries", Always, Is(true)},
    {"supportsFullTextSearch", Always, Is(IsFullTextIndexSupported)},
    {"fullTextSearchCapabilities", IsFullTextIndexSupported, ObjectOf(kFullTextSearch)},
    {"fullTextSearchableFields", IsFullTextIndexSupported, SearchableFields},
    {"supportsQueryAttachments", HasAttachments, Is(true)},
    {"supportsQueryAttachmentsWithReturnUrl", HasAttachments, Is(true)},
    {"supportsQueryAttachmentOrderByFields", HasAttachments, Is(true)},
    {"supportsQueryWithResultType", Always, Is(true)},
    {"supportsReturningGeometryCentroid", Always, Is(SupportsReturningGeometryCentroid)},
    {"supportsReturningGeometryEnvelope", Always, Is(SupportsReturningGeometryEnvelope)},
    {"supportsSqlExpression", MapHas("advancedQueryCapabilities"), Is(SupportsSqlExpression)},
    {"supportedMultipatchOptions", IsMultipatch, ArrayOf(WriteMultipatchOptions)},
    {"supportsQueryWithDatumTransformation", IsLayer, Is(true)},
    {"supportsLod", Always, Is(HasLevelsOfDetail)},
    {"supportsQueryWithLodSR", Always, Is(HasLevelsOfDetail)},
    {"supportsQueryAnalytic", MapKnowsAnalytics, Is(SupportsAnalytics)},
    {"supportsTrueCurve", MayHaveCurves, Is(true)},
    {"supportedCurveTypes", MayHaveCurves, AddedBy(AddSupportedCurveTypes)},
    {"supportsUseEstimateForExceedsLimit", Always,
     Is([](D d) { return d.service.settings.useEstimateForExceedsLimit; })},
    {"supportsQueryWithCacheHint", Always, Is(IsCached)},
    {"supportsMaxRecordCountFactor", Always, Is(IsCached)},
};

// These rows have no conditions and look at no layer setting in this list, so a read-only layer
// gets the object as well. What may be done with a given layer is stated by the "capabilities"
// member instead.
const Rows kEditingCapabilities = {
    {"supportedSqlFormatsInCalculate", Always, Texts({"standard"})},
    {"supportsAsyncApplyEdits", Always, Is(true)},
    {"supportsApplyEditsbyUploadID", Always, Is(true)},
    {"supportedApplyEditsUploadIDFormats", Always, Is("JSON,PBF")},
    {"supportsDivideCombineGroupedObjects", Always, Is(true)},
    {"supportsDeleteAssociations", Always, Is(true)},
    {"supportsSessionBased...", Always, AddedBy(AddSessionBasedEditCapabilities)},
};

// Reached only under HasGeometryProperties, so at least one of the two names is there. The unit
// comes from the layer's spatial reference, not from the measure fields.
const Rows kGeometryProperties = {
    {"shapeAreaFieldName", HasArea, Is([](D d) { return d.layer.fields.areaFieldName; })},
    {"shapeLengthFieldName", HasLength, Is([](D d) { return d.layer.fields.lengthFieldName; })},
    {"units", Always, Is([](D d) { return TextOf(units, LookupUnitCode(d.layer.geometry.spatialReference)); })},
};

// In the order in which clients get them.
const Rows kDescription = {
    {"currentVersion", Always, CurrentVersion},
    {"cimVersion", Always, FromMapOr(nullptr)},
    {"id", Always, Is([](D d) { return d.layer.id; })},
    {"name", Always, Is([](D d) { return Member<String>(d.map, c_name).value_or(d.layer.name); })},
    {"definitionQuery", ShowsDefinition, Is([](D d) { return d.layer.source.definitionExpression; })},
    {"type", Always, Is(TypeName)},
    {"parentLayer", IsLayer, FromMapOr(nullptr)},
    {"subLayerIds", IsLayer, FromMap},
    {"defaultVisibility", IsLayer, FromMapOr(false)},
    {"minScale", IsLayer, FromMapOr(0)},
    {"maxScale", IsLayer, FromMapOr(0)},
    {"canScaleSymbols", Both(IsLayer, MapHas("id")), Is(CanScaleSymbols)},
    {"referenceScale", Both(IsLayer, CanScaleSymbols), FromMap},
    {"geometryType", IsLayer, Is([](D d) { return TypeText(d.layer.geometry.geometryType); })},
    {"description", Always, FromMapOr("")},
    {"copyrightText", Always, FromMapOr("")},
    {"editorTrackingInfo", IsTracked, ObjectOf(kEditorTracking)},
    {"ownershipBasedAccessControlForFeatures", HasOwnership, ObjectOf(kOwnership)},
    {"syncCanReturnChanges", Always, Is([](D d) { return d.layer.versioning.syncCanReturnChanges; })},
    {"relationships", Always, ArrayOf(WriteLayerRelationships)},
    {"isDataVersioned", Always, Is(IsVersioned)},
    {"isDataArchived", Always, Is(IsArchived)},
    {"infoInEstimates", CanEstimateCount, ArrayOf(WriteEstimates)},
    {"isDataBranchVersioned", Always, Is(IsBranched)},
    {"isDataReplicaTracked", Always, Is([](D d) { return IsChangeTracked(*d.table); })},
    {"isCoGoEnabled", Always, Is([](D d) { return d.layer.description.coGoEnabled; })},
    {"modelName", HasModelName, Is([](D d) { return d.layer.description.modelName; })},
    {"supportsRollbackOnFailureParameter", Always,
     Is([](D d) { return d.layer.versioning.supportsRollbackOnFailureParameter; })},
    {"archivingInfo", Always, ObjectOf(kArchiving)},
    {"supportsStatistics", Always, Is(true)},
    {"supportsExceedsLimitStatistics", Always, Is(true)},
    {"supportsAdvancedQueries", Always, Is(true)},
    {"supportsValidateSQL", Always, Is(true)},
    {"supportsCoordinatesQuantization", Always, Is(SupportsCoordinatesQuantization)},
    {"supportsQuantizationEditMode", SupportsCoordinatesQuantization, Is(true)},
    {"supportsCalculate", Always, Is(SupportsCalculate)},
    {"supportsASyncCalculate", Always, Is(SupportsCalculate)},
    {"lodInfos", Always, FromMap},
    {"supportsDatumTransformation", IsLayer, Is(true)},
    {"advancedQueryCapabilities", Always, ObjectOf(kQueryCapabilities)},
    {"hasLastEditTime", Always, Is(HasLastEditTime)},
    {"advancedQueryAnalyticCapabilities", Always, AnalyticCapabilities},
    {"advancedEditingCapabilities", Always, ObjectOf(kEditingCapabilities)},
    {"hasGeometryProperties", HasGeometryProperties, Is(true)},
    {"geometryProperties", HasGeometryProperties, ObjectOf(kGeometryProperties)},
    {"hasMetadata", Always, FromMap},
    {"extent", IsLayer, FromMapOr(nullptr)},
    {"spatialReference", IsLayer, FromMap},
    {"heightModelInfo", IsLayer, FromMap},
    {"sourceSpatialReference", IsLayer, FromMap},
    {"sourceHeightModelInfo", IsLayer, FromMap},
    {"effectiveMinScale", IsPositiveInMap("effectiveMinScale"), FromMap},
    {"effectiveMaxScale", IsPositiveInMap("effectiveMaxScale"), FromMap},
    {"drawingInfo", HasDrawingInfo, DrawingInfo},
    {"hasM", IsLayer, Is(HasM)},
    {"hasZ", IsLayer, Is(HasZ)},
    {"enableZDefaults", HasZ, Is(HasZDefault)},
    {"zDefault", Both(HasZ, HasZDefault), Is([](D d) { return *d.layer.settings.zDefault; })},
    {"supportsVCSProjection", HasZ, Is(true)},
    {"allowUpdateWithoutMValues", HasM, Is([](D d) { return d.layer.settings.allowUpdateWithoutMValues; })},
    {"allowGeometryUpdates", IsLayer, Is([](D d) { return d.layer.settings.allowGeometryUpdates; })},
    {"allowTrueCurvesUpdates", IsLayer, Is([](D d) { return d.layer.settings.allowTrueCurveUpdates; })},
    {"onlyAllowTrueCurveUpdatesByTrueCurveClients", IsLayer,
     Is([](D d) { return d.layer.settings.onlyAllowTrueCurveUpdatesByTrueCurveClients; })},
    {"timeInfo", Always, FromMapOr(nullptr)},
    {"hasAttachments", Always, Is(HasAttachments)},
    {"supportsAttachmentsByUploadId", HasAttachments, Is(true)},
    {"supportsAttachmentsResizing", HasAttachments, Is(true)},
    {"supportsApplyEditsWithGlobalIds", Always,
     Is([](D d) { return d.layer.versioning.supportsApplyEditsWithGlobalIds; })},
    {"supportsOidReservation", [](D d) { return d.layer.versioning.supportsOidReservation; }, Is(true)},
    {"htmlPopupType", Always, FromMapOr("")},
    {"objectIdField", Always, Is([](D d) { return d.layer.fields.oidPropName; })},
    {"globalIdField", Always, Is([](D d) { return d.layer.fields.globalIdPropName; })},
    {"displayField", Always, Is([](D d) { return d.layer.description.displayPropName; })},
    {"displayFieldExpressionInfo", Always, FromMap},
    {"typeIdField", Always, Is([](D d) { return d.layer.types.typeIdPropName; })},
    {"subtypeField", Always, Is(SubtypeField)},
    {"defaultSubtypeCode", HasSubtypes, Is([](D d) { return d.table->defaultSubtype; })},
    {"orientedImageryInfo", Always, FromMap},
    {"fields", Always, ArrayOf(WriteLayerFields)},
    {"geometryField", IsLayer, ObjectOf(WriteGeometryField)},
    {"indexes", Always, FromMap},
    {"datesInUnknownTimezone", Always, Is([](D d) { return d.layer.time.isTimeReferenceUnknown; })},
    {"dateFieldsTimeReference", IsNoReplica,
     Is([](D d) { return TimeReferenceJSON(d.layer.time.dateFieldsTimeReference); })},
    {"preferredTimeReference", IsNoReplica,
     Is([](D d) { return TimeReferenceJSON(d.layer.time.preferredTimeReference); })},
    {"types", HasTypesAndTemplates, ArrayOf(WriteTypes)},
    {"templates", HasTypesAndTemplates, ArrayOf(WriteTemplates)},
    {"subtypes", HasSubtypes, ArrayOf(WriteSubtypes)},
    {"maxRecordCount", Always, Is([](D d) { return d.options.maxRecordCount; })},
    {"supportedTrueCurvePbfFeatureEncodings", OffersPbf, AddedBy(AddSupportedTrueCurvePbfFeatureEncodings)},
    {"supportedQueryFormats", Always, Is([](D d) { return OffersPbf(d) ? "JSON, geoJSON, PBF" : "JSON, geoJSON"; })},
    {"supportedExportFormats", Always, AddedBy(AddSupportedExportFormats)},
    {"capabilities", Always, Is(Capabilities)},
    {"useStandardizedQueries", Always, FromMap},
    {"supportedSpatialRelationships", IsLayer, ArrayOf(WriteSpatialRelationships)},
    {"attachmentProperties", HasAttachments, ArrayOf(WriteAttachmentProperties)},
    {"attachmentFields", HasAttachments, ArrayOf(WriteAttachmentFields)},
    {"infoFor3D", Always, FromMap},
    {"supportsAppend", Always, Is(true)},
    {"supportedAppendFormats", Always, Is("FILEGDB,PBF,CSV")},
};
// clang-format on

struct LimitRow {
  std::string_view key;
  // Passed as it is to the map server's GetMaxRecordCount, which answers with the limit for that
  // kind of result.
  int32_t resultType;
  // The limit of a feature layer's answers without shapes; a table has no second one.
  bool withoutGeometry = false;
};

// The last row asks for the same kStandardResult as the second, so both keys carry the same limit;
// the separate key exists only for layers that have shapes.
constexpr LimitRow kRecordLimits[] = {
    {"maxRecordCount", kPlainResult},
    {"standardMaxRecordCount", kStandardResult},
    {"tileMaxRecordCount", kTileResult},
    {"standardMaxRecordCountNoGeometry", kStandardResult, true},
};

}  // namespace

ComPtr<IJSONObject> QueryJSONLayer(const GraphicOrvane& service, const GraphicFeatureLayer& layer,
                                   IJSONObject* mapDescription, const DescriptionOptions& options) {
  // The table is needed at once, because its info is read for the Described below; a layer without
  // one fails before anything is built.
  if (!layer.source.table) Fail(E_POINTER);
  // The conditions and writers read `d.map` without a null test, so a missing map description is
  // replaced by an empty object. Rows with FromMapOr then fall back to their defaults, such as 0
  // for "minScale".
  const Described described = {service, layer, InUtc(layer.source.table->Info(), layer.time.dates),
                               mapDescription ? ComPtr<IJSONObject>(mapDescription) : MakeJSONObject(), options};
  ComPtr<IJSONObject> json = MakeJSONObject();
  WriteMembers(kDescription, described, json);
  // A system layer first gets the full description like any other, which is then reworked with the
  // help of its table; later changes to kDescription therefore reach that step too.
  return IsSystemLayer(layer) ? AsSystemLayerDescription(json, *described.table) : json;
}

void WriteMaxRecordCounts(const GraphicOrvane& service, const GraphicFeatureLayer& layer, IJSONObject* description) {
  IMapServer* limits = service.map.server;
  // Both pointers are tested before the first Put, so this failure leaves the description as it
  // was.
  if (!limits || !description) Fail(E_POINTER);
  for (const LimitRow& limit : kRecordLimits) {
    // A table ends up with three limits and a feature layer with four.
    if (limit.withoutGeometry && layer.IsTable()) continue;
    // Run this after QueryJSONLayer: both write "maxRecordCount", and the server's limit is meant
    // to replace the one from the options.
    description->Put(limit.key, limits->GetMaxRecordCount(limit.resultType));
  }
  // The factor stands outside the list because it comes from a call of its own; tables get it too.
  description->Put("maxRecordCountFactor", limits->GetMaxRecordCountFactor());
}

}  // namespace orvane
