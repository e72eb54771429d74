#include "service/start/sync_readiness.h"

#include "geodatabase/history.h"
#include "layer/versioning.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::InitializeSyncAndDataFlags";

struct TableCounts {
  int32_t all = 0, replicaTracked = 0;
  // Those that can return their changes.
  int32_t archived = 0, versioned = 0, branched = 0;
  // Neither versioned nor able to.
  int32_t plain = 0;
  bool hasOrientedImagery = false;
};

TableCounts CountTables(const OrvaneLayers& layers) {
  TableCounts counts;
  for (const auto& [id, layer] : layers.GetDataObjectTables()) {
    ++counts.all;
    counts.replicaTracked += IsChangeTracked(*layer->source.table->Info());
    counts.hasOrientedImagery |= layer->geometry.featureType == FeatureType::OrientedImagery;
    if (layer->versioning.syncCanReturnChanges) {
      ++(IsBranched(*layer) ? counts.branched : IsVersioned(*layer) ? counts.versioned : counts.archived);
      continue;
    }
    counts.plain += !IsVersioned(*layer);
    LogStep(kMethod, "%s, id: %d; syncCanReturnChanges =  false.", layer->name, id);
  }
  return counts;
}

}  // namespace

void InitializeSyncAndDataFlags(GraphicOrvane& service) {
  ServiceFacts& info = *service.info;
  const ServiceSettings& settings = service.settings;
  info.dataInGdb = true;
  if (service.data.workspaceKind == WorkspaceKind::FileGeodatabase) return;

  const TableCounts counts = CountTables(service.layers);
  if (counts.hasOrientedImagery) {
    if (settings.syncEnabled) LogError(kMethod, Msg::OrientedImageryNotSynced);
    return;
  }
  info.supportsBiDirectionalSyncForServer = counts.replicaTracked == counts.all;
  if (counts.archived == counts.all) {
    info.supportsPerLayerSync = true;
  } else if (counts.versioned == counts.all) {
    info.supportsPerReplicaSync = info.supportsDisconnectedEditing = true;
  } else if (counts.plain == counts.all) {
    info.supportsDisconnectedEditing = settings.allowDisconnectedEditingForNVDataWithoutChangeTracking;
  } else if (counts.branched > 0 && counts.archived == 0 && counts.versioned == 0) {
    info.supportsPerReplicaSync = true;
  } else if (settings.syncEnabled) {
    LogWarning(kMethod, Msg::TablesNotReadyForSync);
  }
  info.mapDataSupportsSync = info.supportsPerLayerSync || info.supportsPerReplicaSync;
}

}  // namespace orvane
