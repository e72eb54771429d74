/*
 * Creates, lists, alters and unregisters replicas for a service. Creation does most of the work:
 * CheckForm refuses unsuitable requests, PlanPackage turns the request into datasets and layer
 * ids, WriteLayerPart writes layer files and associations, and the server then registers the
 * replica and exports its data, which joins them in one zip. Whatever can fail without a replica
 * comes first, and from registration on a guard covers the remaining steps. The other three
 * operations pass the service's URL along to decide which replicas are meant.
 */
#include "faces/packages/replication.h"

#include <algorithm>

#include "base/archive.h"
#include "base/caller.h"
#include "faces/packages/layer_file.h"
#include "faces/packages/layer_package.h"
#include "geodatabase/names.h"
#include "layer/templates.h"
#include "module/logged_step.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"
#include "sync/creation/datasets.h"
#include "sync/creation/layer_checks.h"
#include "sync/creation/replica_request.h"
#include "sync/result_files.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

constexpr char kCreate[] = "GraphicOrvane::CreateReplicaImpl";

using Layers = std::vector<GraphicFeatureLayer*>;

// Ids that the service does not know are logged and skipped, so a request with one good id out of
// three still succeeds. It fails only when no layer remains, which includes a request without
// table descriptions.
Layers AddNamedLayers(const GraphicOrvane& service, const ZRNReplicaDescription& wanted, ReplicaDatasets& datasets) {
  Layers layers;
  for (const ZRNTableDescription& table : wanted.tableDescriptions.value_or(ZRNTableDescriptions())) {
    GraphicFeatureLayer* layer = service.layers.GetLayer(table.id);
    if (!layer) {
      LogMessage(kLogStep, kCreate, LogCode::Trace, "The layer or table (%d) does not exist in this service.",
                 table.id);
      continue;
    }
    datasets.AddReplicaDataset(*layer, {.useGeometry = !layer->IsTable(), .where = table.definitionExpression});
    layers.push_back(layer);
  }
  if (layers.empty()) Fail(E_INVALIDARG, "Failed to create replica. Input layer list is empty.");
  return layers;
}

// With the rows that belong to rows taken, at every depth. What the service does not publish stays out.
void AddRelatedLayers(const GraphicOrvane& service, Layers layers, ReplicaDatasets& datasets) {
  // The list is also the queue: with A the origin of B and B of C, it starts as A, gains B while A
  // is handled and C while B is. An index is used because push_back may move the elements. The
  // list is a copy, so the caller's stays limited to the layers named in the request.
  for (size_t next = 0; next < layers.size(); ++next) {
    for (const RelateInfo& relation : layers[next]->relations) {
      GraphicFeatureLayer* related = service.layers.GetLayer(relation.relatedId);
      if (!related || relation.role != Role::Origin) continue;
      // Tables are compared, not ids, so a second layer on a table already taken is not added.
      // This also ends the walk when relations form a circle.
      const auto showsSame = [&](auto* layer) { return layer->source.table->IsSame(related->source.table); };
      if (std::ranges::any_of(layers, showsSame)) continue;
      // No rows are chosen for a related layer on its own account, neither by a condition nor by
      // the area.
      datasets.AddReplicaDataset(*related, {.rows = RowChoice::None, .useGeometry = false});
      layers.push_back(related);
    }
  }
}

struct PackagePlan : ReplicaPlan {
  // Those that have a layer file: the ones that the request names.
  Layers layers;
};

PackagePlan PlanPackage(const GraphicOrvane& service, const PackageRequest& request) {
  PackagePlan plan;
  plan.options = {.model = request.options.model,
                  .returnAttachments = request.options.returnAttachments,
                  .attachments = request.options.attachments};
  // Only an unset direction is filled in; one that the caller has chosen stays, even when no
  // attachments are returned.
  if (!plan.options.returnAttachments && plan.options.attachments == AttachmentsSyncDirection::Unset) {
    plan.options.attachments = AttachmentsSyncDirection::None;
  }
  ReplicaDescription& description = plan.description;
  description.serviceUrl = FeatureServiceUrl();
  description.user = CurrentCaller().user;
  if (IGeometry* area = request.description.queryGeometry) {
    Shape shape = area->Get();
    // An area without a usable spatial reference is read as being in the service's own.
    if (!IsUsable(shape.reference)) shape.reference = service.info.spatialReference;
    description.area = MakeGeometry(std::move(shape));
  }

  ReplicaDatasets datasets(service, plan.options, description);
  plan.layers = AddNamedLayers(service, request.description, datasets);
  AddRelatedLayers(service, plan.layers, datasets);
  // Relationships come after both the named and the related layers have been added, and the ids
  // are read last, so the checks below see the complete set.
  datasets.AddRelationships();
  plan.layerIds = datasets.LayerIds();
  // Needed although AddRelatedLayers skips tables already taken, since two layers named in the
  // request may still show the same one.
  if (HasLayersSharingDataset(service, plan.layerIds)) Fail(E_INVALIDARG, kLayersShareDataset);
  description.registration = FindSharedRegistration(service, plan.layerIds);
  CheckRelationshipKeyFieldsVisibility(service, plan.layerIds);
  ValidateDatasets(service, plan.layerIds, description, plan.options.returnAttachments);
  return plan;
}

void WriteLayerPart(const Layers& layers, int32_t documentVersion, const path& folder) {
  GFLayerTableDataMappings associations;
  CreateFolder(folder / kPackageLayersFolder);
  for (GraphicFeatureLayer* layer : layers) {
    // Tables are associated too, though they get no layer file. The entry carries the plain layer
    // name, while the file name below has the id appended.
    associations.push_back({SplitTableName(layer->source.table->Name()).table, layer->name, layer->id});
    if (layer->IsTable()) continue;
    // The id keeps layers of the same name apart: two called "Roads" with ids 3 and 7 are saved
    // under "Roads3" and "Roads7".
    const path file = LayerFilePath(folder / kPackageLayersFolder, Format("%s%d", layer->name, layer->id));
    const ComPtr<IMapLayer> shown = GetFeatureLayer(*layer)->MakeCopy();
    // Fields are hidden on a copy, so the service's own layer keeps its fields as they are.
    shown->HideAllBut(layer->fields.published);
    SaveLayerFile(file, documentVersion, shown);
  }
  SaveAssociations(folder, std::move(associations), documentVersion);
}

void AddData(const path& data, bool zipped, const path& folder) {
  const path target = folder / kPackageDataFolder / "GdsData";
  CreateFolder(target.parent_path());
  // Unzipped data is moved and keeps its extension, so a file ending in ".sqlite" becomes
  // GdsData.sqlite. Zipped data becomes GdsData.zip and the source stays in place. The path is
  // copied each time because replace_extension changes the object it is called on.
  if (!zipped) return std::filesystem::rename(data, path(target).replace_extension(data.extension()));
  Logged([&] { Zip(path(target).replace_extension("zip"), {&data, 1}); }, kCreate, "Failed to compress.");
}

// The first check that fails decides both the code and the element named in the message, so a
// request with a wrong transport and a wrong format hears of the transport only.
void CheckForm(const PackageRequest& request) {
  const auto refuse = [](HRESULT code, const char* element) { Fail(code, Message(Msg::InvalidValue, element)); };
  if (request.transport != GeoDataTransport::Url) refuse(E_INVALIDARG, "TransportType");
  const ExportFormat format = request.form.format;
  if (!request.form.compressed || (format != ExportFormat::Sqlite && format != ExportFormat::FolderGeodatabase)) {
    refuse(E_FAIL, "ExportOptions");
  }
  using enum AttachmentsSyncDirection;
  const ReplicaOptions& options = request.options;
  const bool synchronises = options.model == SyncModel::PerReplica || options.model == SyncModel::PerLayer;
  // An enum may hold a number that none of its names has, so the range is tested. This relies on
  // Unset being the lowest and Bidirectional the highest direction.
  const bool isDirection = options.attachments >= Unset && options.attachments <= Bidirectional;
  if (!synchronises || !isDirection) refuse(E_INVALIDARG, "ReplicaOptions");
}

}  // namespace

GeoData CreateReplica(GraphicOrvane& service, const PackageRequest& request) {
  const OperationTimeLogger timer("GraphicOrvane::CreateReplica", "CreateReplica", LogCode::CreateReplicaBegin,
                                  LogCode::CreateReplicaEnd);
  CheckForm(request);
  const PackagePlan plan = PlanPackage(service, request);

  ResultFiles files(service);
  // This folder is the one entry of the finished zip; ContentFolder in layer_package.cpp steps
  // into such a folder when a package is read.
  const path content = files.Folder() / "Result";
  // Written before the replica is created, so that a failure here has no registration to undo.
  WriteLayerPart(plan.layers, request.documentVersion, content);
  GeoDataServer server = files.MakeGeoDataServer();
  Replica replica;
  GeoData copy;
  const HRESULT created = server.CreateReplica({}, request.replicaName, plan.description, plan.options,
                                               {.format = request.form.format}, &replica, &copy);
  // This line only adds a message that names the replica; the next one ends the call.
  if (created == E_REPLICA_EXISTS) LogError(kCreate, "Replica with same name: %s already exists.", request.replicaName);
  if (Failed(created)) Fail(LogFailure(created, kCreate));

  // From here until Keep, an exception while mapping, packing or delivering takes the new
  // registration back. Keep therefore has to stay behind Deliver, the last step that can fail for
  // want of a file.
  RegistrationGuard registration(service, replica.id);
  const path archive = files.Folder() / Format("_opx_Qvrp%s.zip", GuidText(NewGuid(), false));
  String data;
  ThrowIfFailed(server.LocalFile(copy, {}, &data));
  // At version 5 the data is an archive inside the archive; at 4 it lies in the package as it is.
  AddData(data, request.documentVersion >= kZippedDataVersion, content);
  Zip(archive, {&content, 1});
  GeoData package{.transport = GeoDataTransport::Url, .compressed = true, .address = files.Deliver(archive)};
  registration.Keep();
  return package;
}

std::vector<Replica> GetReplicas(const GraphicOrvane& service) {
  constexpr char kGetReplicas[] = "GraphicOrvane::get_Replicas";
  const OperationTimeLogger timer(kGetReplicas, "get_Replicas", LogCode::GetReplicasBegin, LogCode::GetReplicasEnd);
  std::vector<Replica> replicas;
  const HRESULT listed = ListReplicas(service.data.workspace, &replicas);
  // A workspace that answers E_NOINTERFACE is reported as E_UNEXPECTED; other failures keep their
  // code.
  if (Failed(listed)) Fail(LogFailure(listed == E_NOINTERFACE ? E_UNEXPECTED : listed, kGetReplicas));
  const String url = FeatureServiceUrl();
  // The same test that PackageExchange makes, so the list leaves out replicas that an export or
  // import would refuse.
  std::erase_if(replicas, [&](const Replica& replica) { return !MaySynchronize(replica, url); });
  return replicas;
}

void UnregisterReplica(const GraphicOrvane& service, std::string_view replicaName) {
  constexpr char kUnregisterReplica[] = "GraphicOrvane::UnregisterReplica";
  const OperationTimeLogger timer(kUnregisterReplica, "UnregisterReplica", LogCode::UnregisterReplicaBegin,
                                  LogCode::UnregisterReplicaEnd);
  if (replicaName.empty()) Fail(E_INVALIDARG, Message(Msg::InvalidValue, "ReplicaName"));
  const HRESULT unregistered = kelvo::UnregisterReplica(service.data.workspace, replicaName, FeatureServiceUrl(), true);
  // An unknown name counts as success: the error information is cleared so that it does not linger
  // after a call that returns normally, and a warning is logged. An empty name, however, has
  // already been refused above.
  if (unregistered == E_NO_SUCH_REPLICA) {
    ClearErrorInfo();
    LogWarning(kUnregisterReplica, Msg::NoSuchReplica, replicaName);
  } else if (Failed(unregistered)) {
    Fail(LogFailure(unregistered, kUnregisterReplica));
  }
}

void AlterReplica(const GraphicOrvane& service, const Replica& altered) {
  constexpr char kAlterReplica[] = "GraphicOrvane::AlterReplica";
  const OperationTimeLogger timer(kAlterReplica, "AlterReplica", LogCode::AlterReplicaBegin, LogCode::AlterReplicaEnd);
  const HRESULT changed = kelvo::AlterReplica(service.data.workspace, altered, FeatureServiceUrl());
  // Unlike in UnregisterReplica, every failure is passed on here, including that of a replica that
  // does not exist.
  if (Failed(changed)) Fail(LogFailure(changed, kAlterReplica));
}

}  // namespace orvane
