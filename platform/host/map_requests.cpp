#include "host/map_requests.h"

#include "com/error_info.h"

namespace kelvo {
namespace {

HRESULT ReadInput(const RestCall& call, IJSONObject** input) {
  return ParseJSON(call.request.input.empty() ? "{}" : call.request.input, input);
}

// `ask` is handed the layer and the place for the answer.
HRESULT Answer(RestCall& call, ResultFormat format, const auto& ask) {
  AskedLayer layer;
  String answer;
  RETURN_IF_FAILED(FindAskedLayer(call, &layer));
  const HRESULT result = ask(layer, &answer);
  if (result == E_NO_SUCH_VERSION || result == E_HISTORY_MISSING)
    return AnswerError(call.response, 400, {}, {.code = result});
  RETURN_IF_FAILED(result);
  AnswerBytes(call.response, std::move(answer), format == ResultFormat::Pbf ? "application/x-protobuf" : kRestJsonType);
  return S_OK;
}

}  // namespace

HRESULT FindAskedLayer(const RestCall& call, AskedLayer* layer) {
  const auto given = call.ids.find("layers");
  if (given == call.ids.end()) {
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(ReadInput(call, input.Out()));
    return ReadDynamicLayer(input, layer);
  }
  const auto number = ParseInteger(given->second);
  if (!number || *number < 0 || !std::in_range<int32_t>(*number))
    return Refuse(E_NO_SUCH_LAYER, Format("There is no layer '%s'.", given->second));
  layer->id = static_cast<int32_t>(*number);
  return S_OK;
}

HRESULT AnswerComputedQuery(RestCall& call, IMapServer& map, const QueryParameters& parameters) {
  const ResultFormat format = ResultFormatOf(call.request.format);
  return Answer(call, format, [&](const AskedLayer& layer, String* answer) {
    return AnswerQuery(&map, layer, parameters, format, answer);
  });
}

HRESULT AnswerAnalyticQuery(RestCall& call, IMapServer& map, const AnalyticParameters& parameters) {
  const ResultFormat format = ResultFormatOf(call.request.format);
  return Answer(call, format, [&](const AskedLayer& layer, String* answer) {
    return AnswerAnalytics(&map, layer, parameters, format, answer);
  });
}

HRESULT HandleComputedQuery(RestCall& call, IMapServer& map) {
  QueryParameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kQueryParameters, &parameters));
  return AnswerComputedQuery(call, map, parameters);
}

HRESULT HandleQueryAnalytic(RestCall& call, IMapServer& map) {
  AnalyticParameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kAnalyticParameters, &parameters));
  return AnswerAnalyticQuery(call, map, parameters);
}

HRESULT HandleGenerateRenderer(RestCall& call, IMapServer& map) {
  RendererParameters parameters;
  RETURN_IF_FAILED(ReadRequest(call, kRendererParameters, &parameters));
  return Answer(call, ResultFormat::Json, [&](const AskedLayer& layer, String* answer) {
    return AnswerRenderer(&map, layer, parameters, answer);
  });
}

HRESULT HandleMapLayer(RestCall& call, IMapServer& map, const LayerParameters& parameters) {
  if (parameters.returnUpdates) {
    return Answer(call, ResultFormat::Json,
                  [&](const AskedLayer& layer, String* answer) { return AnswerUpdates(&map, layer, answer); });
  }
  AskedLayer layer;
  ComPtr<IJSONObject> description;
  RETURN_IF_FAILED(FindAskedLayer(call, &layer));
  RETURN_IF_FAILED(map.DescribeLayer(layer.id, description.Out()));
  call.response.body = description;
  return description ? S_OK : Refuse(E_NO_SUCH_LAYER, Format("There is no layer '%d'.", layer.id));
}

}  // namespace kelvo
