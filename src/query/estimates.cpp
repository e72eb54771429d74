#include "query/estimates.h"

#include <algorithm>

#include "json/vocabulary.h"
#include "layer/abilities.h"
#include "layer/queries.h"
#include "map/describe.h"
#include "query/layer_ids.h"
#include "query/query_answers.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

struct Estimates {
  int64_t count = 0;
  std::optional<Envelope> extent;
};

// S_FALSE, with a line in the log, for a layer that has none.
HRESULT Estimate(const GraphicFeatureLayer& layer, std::string_view method, Estimates* estimates) {
  if (!CanEstimateCount(layer)) {
    LogError(method, Msg::EstimatesNotSupported);
    return S_FALSE;
  }
  return EstimateRows(layer, CurrentCaller().user, &estimates->count,
                      layer.IsTable() ? nullptr : &estimates->extent.emplace());
}

HRESULT AddEstimates(int32_t layerId, const Estimates& estimates, IJSONArray* list) {
  ComPtr<IJSONObject> entry;
  RETURN_IF_FAILED(list->AddObject(entry.Out()));
  if (estimates.extent) RETURN_IF_FAILED(AddJSONExtent(*estimates.extent, "extent", entry));
  RETURN_IF_FAILED(entry->Add(c_layerId, layerId));
  return entry->Add("count", estimates.count);
}

HRESULT ReadWantedIds(ServiceCall& call, std::vector<int32_t>* ids) {
  LayersParameters parameters;
  RETURN_IF_FAILED(kLayersParameters.Read(call.request.input, &parameters));
  *ids = std::move(parameters.layers).value_or(std::vector<int32_t>());
  std::ranges::sort(*ids);
  if (!ids->empty() && ids->front() < 0) return RefuseParameter(E_PARAMETER_VALUE, c_layers);
  if (!ids->empty()) return S_OK;
  LogTrace("GraphicOrvane::HandleREST_GetEstimatesFromService",
           "No layerId provided. Estimates of all layer ids are returned.");
  *ids = GetDataObjectLayerIds(call.server);
  return S_OK;
}

}  // namespace

HRESULT HandleREST_GetEstimates(ServiceCall& call) {
  constexpr char kMethod[] = "GraphicOrvane::HandleREST_GetEstimates";
  const ServerAndRestLogReporter reporter(call, kMethod);
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));
  Estimates estimates;
  const HRESULT estimated = Estimate(*layer, kMethod, &estimates);
  if (estimated == S_FALSE) return Refuse(E_FAIL, MessageFormat(Msg::EstimatesNotSupported));
  RETURN_IF_FAILED(estimated);

  GraphicOrvane& service = call.server;
  const ResultFormat format = ResultFormatOf(call.request.format);
  QueryAnswer answer;
  RETURN_IF_FAILED(estimates.extent ? CreateExtentResponse(service, format, *estimates.extent, estimates.count, &answer)
                                    : CreateCountResponse(service, format, estimates.count, &answer));
  AnswerBytes(call.response, std::move(answer.bytes), answer.contentType);
  return S_OK;
}

HRESULT HandleREST_GetEstimatesFromService(ServiceCall& call) {
  constexpr char kMethod[] = "GraphicOrvane::HandleREST_GetEstimatesFromService";
  const ServerAndRestLogReporter reporter(call, kMethod);
  std::vector<int32_t> ids;
  RETURN_IF_FAILED(ReadWantedIds(call, &ids));

  GraphicOrvane& service = call.server;
  const auto document = MakeJSONObject();
  ComPtr<IJSONArray> list;
  RETURN_IF_FAILED(document->AddArray("layerEstimates", list.Out()));
  for (const int32_t id : ids) {
    if (service.layers.GetControllerLayer(id)) {
      LogError(kMethod, Msg::EstimatesNotSupported);
      continue;
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    if (!layer) return reporter.RefuseWithStatus(400, "Layer Id: '%d' does not exist for the service.", id);
    Estimates estimates;
    const HRESULT estimated = Estimate(*layer, kMethod, &estimates);
    RETURN_IF_FAILED(estimated == S_OK ? AddEstimates(id, estimates, list) : estimated);
  }
  RETURN_IF_FAILED(AnswerDocument(call.response, document));
  ChargeRequest(service, kCostOfCount, list->Count());
  return ApplyETag(RequestETag(call), call.response);
}

}  // namespace orvane
