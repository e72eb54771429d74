/*
 * Turns a replica and the request's "syncLayers" into the list of SyncLayer entries that
 * GeoDataServer synchronises. ReadEntries parses what the client asks for each layer, NamedLayers
 * or LayersOfReplica picks the published layers that take part, and AddLayer gives each its row
 * conditions, edit rights and write callback, followed by its attachment table if it has one. The
 * write callback keeps a reference to the published layer, so the service's layers must outlive
 * the list. Trouble with the request is thrown through Fail, and callers turn it into an HRESULT.
 * The options and the webhook events of a synchronisation are also settled here.
 */
#include "sync/exchange/sync_layers.h"

#include <algorithm>

#include "edit/engine.h"
#include "edit/rows/client_rows.h"
#include "edit/rows/network_edits.h"
#include "edit/table_edits.h"
#include "geodatabase/attachments.h"
#include "layer/membership.h"
#include "layer/versioned_table.h"
#include "map/row_access.h"
#include "service/graphic_orvane.h"
#include "sync/keys.h"
#include "sync/replica_layers.h"

namespace orvane {
namespace {

using namespace replica_keys;

constexpr char kGetSyncLayersForGPSyncReplica[] = "GraphicOrvane::GetSyncLayersForGPSyncReplica";

// Brings uploaded rows into a layer by the way that the rows of any edit take.
class UploadedRows {
 public:
  UploadedRows(const GraphicFeatureLayer& layer, bool knowsCurves) : m_layer(layer), m_knowsCurves(knowsCurves) {}

  // A row with a stored counterpart is an update, and one without is an add. Each kind has its own
  // ClientRows, opened at the first such row and kept for the rest, so a delta of adds alone never
  // opens the one for updates. Validation precedes writing, so a refused row leaves `row`
  // untouched by Write.
  HRESULT Write(IRow* stored, IPropertySet* attributes, IGeometry* shape, IRow* row, EditError* error) {
    std::optional<ClientRows>& client = stored ? m_updates : m_adds;
    const ClientRows::Purpose purpose = stored ? ClientRows::Purpose::Update : ClientRows::Purpose::Add;
    // If opening throws, the optional stays empty, the row fails with that error, and the next row
    // of this kind tries again.
    if (!client) RETURN_IF_FAILED(Guarded([&] { Open(purpose, client); }));
    DataObject object;
    object.properties = attributes;
    object.geometry = shape;
    RETURN_IF_FAILED(client->Validate(&object, stored, error));
    RETURN_IF_FAILED(client->Write(object, row, error));
    // Rows written by the network end with its own check, and do not reach the clearing of the
    // shape below.
    if (IsWrittenByNetwork(m_layer)) return CheckNetworkRow(m_layer, row);
    const int shapeField = row->GetFields().FindType(FieldType::Geometry);
    // A shape normally arrives as `shape`. When the attributes name the shape field, the upload
    // means to empty it, which is done after Write and only where the layer lets geometry be
    // updated.
    const bool clearsShape = shapeField >= 0 && attributes->Find(row->GetFields()[shapeField].name);
    if (!clearsShape || !m_layer.settings.allowGeometryUpdates) return S_OK;
    return Guarded([&] { row->PutValue(shapeField, Variant::Null()); });
  }

 private:
  // The platform has brought the shapes into the reference of the data.
  void Open(ClientRows::Purpose purpose, std::optional<ClientRows>& client) const {
    const DataObjects none;
    DataObjectsSource source(none);
    source.spatialReference = m_layer.geometry.spatialReference;
    const EditOptions options{.trueCurveClient = m_knowsCurves, .datesAsStored = true};
    client.emplace(m_layer, purpose, "GraphicOrvane::SynchronizeReplica", m_layer.source.table, source, options);
  }

  // A reference, not a copy: the layer has to live as long as any SyncLayer that holds this
  // callback.
  const GraphicFeatureLayer& m_layer;
  const bool m_knowsCurves;
  std::optional<ClientRows> m_adds, m_updates;
};

// For rows that tell of features. Those of today tell what an upload may touch, but not what may be sent, which has
// also come and gone since.
void AddMentionAccess(const GraphicFeatureLayer& layer, const String& version, SyncLayer& own) {
  const ComPtr<ITable> table = GetTableInVersionAndMoment(layer, kGetSyncLayersForGPSyncReplica, version, -1);
  const std::pair<Access, Condition*> wanted[] = {
      {Access::Query, &own.readable}, {Access::Update, &own.updatable}, {Access::Delete, &own.deletable}};
  for (const auto& [kind, condition] : wanted) {
    String reach = GetMentionAccess(layer.source.mapLayer->Ownership(), table, CurrentCaller(), kind);
    // For reading, any limit at all closes the table: a non-empty condition is replaced by one
    // that no row meets. Update and delete keep the condition as it came.
    if (kind == Access::Query && !reach.empty()) reach = "1 = 0";
    *condition = And(reach, std::move(*condition));
  }
}

// Reading is limited by the whole query condition, but updates and deletes by ownership alone,
// with the definition kept apart in `own.definition`. Mention access comes last because it narrows
// the conditions set here, and an assignment after it would undo that.
void AddRowAccess(const GraphicFeatureLayer& layer, const String& version, SyncLayer& own) {
  const auto accessFor = [&](Access wanted) { return GetRowAccess(layer.source.mapLayer, CurrentCaller(), wanted); };
  const RowAccess query = accessFor(Access::Query);
  own.readable = query.Where();
  own.shown = ShownRows(layer.source.mapLayer, CurrentCaller());
  own.definition = query.definition;
  own.updatable = accessFor(Access::Update).ownership;
  own.deletable = accessFor(Access::Delete).ownership;
  own.readable.SetDates(layer.time.dates);
  own.definition.SetDates(layer.time.dates);
  if (TellsOfFeatures(layer.membership.role)) AddMentionAccess(layer, version, own);
}

// Adds the layer and its attachment table with the direction and the generations of `own`.
void AddLayer(const GraphicFeatureLayer& layer, const Replica& replica, SyncLayer own, bool knowsCurves,
              std::vector<SyncLayer>& layers) {
  own.layerId = layer.id;
  // Copied before the layer's own settings are filled in. The attachment table thus shares the id,
  // direction and generations, but has none of the conditions, field names, edit flags or write
  // callback.
  SyncLayer files = own;
  own.table = layer.source.table->Name();
  // A layer that is closed to outside edits takes none of the three kinds, whatever TakesEdits
  // says of them.
  const bool isOpen = IsLayerExternallyEditable(layer);
  own.namesOtherRows = IsWrittenByNetwork(layer);
  own.takesInserts = isOpen && TakesEdits(layer, EditKind::Create);
  own.takesUpdates = isOpen && TakesEdits(layer, EditKind::Update);
  own.takesDeletes = isOpen && TakesEdits(layer, EditKind::Delete);
  AddRowAccess(layer, replica.versionId, own);
  for (const Field& field : layer.fields.published) own.fields.push_back(field.name);
  own.dates = layer.time.dates;
  // Held by a shared pointer, so copies of the callback work with the same UploadedRows and the
  // ClientRows that it has already opened.
  own.write = std::bind_front(&UploadedRows::Write, std::make_shared<UploadedRows>(layer, knowsCurves));
  layers.push_back(std::move(own));
  if (!layer.attachments.hasAttachments) return;

  files.table = layer.attachments.manager->GetTable()->Name();
  files.isAttachmentTable = true;
  // So that those which are sent are refused, and not lost.
  if (replica.attachments == AttachmentsSyncDirection::None) files.direction = SyncDirection::Download;
  layers.push_back(std::move(files));
}

// Every layer starts from `like`, so all share one direction and one set of generations. Datasets
// marked leaveOut, or that no published layer shows, are passed over in silence, and the result
// may be empty.
std::vector<SyncLayer> LayersOfReplica(const GraphicOrvane& service, const Replica& replica, const SyncLayer& like,
                                       bool knowsCurves) {
  std::vector<SyncLayer> layers;
  for (const ReplicaDataset& dataset : replica.description.datasets) {
    const GraphicFeatureLayer* layer = dataset.leaveOut ? nullptr : LayerShowing(service, dataset);
    if (layer) AddLayer(*layer, replica, like, knowsCurves, layers);
  }
  return layers;
}

struct LayerEntry {
  ComPtr<IJSONObject> json;
  int32_t id = -1;
  // None: the policy leaves the layer out.
  std::optional<SyncDirection> direction;
};

// An entry without a direction takes the request's. A snapshot is a known word but is refused
// under every policy, and the policy is asked only about words that are not known. For example,
// IgnoreLayers drops a layer with a misspelt direction, yet a layer that asks for a snapshot still
// fails the request.
std::optional<SyncDirection> ReadDirection(const ZRNSyncRESTParameters& parameters, InvalidSyncDirectionPolicy policy,
                                           const LayerEntry& entry) {
  if (!IsGiven(entry.json, kSyncDirection)) return parameters.syncDirection;
  String text;
  Take(entry.json, kSyncDirection, &text);
  if (const std::optional<int32_t> code = CodeOfNoCase(syncDirections, text)) {
    if (const SyncDirection direction{*code}; direction != SyncDirection::Snapshot) return direction;
    Fail(E_FAIL, Format("Direction %s is not supported. Failed to process Layer %d", text, entry.id));
  }
  switch (policy) {
    case InvalidSyncDirectionPolicy::Fail:
      Fail(E_FAIL, Format("Direction %s is invalid. Failed to process Layer %d.", text, entry.id));
    case InvalidSyncDirectionPolicy::UseBidirectional:
      return SyncDirection::Bidirectional;
    case InvalidSyncDirectionPolicy::IgnoreLayers:
      return std::nullopt;
    default:
      return parameters.syncDirection;
  }
}

std::vector<LayerEntry> ReadEntries(const ZRNSyncRESTParameters& parameters, InvalidSyncDirectionPolicy policy) {
  std::vector<LayerEntry> entries;
  for (int32_t i = 0; parameters.syncLayers && i < parameters.syncLayers->Count(); ++i) {
    LayerEntry entry;
    // One entry that cannot be read, or has no id, refuses the whole request, since skipping it
    // would leave a layer unsynchronised without a word.
    if (!parameters.syncLayers->Get(i, &entry.json) || !Take(entry.json, c_id, &entry.id))
      Fail(RefuseParameter(E_PARAMETER_VALUE, "syncLayers"));
    entry.direction = ReadDirection(parameters, policy, entry);
    entries.push_back(std::move(entry));
  }
  return entries;
}

// One that the direction does not need may be unreadable.
void ReadGeneration(const LayerEntry& entry, std::string_view key, bool isNeeded, Moment* generation) {
  const String fault = ReadGenerationNumber(entry.json, key, generation);
  if (isNeeded) {
    if (!fault.empty()) Fail(LogAndRefuse(E_FAIL, kGetSyncLayersForGPSyncReplica, "In Layer %d, %s", entry.id, fault));
  } else if (IsGiven(entry.json, key)) {
    LogTrace(kGetSyncLayersForGPSyncReplica, "SyncDirection is %s - Ignoring %s for Layer %d.",
             RestText(*entry.direction), key, entry.id);
  }
}

std::vector<SyncLayer> NamedLayers(const GraphicOrvane& service, const Replica& replica,
                                   const ZRNSyncRESTParameters& parameters, SyncDirection granted) {
  if (!parameters.syncLayers) Fail(LogAndRefuse(E_POINTER, kGetSyncLayersForGPSyncReplica, "Missing syncLayers."));
  if (parameters.syncLayers->Count() == 0)
    Fail(LogAndRefuse(E_FAIL, kGetSyncLayersForGPSyncReplica, "Empty syncLayers."));
  std::vector<SyncLayer> layers;
  std::vector<String> excluded;
  for (const LayerEntry& entry : ReadEntries(parameters, service.settings.invalidLayerSyncDirectionPolicy)) {
    if (!entry.direction) {
      excluded.push_back(std::to_string(entry.id));
      continue;
    }
    // A one-way grant overrides the entry, and a two-way grant leaves the entry its choice. With
    // Upload granted, an entry that asks for Bidirectional goes as Upload. The request's
    // generation is the starting value for entries that bring none of their own.
    SyncLayer own{.serverGen = parameters.replicaServerGen,
                  .direction = granted == SyncDirection::Bidirectional ? *entry.direction : granted};
    ReadGeneration(entry, kServerGen, Downloads(own.direction), &own.serverGen);
    // Sibling generations are read only for replicas whose target is a server. For others the
    // field keeps its default, and an entry's value is not looked at.
    if (replica.target == SyncTarget::Server) {
      own.siblingGen = parameters.replicaServerSibGen;
      ReadGeneration(entry, kServerSibGen, Uploads(own.direction), &own.siblingGen);
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(entry.id);
    // The map may leave out a layer of the replica for a while: it keeps its generation.
    if (!layer && std::ranges::count(replica.description.datasets, entry.id, &ReplicaDataset::layerId) > 0) continue;
    // Reached only by an id that neither the service nor the replica knows, which is an error of
    // the client and not a passing state of the map.
    if (!layer) Fail(LogAndRefuse(E_INVALIDARG, kGetSyncLayersForGPSyncReplica, Msg::InvalidLayerId, entry.id));
    // The answer has no generation for a layer that the replica lacks.
    const auto showsIt = [&](const ReplicaDataset& dataset) {
      return !dataset.leaveOut && LayerShowing(service, dataset) == layer;
    };
    // The service has this layer, but no dataset that takes part in the replica shows it. It is
    // skipped rather than refused.
    if (std::ranges::none_of(replica.description.datasets, showsIt)) continue;
    AddLayer(*layer, replica, own, parameters.editsUploadIsGeodatabase, layers);
  }
  if (!excluded.empty())
    LogTrace(kGetSyncLayersForGPSyncReplica, "Ids of excluded layers due to invalid syncDirection: %s",
             Join(excluded, ", "));
  return layers;
}

// Generations below zero count as missing, and 0 passes. A traditional replica needs the server
// generation in every direction, others only to download. The sibling generation is demanded only
// of a traditional replica between servers that uploads.
void CheckReplicaGenerations(const Replica& replica, const ZRNSyncRESTParameters& parameters, SyncDirection direction) {
  constexpr char kClassic[] = "GraphicOrvane::GetSyncLayersForGPReplica";
  if (parameters.replicaServerGen < 0 && replica.isTraditional) {
    Fail(LogAndRefuse(E_FAIL, kClassic, "Invalid or missing replicaServerGen"));
  }
  if (parameters.replicaServerGen < 0 && Downloads(direction)) {
    Fail(LogAndRefuse(E_FAIL, kGetSyncLayersForGPSyncReplica, Msg::InvalidParameterValue, kReplicaServerGen,
                      parameters.replicaServerGen));
  }
  const bool needsSibling = replica.isTraditional && replica.target == SyncTarget::Server && Uploads(direction);
  if (needsSibling && parameters.replicaServerSibGen < 0) {
    Fail(LogAndRefuse(E_FAIL, kClassic, Msg::InvalidParameterValue, kReplicaServerSibGen,
                      parameters.replicaServerSibGen));
  }
}

}  // namespace

SyncDirection ReadLayerSyncDirection(const ZRNSyncRESTParameters& parameters, InvalidSyncDirectionPolicy policy) {
  std::optional<SyncDirection> common;
  for (const LayerEntry& entry : ReadEntries(parameters, policy)) {
    // Equal directions stay as they are, and any difference widens the result to Bidirectional,
    // where it then remains. Upload, Upload gives Upload, while Upload, Download gives
    // Bidirectional. Entries that the policy leaves out have no say, and if none is left the
    // request's own direction holds.
    if (entry.direction) common = !common || common == entry.direction ? entry.direction : SyncDirection::Bidirectional;
  }
  return common.value_or(parameters.syncDirection);
}

std::vector<SyncLayer> GetSyncLayers(const GraphicOrvane& service, const Replica& replica,
                                     const ZRNSyncRESTParameters& parameters, SyncDirection granted) {
  std::vector<SyncLayer> layers;
  if (replica.model == SyncModel::PerLayer) {
    layers = NamedLayers(service, replica, parameters, granted);
  } else {
    CheckReplicaGenerations(replica, parameters, granted);
    const SyncLayer like{.serverGen = parameters.replicaServerGen, .direction = granted};
    layers = LayersOfReplica(service, replica, like, parameters.editsUploadIsGeodatabase);
  }
  // Every layer may have been skipped on the way here, by policy, by the map or by the replica. An
  // empty list would synchronise nothing and still look like success.
  if (layers.empty()) Fail(LogAndRefuse(E_FAIL, kGetSyncLayersForGPSyncReplica, "No valid layers to process."));
  return layers;
}

std::vector<SyncLayer> GetPackageLayers(const GraphicOrvane& service, const Replica& replica) {
  // Packages bring no directions or generations per layer, so the defaults of SyncLayer stand, and
  // clients of this form are taken to know true curves.
  return LayersOfReplica(service, replica, {}, true);
}

SyncOptions ServiceSyncOptions(const GraphicOrvane& service, std::optional<std::string_view> capabilities,
                               RequestOrigin origin) {
  // The fields not named here keep their defaults. Callers add layers, reference and delta path
  // afterwards, as assigning this result replaces the whole of their options.
  const EditRights may = RightsOfCaller(service, capabilities, origin);
  return {.mayInsert = may.create,
          .mayUpdate = may.update,
          .mayDelete = may.remove,
          .sendMovedOut = service.settings.syncRowsMovedOutsideFilter,
          .enforceWhere = service.settings.enforceDefinitionQueryDuringEdit};
}

// What the service's own listeners have heard includes rows that were undone.
void SendSyncWebhookEvents(GraphicOrvane& service, const UploadSummary& upload) {
  // Cleared even when nothing is sent, so that what was collected during the upload cannot leak
  // into a later message. The event is then built from the upload's own summary.
  service.webhooks.Clear();
  if (upload.events == 0 || !service.webhooks.HasConfiguredEditEvents()) return;
  service.webhooks.SetEditEvents({upload.events});
  service.webhooks.SendEventMessageToServerQueue({upload.first, upload.last}, upload.moment);
}

}  // namespace orvane
