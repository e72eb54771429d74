#include <algorithm>

#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/queries.h"
#include "map/describe.h"
#include "query/handlers.h"
#include "query/layer_ids.h"
#include "query/query_answers.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "service/cost_keys.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

struct Estimates {
  int64_t count = 0;
  std::optional<Envelope> extent;
};

// None, with a line in the log, for a layer that has none.
std::optional<Estimates> Estimate(const GraphicFeatureLayer& layer, std::string_view method) {
  if (!CanEstimateCount(layer)) {
    LogError(method, Msg::EstimatesNotSupported);
    return std::nullopt;
  }
  Estimates estimates;
  Envelope* const extent = layer.IsTable() ? nullptr : &estimates.extent.emplace();
  EstimateRows(layer, CurrentCaller().user, &estimates.count, extent);
  return estimates;
}

void AddEstimates(int32_t layerId, const Estimates& estimates, IJSONArray* list) {
  const ComPtr<IJSONObject> entry = MakeJSONObject();
  if (estimates.extent) AddJSONExtent(*estimates.extent, "extent", entry);
  entry->Put(c_layerId, layerId);
  entry->Put("count", estimates.count);
  list->Put(entry);
}

std::vector<int32_t> ReadWantedIds(ServiceCall& call) {
  LayersParameters parameters;
  kLayersParameters.Read(call.request.input, &parameters);
  std::vector<int32_t> ids = std::move(parameters.layers).value_or(std::vector<int32_t>());
  std::ranges::sort(ids);
  if (!ids.empty() && ids.front() < 0) Fail(RefuseParameter(E_PARAMETER_VALUE, c_layers));
  if (!ids.empty()) return ids;
  LogTrace("GraphicOrvane::HandleREST_GetEstimatesFromService",
           "No layerId provided. Estimates of all layer ids are returned.");
  return GetDataObjectLayerIds(call.server);
}

}  // namespace

void HandleREST_GetEstimates(ServiceCall& call) {
  constexpr char kGetEstimates[] = "GraphicOrvane::HandleREST_GetEstimates";
  const ServerAndRestLogReporter reporter(call, kGetEstimates);
  std::optional<Estimates> estimates = Estimate(GetDataTable(call), kGetEstimates);
  if (!estimates) Fail(RefuseRequest(E_FAIL, MessageFormat(Msg::EstimatesNotSupported)));

  GraphicOrvane& service = call.server;
  const ResultFormat format = ResultFormatOf(call.request.format);
  // As a query without a reference of its own.
  if (estimates->extent && format == ResultFormat::GeoJson) estimates->extent->Project(FindReference(kWgs84));
  QueryAnswer answer = estimates->extent ? CreateExtentResponse(service, format, *estimates->extent, estimates->count)
                                         : CreateCountResponse(service, format, estimates->count);
  AnswerBytes(call.response, std::move(answer.bytes), answer.contentType);
}

void HandleREST_GetEstimatesFromService(ServiceCall& call) {
  constexpr char kGetEstimatesFromService[] = "GraphicOrvane::HandleREST_GetEstimatesFromService";
  const ServerAndRestLogReporter reporter(call, kGetEstimatesFromService);
  GraphicOrvane& service = call.server;
  const auto document = MakeJSONObject();
  const ComPtr<IJSONArray> list = document->AddArray("layerEstimates");
  for (const int32_t id : ReadWantedIds(call)) {
    if (service.layers.GetControllerLayer(id)) {
      LogError(kGetEstimatesFromService, Msg::EstimatesNotSupported);
      continue;
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    if (!layer) Fail(reporter.RefuseWithStatus(400, "Layer Id: '%d' does not exist for the service.", id));
    if (const auto estimates = Estimate(*layer, kGetEstimatesFromService)) AddEstimates(id, *estimates, list);
  }
  AnswerDocument(call.response, document);
  ChargeRequest(service, kCostOfCount, list->Count());
  ApplyETag(RequestETag(call), call.response);
}

}  // namespace orvane
