/*
 * Describes the servers that can be put on a map and decides from the map's data what each can
 * offer. ExtensionTypes gives every server an `offer` function, which finds the tables through
 * TablesOf and the workspace through WorkspaceOf and returns whether the server has something to
 * work on. Only OfferWhatTheDataAllows changes the capabilities, and it never declines. Nothing is
 * kept between calls: each offer walks the layers of the map again.
 */
#include "extension_types.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "geodatabase/templates.h"
#include "geodatabase/validation.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"
#include "host/host_log.h"
#include "map/map_server.h"
#include "networks/controller.h"
#include "networks/topology.h"

namespace orvane {

using namespace kelvo;

namespace {

// By layer id.
std::map<int32_t, ComPtr<ITable>> TablesOf(IMapServer* server) {
  std::map<int32_t, ComPtr<ITable>> tables;
  const ComPtr<IMap> map = server->GetMap();
  for (const auto layers : {map->Layers(), map->Tables()}) {
    for (IMapLayer* layer : layers) {
      // A layer without a table is left out, so the result is empty for a map without data.
      // WorkspaceOf and the check for ChangeTracking rely on that.
      if (const ComPtr<ITable> table = layer->TryTable()) tables[layer->Info().id] = table;
    }
  }
  return tables;
}

// That of the lowest layer id, on which the servers beside the feature service work. Null for a map without data.
ComPtr<IWorkspace> WorkspaceOf(IMapServer* server) {
  const auto tables = TablesOf(server);
  return tables.empty() ? nullptr : tables.begin()->second->GetWorkspace();
}

// The tables by their kind. Traditional versions are one kind, with or without an archive.
std::map<Registration, std::vector<String>> KindsOfHistory(IMapServer* map) {
  std::map<Registration, std::vector<String>> kinds;
  for (const auto& [id, table] : TablesOf(map)) {
    const Registration kind = table->Info()->registration;
    // Counted apart, versioned tables with and without an archive would make two kinds, and
    // OfferWhatTheDataAllows would withhold Sync, which takes exactly one.
    kinds[kind == Registration::VersionedWithArchiving ? Registration::Versioned : kind].push_back(table->Name());
  }
  return kinds;
}

// A geodatabase folder is served read-only, whatever its rights.
bool IsWritable(IWorkspace* workspace) {
  // Callers may pass the null that WorkspaceOf gives, so the factory is asked for only once the
  // query has found something.
  return query<IUnitOfWork>(workspace) && workspace->Factory() != kFolderGeodatabaseFactory;
}

// Adjusts the list that the server's entry starts with. Writable tables that share one history
// other than Versioned get both Sync and ChangeTracking; if they are all Versioned, they get Sync
// alone.
bool OfferWhatTheDataAllows(IMapServer* map, String* capabilities) {
  const ComPtr<IWorkspace> workspace = WorkspaceOf(map);
  const bool isWritable = IsWritable(workspace);
  // This replaces the whole list, so it must come before the additions. ChangeTracking can still
  // follow, as it does not ask for a writable workspace.
  if (workspace && !isWritable) *capabilities = "Query,Extract";
  using enum Registration;
  const auto kinds = KindsOfHistory(map);
  if (isWritable && kinds.size() == 1 && !kinds.contains(NotVersioned)) *capabilities += ",Sync";
  // Replicas that are out would be refused from now on, and nobody would know why.
  if (isWritable && kinds.size() == 2 && kinds.contains(NotVersioned)) {
    // With two kinds, one of them without history, giving those tables the history of the others
    // leaves a single kind, and Sync is offered. With three kinds that would not be enough, so
    // nothing is logged.
    FormattingLogger(kLogDegraded, "ExtensionTypes", kHostWarningCode)
        .Log(
            "There are no replicas, since these have no history: %s. Give them one with a plan (docs/prepare.md), or "
            "leave them out with a map (docs/maps.md).",
            Join(kinds.at(NotVersioned), ", "));
  }
  // An empty map contains neither kind and would pass the other two tests, hence the first.
  if (!kinds.empty() && !kinds.contains(NotVersioned) && !kinds.contains(Versioned)) *capabilities += ",ChangeTracking";
  if (isWritable && WorkspaceSupportsEditingTemplates(workspace)) *capabilities += ",SharedTemplateEditing";
  // The data shapes the capabilities but is no condition for the feature service itself.
  return true;
}

bool HasWritableBranches(IMapServer* map, String*) {
  const ComPtr<IWorkspace> workspace = WorkspaceOf(map);
  return query<IBranchSessions>(workspace) && IsWritable(workspace);
}

bool HasWritableFabric(IMapServer* server, String* capabilities) {
  // The workspace is checked first. The map must then have a layer of the first kind that
  // ControllerLayerIds names for a parcel fabric.
  return HasWritableBranches(server, capabilities) &&
         !server->GetMap()->GetLayers(ControllerLayerIds(DatasetType::ParcelFabric).front()).empty();
}

bool HasSomethingToValidate(IMapServer* map, String*) {
  const ComPtr<IWorkspace> workspace = WorkspaceOf(map);
  const auto isInTopology = [](const auto& entry) { return IsInTopology(entry.second); };
  // Either reason is enough: a workspace that offers validation, or a single table of the map that
  // is in a topology. Both need a writable workspace.
  return IsWritable(workspace) && (query<IValidation>(workspace) || std::ranges::any_of(TablesOf(map), isInTopology));
}

}  // namespace

std::vector<ExtensionType> ExtensionTypes() {
  // The library is looked for beside the program, whatever the working directory.
  const String library = (ProgramPath().parent_path() / "liborvane.so").string();
  // The capabilities are joined by commas without spaces, since OfferWhatTheDataAllows appends to
  // them as text. The first entry has no `needs`, because its offer never declines.
  return {
      {.name = "Orvane",
       .library = library,
       .classId = "C2B5871E-B795-4EF2-8330-C716428633C0"_guid,
       .factories = {"44204A51-68C6-482E-BA3A-AF249B3334E8"_guid},
       .capabilities = "Query,Create,Update,Delete,Uploads,Editing,Extract,Append",
       .scalableFactories = {"034E196A-7BC4-4AEA-9F1E-D74BADF133E3"_guid},
       .offer = OfferWhatTheDataAllows,
       .offeredProperties = {{"includeTopologyLayer", "true"},
                             {"suportsMultipleTopologyLayers", "true"},
                             {"leaveOutRefusedTopologies", "true"},
                             {"exposeNetworkDataset", "true"}}},
      {.name = "VersionManagementServer",
       .library = library,
       .classId = "63F46902-C61E-4522-A30C-46A6CA91A9F5"_guid,
       .capabilities = "create,delete,versionInfos,lockInfos,purgeLock,startEditing,stopEditing,startReading,"
                       "stopReading,deleteForwardEdits,alter,differences,reconcile,conflicts,inspectConflicts,post,"
                       "restoreRows,diagnostics",
       .offer = HasWritableBranches,
       .needs = R"("history": "branches")"},
      {.name = "ParcelFabricServer",
       .library = library,
       .classId = "4CA2E744-B796-4F49-B3DA-A13D03A6EF2D"_guid,
       .capabilities = "build,merge,clip,divide,copyLinesToParcelType,changeParcelType,duplicateParcels,deleteParcels,"
                       "assignFeaturesToRecord,reassignFeaturesToRecord,updateParcelHistory,createSeeds,"
                       "analyzeByLeastSquaresAdjustment,applyLeastSquaresAdjustment,reconstructFromSeeds,"
                       "transferParcel,setParcelLineLabelPosition,shrinkToSeed,mergeParcelPoints",
       .offer = HasWritableFabric,
       .needs = R"("history": "branches" and "fabrics")"},
      {.name = "ValidationServer",
       .library = library,
       .classId = "70746902-C61E-4522-A30C-46A6CA91A9F5"_guid,
       .capabilities = "evaluate,updateErrors,writeErrors",
       .offer = HasSomethingToValidate,
       .needs = R"("validation": true or "topologies")"},
  };
}

}  // namespace orvane
