#include "query/computed_rows.h"

#include "base/files.h"
#include "host/map_requests.h"
#include "json/vocabulary.h"
#include "layer/queries.h"
#include "module/log.h"
#include "request/output_files.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

IMapServer& MapOf(const ServiceCall& call) { return *call.server.map.server; }

// The map has layers that the service lacks, and tables that networks keep to themselves.
HRESULT RequireLayer(ServiceCall& call) {
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));
  return RequireQueries(*layer);
}

// The access log counts these apart from the queries for features.
void SetCategory(ServiceCall& call, const char* category) { call.server.Meter().category = category; }

// Nobody waits for the answer of a job: it goes into a file, whose address is the job's result.
HRESULT MoveAnswerToFile(const GraphicOrvane& service, RestResponse& response) {
  OutputFile file;
  RETURN_IF_FAILED(NameOutputFile(service.map.outputDirectory, service.map.virtualOutputDirectory,
                                  "_opx_queryAnalytic_", ".json", &file));
  RETURN_IF_FAILED(WriteWholeFile(file.path, response.body.Bytes()));
  const auto answer = MakeJSONObject();
  answer->Put(c_status, c_completed);
  answer->Put("resultUrl", file.url);
  String text;
  RETURN_IF_FAILED(answer->ToText(&text));
  response.body = Variant::FromBytes(std::move(text));
  return S_OK;
}

}  // namespace

HRESULT AnswerComputedRows(ServiceCall& call, const QueryParameters& parameters) {
  RETURN_IF_FAILED(RequireLayer(call));
  return AnswerComputedQuery(call, MapOf(call), parameters);
}

HRESULT HandleREST_GenerateRendererOperation(ServiceCall& call) {
  SetCategory(call, "generateRenderer");
  if (call.ids.contains(c_layers)) RETURN_IF_FAILED(RequireLayer(call));
  return HandleGenerateRenderer(call, MapOf(call));
}

HRESULT HandleREST_QueryAnalyticOperation(ServiceCall& call) {
  AnalyticParameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kAnalyticParameters, &parameters));
  RETURN_IF_FAILED(RequireLayer(call));
  GraphicOrvane& service = call.server;
  if (parameters.async && !service.inProcess) return ProcessAsyncOperation(call);

  SetCategory(call, "queryAnalytic");
  RETURN_IF_FAILED(AnswerAnalyticQuery(call, MapOf(call), parameters));
  if (!service.inProcess) return S_OK;
  // Without its file the answer stays as it came.
  if (const HRESULT moved = MoveAnswerToFile(service, call.response); Failed(moved))
    Ignore(LogFailure(moved, "GraphicOrvane::HandleREST_QueryAnalyticOperation"));
  return S_OK;
}

HRESULT HandleREST_DynamicLayerResource(ServiceCall& call) {
  SetCategory(call, "");
  LayerParameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kLayerParameters, &parameters));
  return HandleMapLayer(call, MapOf(call), parameters);
}

HRESULT HandleREST_DynamicLayerQueryOperation(ServiceCall& call) {
  QueryParameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kQueryParameters, &parameters));
  if (!AsksForComputedRows(parameters)) SetCategory(call, "");
  return AnswerComputedQuery(call, MapOf(call), parameters);
}

}  // namespace orvane
