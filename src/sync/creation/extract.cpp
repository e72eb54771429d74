#include "sync/creation/extract.h"

#include "converters/conversion.h"
#include "geodatabase/snapshot.h"
#include "host/host_log.h"
#include "request/output_files.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"
#include "sync/creation/durable_output.h"
#include "sync/creation/exported_layers.h"
#include "sync/creation/layer_checks.h"
#include "sync/creation/replica_output.h"
#include "sync/replica_answers.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::Extract";

HRESULT PlanExtract(const ReplicaRequest& request, ReplicaPlan* plan) {
  RETURN_IF_FAILED(PlanReplica(request, plan));
  return HasLayersSharingDataset(request.call.server, plan->layerIds) ? Refuse(E_INVALIDARG, kLayersShareDataset)
                                                                      : S_OK;
}

// For a file that holds no replica, or of which nothing more is known than its address.
HRESULT AnswerAddress(const ReplicaRequest& request, std::string_view url, std::span<const String> warnings) {
  Replica none;
  none.model = SyncModel::None;
  return WriteReplicaResponse(request.call.server, none, ReplicaResponseType::Data, false, url, request.call.response,
                              warnings);
}

HRESULT ConvertAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, ResultFiles& files,
                          DurableOutput* durable) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  Conversion conversion{.format = DataFormatToString(parameters.dataFormat),
                        .reference = plan.description.reference,
                        .folder = files.Folder(),
                        .datesInSeconds = parameters.exportDatesInSeconds,
                        .domainDescriptions = parameters.exportFieldDomainDescription};
  Converted result;
  {
    Snapshot snapshot;
    RETURN_IF_FAILED(snapshot.Take(request.call.server.data.workspace));
    RETURN_IF_FAILED(ChooseExportedLayers(request, plan, &conversion.layers));
    RETURN_IF_FAILED(Convert(conversion, &result));
  }

  LogTrace(kMethod, "Generating JSON response for extracted data.");
  const auto& [file, warnings] = result;
  // A converter names its file after a layer, so a folder gives it an address that nobody can guess.
  const path key = path(CreateUniqueFilePath({}, "_opx_", {})) / file.filename();
  String url;
  RETURN_IF_FAILED(durable ? durable->Replace(file, warnings, files, &url) : files.Deliver(file, &url, key.native()));
  return AnswerAddress(request, url, warnings);
}

HRESULT CopyAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, ResultFiles& files,
                       DurableOutput* durable) {
  const bool asFolder = request.parameters.dataFormat == SyncDataFormat::FileGdb;
  LogTrace("GraphicOrvane::PrepareGPReplicaDescription", "Generating Compressed data for output format %s",
           asFolder ? names::SyncDataFormat::FileGdb : names::SyncDataFormat::SqLite);
  ReplicaOutput output(request, files);
  GeoData copy;
  const HRESULT copied =
      files.MakeGeoDataServer().Extract({}, {}, plan.description, plan.options,
                                        {.format = asFolder ? ExportFormat::FolderGeodatabase : ExportFormat::Sqlite},
                                        &copy, {.complete = std::bind_front(&ReplicaOutput::Complete, &output)});
  if (Failed(copied)) return request.reporter.RefuseWithCause("Failed to extract data.");

  LogTrace(kMethod, "Generating JSON response for extracted data.");
  path file;
  String url;
  RETURN_IF_FAILED(output.FindFile(copy, &file));
  if (!file.empty()) RETURN_IF_FAILED(durable ? durable->Replace(file, {}, files, &url) : files.Deliver(file, &url));
  return output.Answer(url);
}

HRESULT MakeAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, ResultFiles& files,
                       DurableOutput* durable) {
  const SyncDataFormat format = request.parameters.dataFormat;
  return (IsGeodatabase(format) || IsJSON(format) ? CopyAndDeliver : ConvertAndDeliver)(request, plan, files, durable);
}

}  // namespace

HRESULT Extract(ReplicaRequest& request) {
  ReplicaPlan plan;
  if (const HRESULT planned = PlanExtract(request, &plan); Failed(planned)) {
    return request.reporter.RefuseWithStatus(400, "Invalid argument to start extracting data. %s",
                                             TakeFailureText(planned));
  }
  if (request.WantsJob()) return ProcessAsyncOperation(request.call, true);

  ResultFiles files(request.call.server);
  if (!IsDurableRequest(request, plan)) return MakeAndDeliver(request, plan, files, nullptr);
  DurableOutput durable(request, plan);
  RETURN_IF_FAILED(durable.Lock());
  if (std::vector<String> warnings; durable.IsCurrent(&warnings)) {
    LogTrace(kMethod, "Generating JSON response for existing data.");
    RETURN_IF_FAILED(AnswerAddress(request, files.UrlOf(durable.Key()), warnings));
  } else {
    RETURN_IF_FAILED(MakeAndDeliver(request, plan, files, &durable));
  }
  durable.Unlock();
  return S_OK;
}

}  // namespace orvane
