/*
 * Plans an extract and then takes one of three ways: it hands the work to a job, answers with a
 * durable file that is still current, or makes a new file. Geodatabase and JSON formats are copied
 * by the geodata server, and the others go through a converter. Both end in an answer with an
 * address and warnings about empty tables. A null DurableOutput means a file for this request
 * alone, which ResultFiles delivers; otherwise the new file replaces the durable one, under a lock
 * that is held from the test of the old file until the answer is written.
 */
#include "sync/creation/extract.h"

#include <algorithm>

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
#include "sync/replica_layers.h"

namespace orvane {
namespace {

constexpr char kExtract[] = "GraphicOrvane::Extract";

// Unlike a new replica, an extract takes no layers that share a dataset, whatever the settings
// are. The failure ends in the GuardedOut of Extract, which words the refusal.
ReplicaPlan PlanExtract(const ReplicaRequest& request) {
  ReplicaPlan plan = PlanReplica(request);
  if (HasLayersSharingDataset(request.call.server, plan.layerIds)) Fail(E_INVALIDARG, kLayersShareDataset);
  return plan;
}

// A table gives the rows that belong to exported features, and so none where no relationship leads to it.
std::vector<String> TellEmptyTables(const ReplicaRequest& request, std::span<const ReplicaDataset> datasets) {
  // A relationship counts only if the class that it names is itself among the datasets of this
  // extract.
  const auto isTaken = [&](const RelateInfo& relation) {
    return std::ranges::count(datasets, relation.className, &ReplicaDataset::datasetName) > 0;
  };
  std::vector<String> warnings;
  // It has no tables, and says so itself.
  if (request.parameters.dataFormat == SyncDataFormat::KML) return warnings;
  for (const ReplicaDataset& dataset : datasets) {
    const GraphicFeatureLayer* layer = LayerShowing(request.call.server, dataset);
    if (!layer || dataset.rows != RowChoice::None || std::ranges::any_of(layer->relations, isTaken)) continue;
    // The queries are keyed by the layer's id as text, so layer 7 is looked up under "7". Where
    // the client gave a queryOption the empty table is its own choice, and no warning is added.
    const auto query = request.parameters.layerQueries.find(std::to_string(layer->id));
    if (query != request.parameters.layerQueries.end() && IsGiven(query->second, "queryOption")) continue;
    warnings.push_back(
        Format("%s: no rows, since none is related to exported features. With \"queryOption\": \"all\" "
               "in its layerQueries it gives all.",
               layer->DataSourceTypeAndName()));
  }
  return warnings;
}

// For a file that holds no replica, or of which nothing more is known than its address.
void AnswerAddress(const ReplicaRequest& request, std::string_view url, std::span<const String> warnings) {
  Replica none;
  none.model = SyncModel::None;
  WriteReplicaResponse(request.call.server, none, ReplicaResponseType::Data, false, url, request.call.response,
                       warnings);
}

void ConvertAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, ResultFiles& files,
                       DurableOutput* durable) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  Conversion conversion{.format = DataFormatToString(parameters.dataFormat),
                        .reference = plan.description.reference,
                        .folder = files.Folder(),
                        .datesInSeconds = parameters.exportDatesInSeconds,
                        .domainDescriptions = parameters.exportFieldDomainDescription};
  Converted result;
  {
    // Rows are chosen and converted while the snapshot is held. The block ends it before the
    // warnings are gathered and the file is delivered.
    Snapshot snapshot;
    snapshot.Take(request.call.server.data.workspace);
    conversion.layers = ChooseExportedLayers(request, plan);
    result = Convert(conversion);
  }

  LogTrace(kExtract, "Generating JSON response for extracted data.");
  // These names refer into result, so the warnings added below follow those of the converter in
  // the same list.
  auto& [file, warnings] = result;
  std::ranges::move(TellEmptyTables(request, plan.description.datasets), std::back_inserter(warnings));
  // A converter names its file after a layer, so a folder gives it an address that nobody can guess.
  const path key = path(CreateUniqueFilePath({}, "_opx_", {})) / file.filename();
  // A durable file has its own name from the request, so the random key serves only the other
  // case. Replace gets the warnings too, because a later request that finds the file current must
  // repeat them.
  AnswerAddress(request, durable ? durable->Replace(file, warnings, files) : files.Deliver(file, key.native()),
                warnings);
}

void CopyAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, ResultFiles& files,
                    DurableOutput* durable) {
  // Only FileGdb is copied as a folder. JSON is asked of the geodata server as Sqlite, just as
  // Sqlite itself is.
  const bool asFolder = request.parameters.dataFormat == SyncDataFormat::FileGdb;
  LogTrace("GraphicOrvane::PrepareGPReplicaDescription", "Generating Compressed data for output format %s",
           asFolder ? "FileGdb" : c_SqLite);
  ReplicaOutput output(request, files);
  GeoData copy;
  // The complete step holds a pointer to output, which therefore has to outlive this call.
  const HRESULT copied =
      files.MakeGeoDataServer().Extract({}, {}, plan.description, plan.options,
                                        {.format = asFolder ? ExportFormat::FolderGeodatabase : ExportFormat::Sqlite},
                                        &copy, {.complete = std::bind_front(&ReplicaOutput::Complete, &output)});
  if (Failed(copied)) Fail(request.reporter.RefuseWithCause("Failed to extract data.", StatusOfEdit(copied, 400)));

  LogTrace(kExtract, "Generating JSON response for extracted data.");
  const path file = output.FindFile(copy);
  const std::vector<String> warnings = TellEmptyTables(request, plan.description.datasets);
  // Without a file the address stays empty, and nothing is delivered or replaced.
  output.Answer(file.empty() ? "" : durable ? durable->Replace(file, warnings, files) : files.Deliver(file), warnings);
}

void MakeAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, ResultFiles& files,
                    DurableOutput* durable) {
  const SyncDataFormat format = request.parameters.dataFormat;
  (IsGeodatabase(format) || IsJSON(format) ? CopyAndDeliver : ConvertAndDeliver)(request, plan, files, durable);
}

}  // namespace

void Extract(ReplicaRequest& request) {
  ReplicaPlan plan;
  if (const HRESULT planned = GuardedOut(&plan, [&] { return PlanExtract(request); }); Failed(planned)) {
    // E_ANSWERED is passed on as it is, so that no second refusal is written over the first.
    if (planned == E_ANSWERED) Fail(planned);
    Fail(request.reporter.RefuseWithStatus(StatusOfEdit(planned, 400), "Invalid argument to start extracting data. %s",
                                           TakeFailureText(planned)));
  }
  // Planning comes before this, so a request that cannot be planned is refused at once and never
  // becomes a job.
  if (request.WantsJob()) return ThrowIfFailed(ProcessAsyncOperation(request.call, true));

  ResultFiles files(request.call.server);
  if (!IsDurableRequest(request, plan)) return MakeAndDeliver(request, plan, files, nullptr);
  DurableOutput durable(request, plan);
  // The lock must come before the test. Otherwise two equal requests could both find the file out
  // of date and both make it.
  durable.Lock();
  // An empty list still means that the file is current and was made without warnings. Only a
  // missing list leads to a new file.
  if (const std::optional<std::vector<String>> warnings = durable.WarningsIfCurrent()) {
    LogTrace(kExtract, "Generating JSON response for existing data.");
    AnswerAddress(request, files.UrlOf(durable.Key()), *warnings);
  } else {
    MakeAndDeliver(request, plan, files, &durable);
  }
  durable.Unlock();
}

}  // namespace orvane
