/*
 * Refuses layers that cannot be replicated together, because of missing GlobalIDs, exclusion from
 * sync, mixed registration types, hidden fields or untracked changes. The public functions are
 * separate passes over the same layer ids and share no state, so a caller may use those it needs.
 * A fault is logged and ends the pass through Fail, so the client hears of the first one only. The
 * ids must be those of existing layers, since what GetLayer gives for them is used directly.
 */
#include "sync/creation/layer_checks.h"

#include <algorithm>
#include <map>

#include "geodatabase/history.h"
#include "json/vocabulary.h"
#include "layer/editor_tracking.h"
#include "layer/fields.h"
#include "module/log.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr char kValidate[] = "GraphicOrvane::ValidateDatasets";

void CheckKeyField(const GraphicFeatureLayer& layer, std::string_view field) {
  if (FindPropertyInfo(layer, field)) return;
  // The text is built once, so that the log and the failure carry the same words.
  const String text = Message(Msg::KeyFieldNotVisible, layer.id, layer.name, field);
  LogMessage(kLogFailure, "GraphicOrvane::CheckRelationshipKeyFieldsVisibility", LogCode::KeyFieldNotVisible, text);
  Fail(E_FAIL, text);
}

// Relationships name the lowest layer that shows a table, which need not be the one that is taken.
const GraphicFeatureLayer* TakenLayerLike(const GraphicOrvane& service, std::span<const int32_t> layerIds, int32_t id) {
  const GraphicFeatureLayer* named = service.layers.GetLayer(id);
  for (const int32_t takenId : layerIds) {
    const GraphicFeatureLayer* taken = service.layers.GetLayer(takenId);
    // Tables are compared and not ids. If a relationship names layer 2, but layer 5 shows the same
    // table and is the one taken, layer 5 is the answer. The result is null when no taken layer
    // shows that table.
    if (named && taken->source.table->IsSame(named->source.table)) return taken;
  }
  return nullptr;
}

void ValidateLayer(const GraphicFeatureLayer& layer, SyncDataOptions data, bool returnAttachments) {
  if (!layer.HasGlobalIDField()) {
    Fail(LogAndRefuse(E_FAIL, kValidate, "Layer/ Table: %d does not have GlobalID field. Failed to create Replica.",
                      layer.id));
  }
  // Nobody can ask for a network's dirty areas and diagrams, but they come with the whole of it.
  const bool comesWithNetwork =
      layer.membership.controller == DatasetType::UtilityNetwork && data.Has(SyncDataOptions::UtilityNetwork);
  if (layer.versioning.excludeFromSync && !comesWithNetwork) {
    Fail(LogAndRefuse(E_INVALIDARG, kValidate, "Layer/ Table: %d is excluded from Sync.", layer.id));
  }
  // The attachment table needs GlobalIDs only when attachments are to be returned; otherwise a
  // layer without them there still passes.
  if (returnAttachments && layer.attachments.hasAttachments && !layer.attachments.tableHasGlobalId) {
    Fail(LogAndRefuse(
        E_FAIL, kValidate,
        "Attachments storage table of Layer/ Table: %d does not have GlobalID field. Failed to create Replica",
        layer.id));
  }
}

// Called once at least one layer is not tracked. Replicas that go one way pass here, whatever
// their data.
void CheckUntrackedData(const GraphicOrvane& service, const ReplicaDescription& description) {
  if (description.direction != SyncDirection::Bidirectional) return;
  const VersionCreationRule rule = GetSyncVersionCreationRule(service);
  const bool getsBranch = service.data.hasBranchVersionedData &&
                          (rule == VersionCreationRule::PerUser || rule == VersionCreationRule::PerDownloadedMap);
  // The server target is tested first, so it gets its own message even where a branch version
  // would be refused below. Archived data without versions is a reason for refusal only with this
  // target.
  if (description.target == SyncTarget::Server && (getsBranch || service.data.hasNonVersionedArchivedData)) {
    Fail(LogAndRefuse(E_INVALIDARG, kValidate, Msg::ServerReplicaNeedsTracking));
  }
  // A bidirectional replica that gets no branch version passes from here on, although its data is
  // not tracked.
  if (!getsBranch) return;
  Fail(LogAndRefuse(E_INVALIDARG, kValidate, Msg::ReplicaVersionNeedsTracking, VersionCreationRuleToString(rule)));
}

}  // namespace

Registration FindSharedRegistration(const GraphicOrvane& service, std::span<const int32_t> layerIds) {
  std::map<Registration, int32_t> counts;
  // Layers are counted by type. Three layers of which two share a type give two entries, 2 and 1,
  // and are refused with those counts; a single entry is the shared type itself.
  for (const int32_t id : layerIds) ++counts[service.layers.GetLayer(id)->versioning.registrationType];
  if (counts.size() <= 1) return counts.empty() ? Registration::NotVersioned : counts.begin()->first;

  std::vector<String> summary;
  for (const auto& [registration, count] : counts) {
    summary.push_back(Format("%s: %d", TextOf(dataRegistrationTypes, static_cast<int32_t>(registration)), count));
  }
  Fail(LogAndRefuse(E_FAIL, "GraphicOrvane::GenerateDatasetsForReplication",
                    "Inconsistent data registration types for layers - registration type counts: %s",
                    Join(summary, ", ")));
}

void CheckEditorTrackingFieldsVisibility(const GraphicOrvane& service, std::span<const int32_t> layerIds) {
  const auto showsAll = [&](int32_t id) { return HasAllEditorTrackingFields(*service.layers.GetLayer(id)); };
  if (std::ranges::all_of(layerIds, showsAll)) return;
  Fail(LogAndRefuse(E_FAIL, "GraphicOrvane::CheckEditorTrackingFieldsVisibility",
                    "Failed to create replica. Editor tracking fields must be visible."));
}

void CheckRelationshipKeyFieldsVisibility(const GraphicOrvane& service, std::span<const int32_t> layerIds) {
  for (const int32_t id : layerIds) {
    const GraphicFeatureLayer& layer = *service.layers.GetLayer(id);
    for (const RelateInfo& relation : layer.relations) {
      // A relationship with a side that is not taken cannot be followed offline, so its key fields
      // may stay hidden.
      if (!TakenLayerLike(service, layerIds, relation.relatedId)) continue;
      CheckKeyField(layer, relation.keyField);
      // The table that holds the links is checked only if it is taken as well; its key must then
      // be visible too.
      if (const GraphicFeatureLayer* links = TakenLayerLike(service, layerIds, relation.tableId)) {
        CheckKeyField(*links, relation.keyFieldInTable);
      }
    }
  }
}

void ValidateDatasets(const GraphicOrvane& service, std::span<const int32_t> layerIds,
                      const ReplicaDescription& description, bool returnAttachments) {
  bool allTracked = true;
  for (const int32_t id : layerIds) {
    const GraphicFeatureLayer& layer = *service.layers.GetLayer(id);
    // These faults refuse the replica at the first layer that has one, whatever the direction is.
    ValidateLayer(layer, description.data, returnAttachments);
    // Attachments always have the history of their layer.
    if (IsChangeTracked(*layer.source.table->Info())) continue;
    // Missing tracking is no refusal by itself. The loop goes on, so that the log names each such
    // layer, and the description decides afterwards whether it matters.
    LogStep(kValidate, "Layer/ Table: %d is not replica tracked.", id);
    allTracked = false;
  }
  if (!allTracked) CheckUntrackedData(service, description);
}

}  // namespace orvane
