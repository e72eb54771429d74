/*
 * Writes into service.info what clients are told about the service as a whole: its layers and
 * tables, its networks, what it can do and what a replica may hold. DescribeService drives the
 * helpers in order. ListIdentities and ListControllers fill one common list of layers, and the ids
 * of the networks that ListControllers finds decide later which sync options are offered. It
 * expects a registry with layers, relationships that are already sorted out, and a known
 * workspace.
 */
#include <algorithm>

#include "geodatabase/objects3d.h"
#include "geodatabase/templates.h"
#include "geodatabase/validation.h"
#include "geodatabase/workspace.h"
#include "layer/abilities.h"
#include "layer/edit_call.h"
#include "layer/membership.h"
#include "layer/versioning.h"
#include "module/log.h"
#include "service/start/steps.h"

namespace orvane {
namespace {

// The bits without a name have no meaning here; clients expect them.
constexpr uint64_t kSyncOptionsOfEveryService = 256 | 8192 | 32768;
constexpr uint64_t kSyncOptionsOfUtilityNetwork = SyncDataOptions::UtilityNetworkSubset |
                                                  SyncDataOptions::UtilityNetworkSystemTables |
                                                  SyncDataOptions::UtilityNetwork | 4096;

// Clients see the two subtype groups as an ordinary feature layer or table; other types pass
// unchanged.
String ShownType(const String& type) {
  if (type == c_SubTypeGroupLayer) return c_FeatureLayer;
  return type == c_SubTypeGroupTable ? c_TableTypeName : type;
}

// It names only such a parent and such sublayers as the service has.
TableIdentity CreateTableIdentity(const OrvaneLayers& layers, const LayerInfo& info, GeometryType geometryType) {
  // The parent may be an ordinary layer or a controller layer. If it is neither, as with a plain
  // group that was never registered, the layer is shown at the top with -1.
  const bool hasParent = layers.GetLayer(info.parentId) || layers.GetControllerLayer(info.parentId);
  TableIdentity identity = {.id = info.id,
                            .name = info.name,
                            .parentLayerId = hasParent ? info.parentId : -1,
                            .defaultVisibility = info.visible,
                            .minScale = info.minScale,
                            .maxScale = info.maxScale,
                            .layerType = ShownType(info.type),
                            .geometryType = geometryType};
  // Works on a copy, since the information belongs to the map layer. Sublayers 4, 5 and 6 become 4
  // and 6 when the service lacks 5.
  std::vector<int32_t> subLayerIds = info.subLayerIds;
  if (subLayerIds.empty()) return identity;
  constexpr char kPostInitializeLayersAndTables[] = "GraphicOrvane::PostInitializeLayersAndTables";
  std::erase_if(subLayerIds, [&](int32_t id) {
    if (layers.GetLayer(id)) return false;
    LogTrace(kPostInitializeLayersAndTables,
             "SubLayer with id: %d for Layer %s (id: %d) is excluded as it is not in Feature Service.", id, info.name,
             info.id);
    return true;
  });
  // Nothing needs clearing here: the identity was made without sublayers and simply stays so.
  if (subLayerIds.empty()) {
    LogTrace(kPostInitializeLayersAndTables,
             "Layer %s (id: %d) has no sublayers in the feature service, hence clearing the sublayer ids.", info.name,
             info.id);
  } else {
    identity.subLayerIds = std::move(subLayerIds);
  }
  return identity;
}

void ListIdentities(const OrvaneLayers& layers, ServiceFacts& info) {
  for (const auto& [id, layer] : layers.GetDataObjectTables()) {
    // Leaves out system layers altogether, also from the validation tables below.
    if (IsSystemLayer(*layer)) continue;
    if (layer->IsTable()) {
      // An asset table is not listed among the tables, but goes on to the test for validation
      // errors like the others.
      if (!IsAssetTable(layer->source.table)) info.tableIdentities.push_back({.id = id, .name = layer->name});
    } else {
      info.layerIdentities.push_back(
          CreateTableIdentity(layers, layer->source.mapLayer->Info(), layer->geometry.geometryType));
    }
    if (const auto type = ErrorTypeOfTable(layer->source.table->Name())) {
      // The name is the text of the error type with "TableId" after it, so a text 'x' gives
      // 'xTableId'.
      const std::string_view key = TextOf(validationErrorTables, static_cast<int32_t>(*type));
      info.validationSystemLayers.push_back({.id = id, .name = Format("%sTableId", key)});
    }
  }
}

void ListControllers(const OrvaneLayers& layers, ServiceFacts& info) {
  for (const auto& [id, layer] : layers.controllers) {
    info.layerIdentities.push_back(CreateTableIdentity(layers, layer.mapLayer->Info(), GeometryType::None));
    if (layer.kind->type == DatasetType::Topology) info.topologyLayerIds.push_back(id);
  }
  // Feature layers were listed before and the controllers added behind them, so only this sort
  // brings both into one order by id. ListIdentities must therefore have run.
  std::ranges::sort(info.layerIdentities, {}, &TableIdentity::id);
  for (const auto& [type, id] : {std::pair(DatasetType::UtilityNetwork, &info.utilityNetworkLayerId),
                                 std::pair(DatasetType::TraceNetwork, &info.traceNetworkLayerId),
                                 std::pair(DatasetType::ParcelFabric, &info.parcelLayerId),
                                 std::pair(DatasetType::NetworkDataset, &info.networkDatasetLayerId)}) {
    // The id is written only when such a layer exists; otherwise it keeps its earlier value, and
    // the tests for >= 0 here and in SupportedSyncDataOptions take a negative one as absent.
    if (const OrvaneControllerLayer* layer = layers.LookupControllerLayer(type)) *id = layer->id;
  }
  if (info.utilityNetworkLayerId >= 0) info.utilityNetworkOptions = EditOptions::kUncheckedAssociations;
}

// Estimates are offered when any layer has them, the others only when all do.
void ComputeServiceLayerFlags(const OrvaneLayers& layers, ServiceFacts& info) {
  // These start as true and a single layer can clear them: of three layers, one without object id
  // reservation turns it off for the service, while one that can estimate its count is enough to
  // offer that. Without layers all three would stay true, but RegisterLayersAndTables refuses an
  // empty service. System layers take part too.
  info.supportsApplyEditsWithGlobalIds = info.supportsOidReservation = info.supportsServerGens = true;
  for (const auto& [id, layer] : layers.GetDataObjectTables()) {
    const LayerVersioning& versioning = layer->versioning;
    info.supportsApplyEditsWithGlobalIds &= versioning.supportsApplyEditsWithGlobalIds;
    info.supportsOidReservation &= versioning.supportsOidReservation;
    info.supportsServerGens &= RecordsEditMoments(versioning.registrationType);
    info.infoInEstimatesCount |= CanEstimateCount(*layer);
    info.infoInEstimatesExtent |= CanEstimateExtent(*layer);
  }
}

// Never SharedTemplates: no replica holds them.
SyncDataOptions SupportedSyncDataOptions(const GraphicOrvane& service) {
  uint64_t bits = kSyncOptionsOfEveryService;
  if (service.data.workspace->HasCatalogue()) bits |= SyncDataOptions::ContingentValues;
  if (service.info.utilityNetworkLayerId >= 0) bits |= kSyncOptionsOfUtilityNetwork;
  if (service.info.parcelLayerId >= 0) bits |= SyncDataOptions::ParcelFabricAndTopology;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    if (layer->geometry.featureType == FeatureType::Annotation) bits |= SyncDataOptions::Annotations;
    if (layer->geometry.featureType == FeatureType::Dimension) bits |= SyncDataOptions::Dimensions;
    if (!layer->source.table->Info()->rules.empty()) bits |= SyncDataOptions::AttributeRules;
  }
  return bits;
}

void CopySettings(const ServiceSettings& settings, ServiceFacts& info) {
  info.enableZDefaults = settings.enableZDefaults;
  info.zDefault = settings.zDefaultValue;
  info.allowUpdateWithoutMValues = settings.allowUpdateWithoutMValues;
  info.allowGeometryUpdates = settings.allowGeometryUpdates;
  info.allowTrueCurvesUpdates = settings.allowTrueCurvesUpdates;
  info.onlyAllowTrueCurveUpdatesByTrueCurveClients = settings.onlyAllowTrueCurveUpdatesByTrueCurveClients;
}

}  // namespace

void DescribeService(GraphicOrvane& service) {
  ServiceFacts& info = service.info;
  InitOrvaneInfo(info, service.map.server);
  CopySettings(service.settings, info);
  ListIdentities(service.layers, info);
  ListControllers(service.layers, info);
  ComputeServiceLayerFlags(service.layers, info);
  info.relationships = service.relationships.GetIdentities();
  info.dateFieldsTimeReference = service.time.dateFieldsTimeReference;
  info.hasSharedTemplates = WorkspaceSupportsEditingTemplates(service.data.workspace);
  info.isIndoorsService = service.map.isIndoorsService;

  const DataFacts& data = service.data;
  // A layer that cannot be edited passes as well, since no edit can change its rows. So two
  // versioned layers and a read-only one satisfy this, while one editable layer that is neither
  // versioned nor archived does not.
  const auto keepsHistory = [](const auto& layer) {
    return IsVersioned(*layer.second) || IsArchived(*layer.second) || !SupportsEditing(*layer.second);
  };
  info.hasVersionedData = data.hasVersionedData;
  info.hasArchivedData = data.hasArchivedData;
  info.hasBranchVersionedData = data.hasBranchVersionedData;
  info.versionCreationRule = VersionCreationRuleToString(GetSyncVersionCreationRule(service));
  // An edited row must lead to one layer, and its former state is in the history. One edit may reach all layers.
  info.supportsReturnServiceEditsOption =
      data.workspaceKind == WorkspaceKind::Multiuser && (data.hasVersionedData || data.hasArchivedData) &&
      std::ranges::all_of(service.layers.GetDataObjectTables(), keepsHistory) && !data.multipleLayersPerFeatureClass;
  if (!info.supportsReturnServiceEditsOption) {
    LogTrace("GraphicOrvane::Connect2",
             "'supportsReturnServiceEditsOption = false'. Either geodatabase is not enterprise geodatabase or muliple "
             "layers reference same feature class.");
  }

  const SyncDataOptions options = SupportedSyncDataOptions(service);
  LogDetail("GraphicOrvane::SetSyncDataOptions", "Supported %s", options.ToText());
  info.syncDataOptions = static_cast<int64_t>(options.Bits());
}

}  // namespace orvane
