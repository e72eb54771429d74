/*
 * Registers a new replica modelled on one that the service already has, and writes the answer to
 * registrations. The reference is found first and checked against the caller; its description is
 * then copied, with the caller and the generations of the request put in, and registered.
 * AnswerRegistration also serves replicas that are registered for a server. It reads the new
 * replica back and sends its name, id and generations either in the response or as a file with an
 * address, and it keeps the registration only once that is done.
 */
#include "sync/creation/registration.h"

#include <algorithm>

#include "base/caller.h"
#include "layer/graphic_feature_layer.h"
#include "map/row_access.h"
#include "request/answers.h"
#include "rest/jobs.h"
#include "service/graphic_orvane.h"
#include "sync/creation/datasets.h"
#include "sync/keys.h"
#include "sync/replica_answers.h"
#include "sync/result_files.h"
#include "sync/row_documents.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

using namespace replica_keys;

Replica FindReferenceReplica(const ReplicaRequest& request, const ServerAndRestLogReporter& reporter) {
  const GraphicOrvane& service = request.call.server;
  const String& id = request.parameters.refReplicaId;
  // By name anybody could guess it; the id is known only to those who have the file.
  Replica reference;
  // Text that is no GUID is refused before the search, so a replica's name cannot stand in for its
  // id.
  if (!GuidOf(id) || !Readable(FindReplica(service.data.workspace, id, &reference))) {
    Fail(reporter.RefuseWithStatus(404, "Reference Replica with GUID (%s) does not exist on the server.", id));
  }
  const bool ignoreDomain = service.settings.ignoreServiceDomainForReferenceReplicaValidation || IsScalableCaller();
  // The search covers the workspace, which other services may share, so the address tells whether
  // the replica is one of this service. With ignoreDomain the comparison is told to disregard the
  // domain.
  if (!SameService(reference.serviceUrl, FeatureServiceUrl(), ignoreDomain)) {
    Fail(reporter.RefuseWithStatus(404, "Replica with GUID (%s) does not exist on the server.", id));
  }
  return reference;
}

// Layers that are not named take no part. Attachments carry their layer's id, and so go with it.
void TakeLayerGenerations(std::span<const LayerGenerations> given, ReplicaDescription& description) {
  for (ReplicaDataset& dataset : description.datasets) {
    const auto own = std::ranges::find(given, dataset.layerId, &LayerGenerations::id);
    if (own != given.end()) dataset.serverGen = own->serverGen;
    // If only layer 1 is given, with generation 50, its dataset gets 50, that of layer 2 is left
    // out, and one with the id -1 is not touched. A dataset that the reference left out stays out
    // even when it is named.
    dataset.leaveOut |= own == given.end() && dataset.layerId >= 0;
  }
}

ReplicaDescription DescribeLike(const ReplicaRequest& request, const Replica& reference) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  ReplicaDescription description = reference.description;
  // If the reference does not upload, the new replica only downloads, whatever the request asks
  // for.
  description.direction = Uploads(reference.direction) ? request.direction : SyncDirection::Download;
  description.serviceUrl = FeatureServiceUrl();
  description.user = CurrentCaller().user;
  // Without a generation above 0 the datasets keep those of the reference.
  if (parameters.refReplicaServerGen > 0) {
    for (ReplicaDataset& dataset : description.datasets) dataset.serverGen = parameters.refReplicaServerGen;
  }
  // Comes after the number for the whole replica, so that a layer's own number wins: with 30 for
  // all and 45 for layer 2, layer 2 ends at 45.
  if (reference.model == SyncModel::PerLayer && parameters.refLayerServerGens) {
    TakeLayerGenerations(*parameters.refLayerServerGens, description);
  }
  return description;
}

// Whether its rows were chosen by who its owner is: as their creator, or as the CURRENT_USER of the layer's definition.
bool IsPersonal(const GraphicFeatureLayer& layer, const ReplicaDataset& dataset, const String& owner) {
  return ChoosesRowsOf(owner, *layer.source.table->Info(), dataset.where) ||
         NamesUser(layer.source.definitionExpression);
}

// The new replica keeps the conditions of its reference, under which another user's own rows would never come down.
void CheckFitsCaller(const ReplicaRequest& request, const ServerAndRestLogReporter& reporter,
                     const Replica& reference) {
  // The owner of the reference may copy it freely, since rows chosen for that user are the right
  // ones.
  if (EqualNoCase(reference.owner, CurrentCaller().user)) return;
  // The description is made as it would be registered, so a personal layer that this request
  // leaves out is no reason to refuse.
  for (const ReplicaDataset& dataset : DescribeLike(request, reference).datasets) {
    const GraphicFeatureLayer* layer = request.call.server.layers.GetLayer(dataset.layerId);
    if (dataset.leaveOut || !layer || !IsPersonal(*layer, dataset, reference.owner)) continue;
    Fail(reporter.RefuseWithStatus(
        403, "The reference replica holds another user's rows of layer %d. Create a replica of your own.", layer->id));
  }
}

void WriteRegistration(const ReplicaRequest& request, const Replica& replica, JSONWriter& writer) {
  writer.StartObject();
  writer.Write(kReplicaName, replica.name);
  writer.Write(kReplicaId, replica.id);
  writer.Write(c_transportType, RestText(request.parameters.transportType));
  writer.Write(kResponseType, RestText(ReplicaResponseType::Info));
  writer.Write(kSyncModel, RestText(replica.model));
  WriteGenerations(request.call.server, replica, writer);
  writer.EndObject();
}

}  // namespace

void RegisterReplicaByReference(ReplicaRequest& request) {
  const ServerAndRestLogReporter reporter(request.call, "GraphicOrvane::RegisterReplicaByReference");
  const Replica reference = FindReferenceReplica(request, reporter);
  // Comes before the job, so that a caller who may not have these rows is refused at once.
  CheckFitsCaller(request, reporter, reference);
  if (request.WantsJob()) return ThrowIfFailed(ProcessAsyncOperation(request.call));
  SetDefaultReplicaName(request);

  const ReplicaDescription description = DescribeLike(request, reference);
  // The request takes over the direction that was settled, since PrepareVersion and
  // AnswerRegistration are given the request and not the description.
  request.direction = description.direction;
  String version, id;
  ReplicaSteps steps;
  // With the other models the version stays empty and is passed on like that.
  if (reference.model == SyncModel::PerReplica) version = PrepareVersion(request, steps);

  const ZRNSyncRESTParameters& parameters = request.parameters;
  // Model and attachments come from the reference and not from the request, because the client
  // already holds data made that way.
  const ReplicaOptions options{
      .model = reference.model, .returnAttachments = reference.withAttachments, .attachments = reference.attachments};
  ResultFiles files(request.call.server);
  const HRESULT registered =
      files.MakeGeoDataServer().RegisterReplica(version, parameters.replicaName, reference.id, description, options,
                                                parameters.refReplicaServerGen, -1, &id, steps);
  if (Failed(registered)) Fail(reporter.RefuseWithCause("Failed to register replica on the server.", 500));
  AnswerRegistration(request, id, files);
}

void AnswerRegistration(const ReplicaRequest& request, const String& replicaId, ResultFiles& files) {
  const GraphicOrvane& service = request.call.server;
  const ServerAndRestLogReporter reporter(request.call, "GraphicOrvane::GenerateResponseForRegisterReplicaByReference");
  // Set up before the replica is read back, so that a refusal or a failed delivery below ends
  // without Keep.
  RegistrationGuard registration(service, replicaId);
  Replica replica;
  ResultDocument document;
  // Another request may have unregistered it already.
  if (!Readable(FindReplica(service.data.workspace, replicaId, &replica))) {
    Fail(reporter.RefuseWithStatus(404,
                                   "Failed to register replica. Replica with GUID (%s) does not exist on the server.",
                                   request.parameters.refReplicaId));
  }
  // The transport decides where the document goes: to a file for Url, and otherwise to the text of
  // the writer.
  document.Open(files, request.parameters.transportType == TransportType::Url);
  WriteRegistration(request, replica, document.Writer());
  // The document must be finished before its text is taken or its file delivered.
  document.Finish();

  // No file means that the document itself is the response. Otherwise the response carries only
  // the address of the file.
  if (document.File().empty()) {
    AnswerDocument(request.call.response, document.Writer().TakeText());
  } else {
    const String url = files.Deliver(document.File());
    WriteReplicaResponse(service, replica, ReplicaResponseType::Info, false, url, request.call.response);
  }
  registration.Keep();
}

}  // namespace orvane
