#include "base/files.h"
#include "host/map_requests.h"
#include "json/vocabulary.h"
#include "layer/queries.h"
#include "module/log.h"
#include "query/handlers.h"
#include "request/output_files.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

IMapServer& MapOf(const ServiceCall& call) { return *call.server.map.server; }

// The map has layers that the service lacks, and tables that networks keep to themselves.
void RequireLayer(ServiceCall& call) { RequireQueries(GetDataTable(call)); }

// The access log counts these apart from the queries for features.
void SetCategory(ServiceCall& call, const char* category) { call.server.Meter().category = category; }

// Nobody waits for the answer of a job: it goes into a file, whose address is the job's result.
void MoveAnswerToFile(const GraphicOrvane& service, RestResponse& response) {
  const OutputFile file =
      NameOutputFile(service.map.outputDirectory, service.map.virtualOutputDirectory, "_opx_queryAnalytic_", ".json");
  WriteWholeFile(file.path, response.body.Bytes());
  const auto answer = MakeJSONObject();
  answer->Put(c_status, c_completed);
  answer->Put("resultUrl", file.url);
  const String text = answer->ToText();
  response.body = Variant::FromBytes(std::move(text));
}

}  // namespace

void AnswerComputedRows(ServiceCall& call, const QueryParameters& parameters) {
  RequireLayer(call);
  AnswerComputedQuery(call, MapOf(call), parameters);
}

void HandleREST_GenerateRendererOperation(ServiceCall& call) {
  SetCategory(call, "generateRenderer");
  if (call.ids.contains(c_layers)) RequireLayer(call);
  HandleGenerateRenderer(call, MapOf(call));
}

void HandleREST_QueryAnalyticOperation(ServiceCall& call) {
  const auto parameters = ReadRequest(call, kAnalyticParameters);
  RequireLayer(call);
  GraphicOrvane& service = call.server;
  if (parameters.async && !service.inProcess) return ThrowIfFailed(ProcessAsyncOperation(call));

  SetCategory(call, "queryAnalytic");
  AnswerAnalyticQuery(call, MapOf(call), parameters);
  if (!service.inProcess) return;
  // Without its file the answer stays as it came.
  const HRESULT moved = Guarded([&] { MoveAnswerToFile(service, call.response); });
  if (Failed(moved)) Ignore(LogFailure(moved, "GraphicOrvane::HandleREST_QueryAnalyticOperation"));
}

void HandleREST_DynamicLayerResource(ServiceCall& call) {
  SetCategory(call, "");
  HandleMapLayer(call, MapOf(call), ReadRequest(call, kLayerParameters));
}

}  // namespace orvane
