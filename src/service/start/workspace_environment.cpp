#include "base/time.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"
#include "layer/versioning.h"
#include "module/log.h"
#include "service/start/steps.h"

namespace orvane {
namespace {

WorkspaceKind KindOf(IWorkspace* workspace) {
  if (workspace->Factory() == kFolderGeodatabaseFactory) return WorkspaceKind::FileGeodatabase;
  if (query<IVersion>(workspace)) return WorkspaceKind::Multiuser;
  return query<IUnitOfWork>(workspace) ? WorkspaceKind::Transactional : WorkspaceKind::Other;
}

void FixWorkspace(DataFacts& data, IWorkspace* workspace) {
  VersionInfo published;
  if (const auto version = query<IVersion>(workspace)) published = version->GetInfo();
  data.workspace = workspace;
  data.connectedAt = NowMoment();
  data.workspaceKind = KindOf(workspace);
  data.versionName = published.name;
}

void RecordHistory(DataFacts& data, const GraphicFeatureLayer& layer, const TableInfo& info) {
  data.hasArchivedData |= IsArchived(layer);
  data.hasChangeTrackedData |= IsChangeTracked(info);
  if (kelvo::IsVersioned(info.registration)) {
    data.hasVersionedData = true;
    (IsBranched(layer) ? data.hasBranchVersionedData : data.hasTraditionalVersionedData) = true;
  } else {
    data.hasNonVersionedData = true;
    data.hasNonVersionedArchivedData |= IsArchived(layer);
  }
}

}  // namespace

void InitializeWorkspaceEnvironment(DataFacts& data, const GraphicFeatureLayer& layer, WorkspaceCheck check) {
  constexpr char kInitializeWorkspaceEnvironment[] = "GraphicOrvane::InitializeWorkspaceEnvironment";
  if (!data.workspace) {
    FixWorkspace(data, layer.source.workspace);
    LogTrace(kInitializeWorkspaceEnvironment,
             "Service's workspace environment is initialized during initialization of %s: %s.", layer.KindWord(),
             layer.name);
  }
  // Each version is a workspace object of its own, so this compares the versions too.
  const bool isSame = SameObject(data.workspace, layer.source.workspace);
  if (!isSame && check == WorkspaceCheck::Strict) {
    Fail(E_FAIL, Message(Msg::WorkspaceMismatch, layer.KindWord(), layer.name));
  }
  const TableInfoPtr info = layer.source.table->Info();
  if (info->tracking.enabled) {
    (info->tracking.utc ? data.editorTrackingInUtc : data.editorTrackingInDatabaseTime) = true;
    LogTrace(kInitializeWorkspaceEnvironment, "Editor Tracking time check is performed for %s: %s.", layer.KindWord(),
             layer.name);
  }
  if (isSame && data.workspaceKind == WorkspaceKind::Multiuser) RecordHistory(data, layer, *info);
}

void CollectTableNames(GraphicOrvane& service) {
  DataFacts& data = service.data;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    ITable* table = layer->source.table;
    if (data.featureClassLayerIds.emplace(ToLower(table->Name()), id).second) continue;
    data.multipleLayersPerFeatureClass = true;
    LogTrace("GraphicOrvane::PopulateFeatureClassAndAttachmentTableNameMap",
             "Multiple layers reference feature class '%s' within the service.", table->Name());
  }
  if (data.multipleLayersPerFeatureClass) data.featureClassLayerIds.clear();
}

}  // namespace orvane
