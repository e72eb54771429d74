#include "sync/creation/replica_json.h"

#include "module/logged_step.h"
#include "service/graphic_orvane.h"
#include "sync/creation/datasets.h"
#include "sync/keys.h"
#include "sync/replica_answers.h"
#include "sync/row_documents.h"

namespace orvane {
namespace {

using namespace replica_keys;

constexpr char kGetGDSDataOutputIntoJSONWriter[] = "GraphicOrvane::GetGDSDataOutputIntoJSONWriter";

void WriteHead(const ReplicaRequest& request, const Replica& replica, JSONWriter& writer) {
  const GraphicOrvane& service = request.call.server;
  const bool isExtract = replica.model == SyncModel::None;
  LogTrace(kGetGDSDataOutputIntoJSONWriter, "replicaName='%s', replicaID='%s'", replica.name, replica.id);
  writer.Write(kReplicaName, replica.name);
  writer.Write(kReplicaId, replica.id);
  if (!isExtract) writer.Write(kTargetType, RestText(replica.target));
  writer.Write(c_transportType, RestText(request.parameters.transportType));
  writer.Write(kResponseType, RestText(ReplicaResponseType::Data));
  if (!isExtract) writer.Write(kSyncModel, RestText(replica.model));
  if (isExtract && !service.info.supportsPerLayerSync) writer.Write(kReplicaServerGen, replica.serverGen);
  WriteGenerations(service, replica, writer);
}

void SerializeDataObjects(const ReplicaRequest& request, const GraphicFeatureLayer& layer, ITable* table,
                          JSONWriter& writer) {
  LogTrace("GraphicOrvane::SerializeDataObjects", "Begin GraphicOrvane.SerializeDataObjects method.");
  QueryFilter filter{.subFields = GetFieldsToInclude(request.parameters, layer)};
  filter.outputReference = table->GetSpatialReference();
  const ComPtr<ICursor> rows = table->Search(filter);
  writer.StartArray(c_features);
  WriteFeatures(layer, *rows, filter, writer);
  writer.EndArray();
}

void SerializeAttachments(const GraphicFeatureLayer& layer, ITable* table, ResultFiles* files, JSONWriter& writer) {
  const ComPtr<IAttachments> attachments = table->GetAttachments();
  if (!attachments) return;
  writer.StartArray(kAttachments);
  attachments->Find({.data = true},
                    [&](const Attachment& attachment) { WriteAttachment(layer, attachment, files, writer); });
  writer.EndArray();
}

void WriteLayer(const ReplicaRequest& request, const GraphicFeatureLayer& layer, ITable* table, ResultFiles& files,
                JSONWriter& writer) {
  writer.StartObject();
  writer.Write(c_id, layer.id);
  Logged([&] { SerializeDataObjects(request, layer, table, writer); }, kGetGDSDataOutputIntoJSONWriter,
         "Failed to serialize objects of %s.", layer.DataSourceTypeAndName());
  ResultFiles* const byAddress = request.parameters.returnAttachmentsDataByUrl ? &files : nullptr;
  Logged([&] { SerializeAttachments(layer, table, byAddress, writer); }, kGetGDSDataOutputIntoJSONWriter,
         "Failed to serialize attachments of %s.", layer.DataSourceTypeAndName());
  writer.EndObject();
}

}  // namespace

void WriteReplicaData(const ReplicaRequest& request, const Replica& replica, IWorkspace* file, ResultFiles& files,
                      JSONWriter& writer) {
  LogTrace(kGetGDSDataOutputIntoJSONWriter, "Begin GraphicOrvane.GetGDSDataOutputIntoJSONWriter method.");
  writer.StartObject();
  WriteHead(request, replica, writer);
  writer.StartArray(c_layers);
  for (const ReplicaDataset& dataset : replica.description.datasets) {
    const GraphicFeatureLayer* layer = LayerShowing(request.call.server, dataset);
    if (!layer) continue;
    const ComPtr<ITable> table =
        Logged([&] { return file->OpenTable(dataset.datasetName); }, kGetGDSDataOutputIntoJSONWriter,
               "Failed to open: %s in Feature Workspace.", dataset.datasetName);
    WriteLayer(request, *layer, table, files, writer);
  }
  writer.EndArray();
  writer.EndObject();
}

}  // namespace orvane
