#include "geodatabase/history.h"
#include "layer/versioning.h"
#include "module/log.h"
#include "service/start/steps.h"

namespace orvane {
namespace {

constexpr char kInitializeSyncAndDataFlags[] = "GraphicOrvane::InitializeSyncAndDataFlags";

struct ClassCount {
  // By whether the tables can return their changes.
  int32_t syncable = 0, other = 0;
};

// Tables that are excluded from sync are in no class, and so decide nothing.
struct TableCounts {
  int32_t views = 0, inFolder = 0, excluded = 0;
  int32_t classified = 0, replicaTracked = 0;
  ClassCount plain, versioned, branched;
  bool hasOrientedImagery = false;
};

void Classify(const GraphicFeatureLayer& layer, TableCounts& counts) {
  const LayerVersioning& facts = layer.versioning;
  if (facts.syncCanReturnChanges) {
    LogTrace(kInitializeSyncAndDataFlags, "%s, id: %d; syncCanReturnChanges =  true; excludeFromSync =  %s", layer.name,
             layer.id, BoolText(facts.excludeFromSync));
  } else {
    LogStep(kInitializeSyncAndDataFlags, "%s, id: %d; syncCanReturnChanges =  false.", layer.name, layer.id);
  }
  if (facts.excludeFromSync) {
    ++counts.excluded;
    return;
  }
  ++counts.classified;
  counts.replicaTracked += IsChangeTracked(*layer.source.table->Info());
  ClassCount& kind = IsBranched(layer) ? counts.branched : IsVersioned(layer) ? counts.versioned : counts.plain;
  ++(facts.syncCanReturnChanges ? kind.syncable : kind.other);
}

TableCounts CountTables(const GraphicOrvane& service) {
  TableCounts counts;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    counts.hasOrientedImagery |= layer->geometry.featureType == FeatureType::OrientedImagery;
    if (layer->source.table->Info()->isView) {
      ++counts.views;
    } else if (service.data.workspaceKind == WorkspaceKind::FileGeodatabase) {
      ++counts.inFolder;
    } else {
      Classify(*layer, counts);
    }
  }
  LogTrace(kInitializeSyncAndDataFlags,
           "SqlDataTablesCount: %d, FileGdbTablesCount: %d, NonVersionedSyncableTablesCount: %d, "
           "NonVersionedNonSyncableTablesCount: %d, VersionedSyncableTablesCount: %d, "
           "VersionedNonSyncableTablesCount: %d, BranchedSyncableTablesCount: %d, BranchedNonSyncableTablesCount: %d, "
           "ExcludeSyncTableCount: %d, ReplicaTrackedTablesCount: %d",
           counts.views, counts.inFolder, counts.plain.syncable, counts.plain.other, counts.versioned.syncable,
           counts.versioned.other, counts.branched.syncable, counts.branched.other, counts.excluded,
           counts.replicaTracked);
  return counts;
}

void SetFlags(GraphicOrvane& service) {
  ServiceFacts& info = service.info;
  const ServiceSettings& settings = service.settings;
  const TableCounts counts = CountTables(service);
  info.dataInGdb = counts.views == 0;
  if (counts.views > 0 || counts.classified == 0) return;

  if (counts.hasOrientedImagery) {
    if (settings.syncEnabled) LogError(kInitializeSyncAndDataFlags, Msg::OrientedImageryNotSynced);
    return;
  }
  info.supportsBiDirectionalSyncForServer = counts.replicaTracked == counts.classified;
  if (counts.plain.syncable == counts.classified) {
    info.supportsPerLayerSync = true;
  } else if (counts.versioned.syncable == counts.classified) {
    info.supportsPerReplicaSync = info.supportsDisconnectedEditing = true;
  } else if (counts.plain.other == counts.classified) {
    info.supportsDisconnectedEditing = settings.allowDisconnectedEditingForNVDataWithoutChangeTracking;
  } else if (counts.branched.syncable > 0 && counts.plain.syncable == 0 && counts.versioned.syncable == 0) {
    info.supportsPerReplicaSync = true;
  } else if (settings.syncEnabled) {
    LogWarning(kInitializeSyncAndDataFlags, Msg::TablesNotReadyForSync);
  }
  info.mapDataSupportsSync = info.supportsPerLayerSync || info.supportsPerReplicaSync;
}

// It comes about where the traditionally versioned tables are excluded from sync, or cannot return changes.
void LogMixWithTraditionalData(const GraphicOrvane& service) {
  const bool isPerLayer = service.info.supportsPerLayerSync;
  const bool isBranched = service.info.supportsPerReplicaSync && service.data.hasBranchVersionedData;
  if (!service.data.hasTraditionalVersionedData || (!isPerLayer && !isBranched)) return;
  LogTrace("GraphicOrvane::InitializeIsGpSyncReplicaTypeAndVersionCreationRule",
           "Service has %s data and traditional versioned data, which is not allowed for sync.",
           isPerLayer ? "non-versioned archiving" : "branch-versioned");
}

}  // namespace

void InitializeSyncAndDataFlags(GraphicOrvane& service) {
  SetFlags(service);
  LogMixWithTraditionalData(service);
}

}  // namespace orvane
