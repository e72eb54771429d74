#include "sync/replica_answers.h"

#include "request/answers.h"
#include "service/graphic_orvane.h"
#include "sync/keys.h"
#include "sync/replica_layers.h"
#include "sync/sync_parameters.h"

namespace orvane {

using namespace replica_keys;

std::string_view RestText(ReplicaResponseType type) { return TextOf(replicaResponseTypes, static_cast<int32_t>(type)); }

std::vector<String> ReasonsAgainstSync(const Replica& replica) {
  if (!MaySynchronize(replica, replica.serviceUrl)) {
    if (!replica.owner.empty()) return {};
    return {"The replica belongs to nobody. Register the copy as your own, with registerExistingData."};
  }
  return {Format("The replica belongs to the service %s.", replica.serviceUrl)};
}

void WriteGenerations(const GraphicOrvane& service, const Replica& replica, JSONWriter& writer) {
  const bool hasSibling = replica.target == SyncTarget::Server;
  if (replica.model == SyncModel::PerReplica) {
    writer.Write(kReplicaServerGen, replica.serverGen);
    if (hasSibling) writer.Write(kReplicaServerSibGen, replica.siblingGen);
  }
  if (replica.model != SyncModel::PerLayer) return;
  writer.StartArray(kLayerServerGens);
  for (const ReplicaDataset& dataset : replica.description.datasets) {
    if (dataset.leaveOut || !LayerShowing(service, dataset)) continue;
    writer.StartObject();
    writer.Write(c_id, dataset.layerId);
    writer.Write(kServerGen, dataset.serverGen);
    if (hasSibling) writer.Write(kServerSibGen, dataset.siblingGen);
    writer.EndObject();
  }
  writer.EndArray();
}

void WriteReplicaResponse(const GraphicOrvane& service, const Replica& replica, ReplicaResponseType type,
                          bool withTargetType, std::string_view url, RestResponse& response,
                          std::span<const String> warnings) {
  using enum ReplicaResponseType;
  JSONWriter writer;
  writer.StartObject();
  writer.Write(c_transportType, RestText(TransportType::Url));
  writer.Write(kResponseType, RestText(type));
  if (type == Data || type == Edits || type == NoEdits) WriteGenerations(service, replica, writer);
  if (!replica.id.empty()) writer.Write(kReplicaId, replica.id);
  writer.Write(kReplicaName, replica.name);
  if (withTargetType) writer.Write(kTargetType, RestText(replica.target));
  writer.Write(kUrl, url);
  if (!warnings.empty()) {
    writer.StartArray(kWarnings);
    for (const String& warning : warnings) writer.Write({}, warning);
    writer.EndArray();
  }
  writer.EndObject();
  AnswerDocument(response, writer);
}

}  // namespace orvane
