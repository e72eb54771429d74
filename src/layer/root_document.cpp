/*
 * Collects the facts of a service and writes them as the JSON of its root document. InitOrvaneInfo
 * must come first: it stores the map server in ServiceFacts, which ReadExtents needs to find the
 * extents and QueryJSON needs for the members taken from the map. QueryJSON turns the capabilities
 * text into rights and then calls the helpers one after the other, each adding its members to the
 * same object, so the order of the calls is the order of the document. QueryRelationshipsJSON can
 * also be called alone.
 */
#include <algorithm>

#include "geodatabase/names.h"
#include "json/vocabulary.h"
#include "layer/description_members.h"
#include "layer/orvane_info.h"
#include "map/describe.h"
#include "module/diagnostic_texts.h"
#include "module/log.h"
#include "module/service_capabilities.h"

// Clients rely on the order of the members. One that holds only under a condition is left out otherwise.
namespace orvane {
namespace {

// Goes into the facts alone; the currentVersion of the document is written by
// AddRESTCurrentVersion.
constexpr double kDescriptionVersion = 10.1;

// Puts the members in the order of the list, so moving a line in a caller's list moves the member
// in the document.
void AddMembers(IJSONObject* json, std::initializer_list<std::pair<std::string_view, Variant>> members) {
  for (const auto& [key, value] : members) json->Put(key, value);
}

// No ids give an empty array, not null.
ComPtr<IJSONArray> IdArray(std::span<const int32_t> ids) {
  const ComPtr<IJSONArray> array = MakeJSONArray();
  for (const int32_t id : ids) array->Put(id);
  return array;
}

void AddFullUtilityNetworkOptions(const ServiceCapabilities& may, IJSONObject* sync) {
  const ComPtr<IJSONArray> options = MakeJSONArray();
  options->Put("none");
  options->Put("perReplicaDownload");
  // Sending changes back needs at least one of the rights to create, update or delete; with the
  // right to query alone the list ends at the download.
  if (may.canCreate || may.canUpdate || may.canDelete) options->Put("perReplicaBidirectional");
  sync->Put("supportedFullUNOptions", options);
}

// Reached when sync is enabled. The runs of flags that are true are broken up by members that
// depend on the service, to keep each at its place in the document.
void AddFullSyncCapabilities(const ServiceFacts& info, const ServiceCapabilities& may, IJSONObject* sync) {
  AddTrueFlags(sync,
               {"supportsRegisteringExistingData", "supportsRegisterReplicaForServer", "supportsSyncDirectionControl"});
  AddMembers(sync, {{"supportsPerLayerSync", info.supportsPerLayerSync},
                    {"supportsPerReplicaSync", info.supportsPerReplicaSync},
                    {"supportsRollbackOnFailure", false}});
  AddTrueFlags(sync, {"supportsAsync", "supportsAttachmentsSyncDirection", "supportsSyncModelNone",
                      "supportsExportDomainDescription"});
  // The rule is told just where there is versioned data for it to apply to.
  if (info.hasVersionedData) sync->Put("versionCreationRule", info.versionCreationRule);
  sync->Put("supportsBiDirectionalSyncForServer", info.supportsBiDirectionalSyncForServer);
  AddTrueFlags(sync->AddObject("advancedReplicasResourceCapabilities"),
               {"supportsVersion", "supportsReturnVersion", "supportsReturnLastSyncDate"});
  if (info.hasBranchVersionedData) sync->Put("supportsBranchVersionReconcile", true);
  // A negative layer id means that the service has no utility network; 0 is a valid id.
  if (info.utilityNetworkLayerId >= 0 && may.canQuery) AddFullUtilityNetworkOptions(may, sync);
}

void AddSyncCapabilities(const ServiceFacts& info, const ServiceCapabilities& may, IJSONObject* json) {
  // The capability granted to the service is not enough: the data of the map must support sync
  // too.
  const bool syncEnabled = may.sync && info.mapDataSupportsSync;
  json->Put("syncEnabled", syncEnabled);
  // Without sync the object is still written for data in a geodatabase or for the right to
  // extract, but with less in it. With extract alone it holds at most supportedSyncDataOptions,
  // and is empty when those are 0.
  if (!syncEnabled && !info.dataInGdb && !may.extract) return;

  const ComPtr<IJSONObject> sync = json->AddObject("syncCapabilities");
  if (syncEnabled) {
    AddFullSyncCapabilities(info, may, sync);
  } else if (info.dataInGdb) {
    AddTrueFlags(sync, {"supportsRegisterReplicaForServer", "supportsSyncDirectionControl", "supportsPerLayerSync",
                        "supportsPerReplicaSync", "supportsAttachmentsSyncDirection", "supportsSyncModelNone",
                        "supportsExportDomainDescription"});
  }
  // For data in a geodatabase with neither sync nor extract, the options are left out even if they
  // are set.
  if ((syncEnabled || may.extract) && info.syncDataOptions != 0) {
    sync->Put("supportedSyncDataOptions", info.syncDataOptions);
  }
}

// Whether changes can be extracted hangs on server generations alone, so one fact drives all
// members that are not fixed to false. They are written even when false.
void AddExtractChangesCapabilities(const ServiceFacts& info, IJSONObject* json) {
  const bool tracked = info.supportsServerGens;
  AddMembers(json->AddObject("extractChangesCapabilities"), {{"supportsReturnIdsOnly", tracked},
                                                             {"supportsReturnExtentOnly", false},
                                                             {"supportsReturnAttachments", tracked},
                                                             {"supportsLayerQueries", false},
                                                             {"supportsGeometry", false},
                                                             {"supportsFeatureReturn", tracked},
                                                             {"supportsReturnHasGeometryUpdates", tracked},
                                                             {"supportsFieldsToCompare", tracked},
                                                             {"supportsServerGens", tracked}});
}

void AddAdvancedEditingCapabilities(const ServiceFacts& info, const ServiceCapabilities& may, IJSONObject* json) {
  const ComPtr<IJSONObject> editing = json->AddObject("advancedEditingCapabilities");
  // A split is offered where the client may create, update and delete; lacking one of the three
  // turns it off.
  AddMembers(editing, {{"supportsSplit", may.canCreate && may.canUpdate && may.canDelete},
                       {"supportsReturnServiceEditsInSourceSR", true},
                       {"supportsAsyncApplyEdits", true},
                       {"supportsApplyEditsbyUploadID", true},
                       {"supportedApplyEditsUploadIDFormats", "JSON,PBF"},
                       {"supportsMultipatchOptionForServiceEdits", true},
                       {"supportsDivideCombineGroupedObjects", true},
                       {"supportsDeleteAssociations", true}});
  AddSessionBasedEditCapabilities(editing);
  const ComPtr<IJSONObject> options = editing->AddObject("supportedApplyEditsOptions");
  options->Put("supportedEditingOptions", info.editingOptions);
  // Services without a utility network get the general editing options alone.
  if (info.utilityNetworkLayerId >= 0) options->Put("supportedUtilityNetworkOptions", info.utilityNetworkOptions);
}

void AddExtents(const ServiceFacts& info, IJSONObject* json) {
  const auto addExtent = [&](IEnvelope* extent, const char* key) {
    // A missing extent is written as a default envelope, so both members are present even before
    // ReadExtents has run.
    const Envelope box = extent ? extent->Box() : Envelope();
    // The test spares building the text of the extent when it would not be logged.
    if (WillLog(kLogEverything)) LogTrace("OrvaneInfo::QueryJSON", "%s: %s.", key, ExtentToString(box));
    AddJSONExtent(box, key, json);
  };
  // A map without a spatial reference gets the unknown one, so the member does not vanish.
  AddJSONReference(info.spatialReference ? info.spatialReference : UnknownReference(), "spatialReference", json);
  addExtent(info.initialExtent, "initialExtent");
  addExtent(info.fullExtent, "fullExtent");
}

void AddGeometryEditing(const ServiceFacts& info, IJSONObject* json) {
  AddMembers(json, {{"allowGeometryUpdates", info.allowGeometryUpdates},
                    {"allowTrueCurvesUpdates", info.allowTrueCurvesUpdates},
                    {"onlyAllowTrueCurveUpdatesByTrueCurveClients", info.onlyAllowTrueCurveUpdatesByTrueCurveClients},
                    {"supportsApplyEditsWithGlobalIds", info.supportsApplyEditsWithGlobalIds}});
  // One fact stands for both members: they appear together or not at all.
  if (info.supportsOidReservation) {
    AddTrueFlags(json, {"supportsOidReservation", "supportsOidReservationWithoutStartReading"});
  }
  json->Put("supportsTrueCurve", true);
  AddSupportedCurveTypes(json);
  AddSupportedTrueCurvePbfFeatureEncodings(json);
}

// Matches the function type that AddIdentities takes, as do the two functions below, so the
// signature of one cannot change alone.
void AddLayerMembers(const TableIdentity& layer, IJSONObject* entry) {
  AddMembers(entry, {{"id", layer.id},
                     {"name", layer.name},
                     {"parentLayerId", layer.parentLayerId},
                     {"defaultVisibility", layer.defaultVisibility},
                     {"subLayerIds", layer.subLayerIds ? Variant(IdArray(*layer.subLayerIds)) : Variant::Null()},
                     {"minScale", layer.minScale},
                     {"maxScale", layer.maxScale}});
  if (!layer.layerType.empty()) entry->Put(c_type, layer.layerType);
  // A layer without geometry has no geometryType member, rather than one with an empty text.
  if (layer.geometryType != GeometryType::None) {
    entry->Put(c_geometryType, TextOf(geometryTypes, static_cast<int32_t>(layer.geometryType)));
  }
}

void AddTableMembers(const TableIdentity& table, IJSONObject* entry) {
  AddMembers(entry, {{"id", table.id}, {"name", table.name}});
}

void AddRelationshipMembers(const TableIdentity& relationship, IJSONObject* entry) {
  // The name is given without its qualifiers, unlike the names of layers and tables, which go out
  // as they stand.
  AddMembers(entry, {{"id", relationship.id}, {"name", SplitTableName(relationship.name).table}});
}

// By ascending id.
void AddIdentities(std::span<const TableIdentity> identities, void (*addMembers)(const TableIdentity&, IJSONObject*),
                   std::string_view key, IJSONObject* json) {
  // Pointers are sorted, so the facts keep their own order and nothing is copied. The sort is
  // stable: of the ids 5, 2, 5 the 2 comes first and the two with 5 stay in their order.
  std::vector<const TableIdentity*> sorted;
  for (const TableIdentity& identity : identities) sorted.push_back(&identity);
  std::ranges::stable_sort(sorted, {}, &TableIdentity::id);
  // The array is added before its entries, so a service without layers still shows an empty one.
  const ComPtr<IJSONArray> entries = json->AddArray(key);
  for (const TableIdentity* identity : sorted) addMembers(*identity, entries->AddObject());
}

void AddSystemLayers(const ServiceFacts& info, IJSONObject* json) {
  const std::pair<std::string_view, int32_t> ids[] = {{"utilityNetworkLayerId", info.utilityNetworkLayerId},
                                                      {"traceNetworkLayerId", info.traceNetworkLayerId},
                                                      {"parcelLayerId", info.parcelLayerId},
                                                      {"networkDatasetLayerId", info.networkDatasetLayerId}};
  const ComPtr<IJSONObject> controllers = MakeJSONObject();
  for (const auto& [key, id] : ids) {
    // Ids below zero stand for a dataset that the service does not have.
    if (id >= 0) controllers->Put(key, id);
  }
  if (!info.topologyLayerIds.empty()) controllers->Put("topologyLayerIds", IdArray(info.topologyLayerIds));
  // Where no controller layer was found, both members are missing, supportsDynamicLayers included.
  if (controllers->Count() > 0) {
    AddMembers(json, {{"controllerDatasetLayers", controllers}, {"supportsDynamicLayers", true}});
  }

  // This leaves the whole function, so members that do not depend on these layers have to be added
  // above.
  if (info.validationSystemLayers.empty()) return;
  const ComPtr<IJSONObject> validation = json->AddObject("validationSystemLayers");
  // The name is the key and the id the value, unlike the lists of layers and tables.
  for (const TableIdentity& layer : info.validationSystemLayers) validation->Put(layer.name, layer.id);
}

void AddHeights(const ServiceFacts& info, IJSONObject* json) {
  json->Put("enableZDefaults", info.enableZDefaults);
  // A default height is told just while defaults are enabled, so clients do not take up one that
  // is switched off.
  if (info.enableZDefaults) json->Put("zDefault", info.zDefault);
  json->Put("allowUpdateWithoutMValues", info.allowUpdateWithoutMValues);
  if (const auto model = HeightModel(info.spatialReference)) {
    // The model comes as finished JSON text and is inserted as it is; Put would make a quoted
    // string of it.
    json->AddRaw("heightModelInfo", *model);
  }
  json->Put("supportsVCSProjection", true);
}

void AddMapMembers(const ServiceFacts& info, IJSONObject* json) {
  // Fails when InitOrvaneInfo has not run. QueryJSON has by then added most members, so the object
  // is left partly filled and must not be sent.
  if (!info.mapServer) Fail(E_POINTER);
  const ComPtr<IMap> map = info.mapServer->GetMap();
  AddJSONDatumTransformations(map, json);
  json->Put("referenceScale", map->Info().referenceScale);
  if (info.isIndoorsService) json->Put("isIndoorsService", true);
}

void AddInfoInEstimates(const ServiceFacts& info, IJSONObject* json) {
  const ComPtr<IJSONArray> estimates = MakeJSONArray();
  if (info.infoInEstimatesExtent) estimates->Put(c_extent);
  if (info.infoInEstimatesCount) estimates->Put("count");
  // An empty list is not written: clients see either the member with at least one entry or no
  // member.
  if (estimates->Count() > 0) json->Put("infoInEstimates", estimates);
}

}  // namespace

void InitOrvaneInfo(ServiceFacts& info, IMapServer* mapServer) {
  // Checked before the first assignment, so the facts are unchanged when it fails.
  if (!mapServer) Fail(E_POINTER);
  const ComPtr<IMap> map = mapServer->GetMap();
  info.mapServer = mapServer;
  info.currentVersion = kDescriptionVersion;
  info.serviceDescription = map->Info().serviceDescription;
  info.description = map->Info().description;
  info.copyrightText = map->Info().copyright;
  info.documentInfo = map->Info().documentInfo;
  info.datesInUnknownTimezone = mapServer->DatesInUnknownTimeZone();
  info.maxRecordCount = mapServer->GetMaxRecordCount();
  info.maxRecordCountFactor = mapServer->GetMaxRecordCountFactor();
  info.spatialReference = map->GetSpatialReference();
  // Derived from the reference set in the line before, so the two must stay in this order.
  info.units = LookupUnitCode(info.spatialReference);
}

// Kept apart from InitOrvaneInfo, so the extents can be read again without touching the other
// facts. Both envelopes are replaced by new ones.
void ReadExtents(ServiceFacts& info) {
  // A caller in the process may ask before the start.
  if (!info.mapServer) return;
  const ComPtr<IMap> map = info.mapServer->GetMap();
  const Envelope full = map->GetExtent(true);
  info.fullExtent = MakeEnvelope(full);
  // A map that defines no initial extent opens on the full one. The definition is looked at first,
  // since that alone tells whether an extent was set.
  info.initialExtent = MakeEnvelope(map->Definition().initialExtent.IsEmpty() ? full : map->GetExtent(false));
}

void QueryJSON(const ServiceFacts& info, const RootDocumentOptions& options, IJSONObject* json) {
  // Read once here and handed to the helpers that depend on rights; the text itself goes out
  // unchanged as the capabilities member.
  const ServiceCapabilities may(options.capabilities);
  AddRESTCurrentVersion(json, "currentVersion");
  if (!options.cimVersion.empty()) json->Put("cimVersion", options.cimVersion);
  AddMembers(json, {{"serviceDescription", info.serviceDescription},
                    {"hasVersionedData", info.hasVersionedData},
                    {"hasArchivedData", info.hasArchivedData},
                    {"hasBranchVersionedData", info.hasBranchVersionedData},
                    {"supportsDisconnectedEditing", info.supportsDisconnectedEditing},
                    {"supportsDatumTransformation", true},
                    {"supportsReturnServiceEditsOption", info.supportsReturnServiceEditsOption},
                    {"returnServiceEditsHaveSR", true},
                    {"supportsQueryDataElements", info.dataInGdb},
                    {"datesInUnknownTimezone", info.datesInUnknownTimezone},
                    {"supportsRelationshipsResource", true}});
  AddSyncCapabilities(info, may, json);
  AddSupportedExportFormats(json);
  AddExtractChangesCapabilities(info, json);
  if (info.hasBranchVersionedData) json->Put("supportsSearchOrder", true);
  AddMembers(json, {{"supportedQueryFormats", "JSON"},
                    {"maxRecordCount", info.maxRecordCount},
                    {"maxRecordCountFactor", static_cast<double>(info.maxRecordCountFactor)},
                    {"capabilities", String(options.capabilities)},
                    {"description", info.description},
                    {"copyrightText", info.copyrightText}});
  AddAdvancedEditingCapabilities(info, may, json);
  AddExtents(info, json);
  AddGeometryEditing(info, json);
  json->Put("units", TextOf(units, info.units));
  // Left out when the map has no document info, rather than written as null.
  if (info.documentInfo) json->Put("documentInfo", info.documentInfo);
  AddTrueFlags(json, {"supportsQueryDomains", "supportsQueryContingentValues"});

  AddIdentities(info.layerIdentities, AddLayerMembers, "layers", json);
  AddIdentities(info.tableIdentities, AddTableMembers, "tables", json);
  // Relationships are listed here on request alone; the member then stands between the tables and
  // the system layers.
  if (options.includeRelationships) QueryRelationshipsJSON(info, json);
  AddSystemLayers(info, json);

  AddHeights(info, json);
  AddMapMembers(info, json);
  if (info.hasSharedTemplates) {
    AddTrueFlags(json, {"hasSharedTemplates", "supportsSharedTemplates", "supportsSharedTemplatesRelationshipId"});
  }
  AddInfoInEstimates(info, json);
  AddMembers(json, {{"supportsAppend", true}, {"supportedAppendFormats", "FILEGDB,PBF"}});
}

void QueryRelationshipsJSON(const ServiceFacts& info, IJSONObject* json) {
  // Relationships that were not determined add no member, while a known but empty list adds an
  // empty array.
  if (info.relationships) AddIdentities(*info.relationships, AddRelationshipMembers, "relationships", json);
}

}  // namespace orvane
