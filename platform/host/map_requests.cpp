#include "host/map_requests.h"

#include "json/in_place.h"

namespace kelvo {
namespace {

// The layer in the path, else the dynamic one of the parameter "layer".
AskedLayer FindAskedLayer(const RestCall& call) {
  const auto given = call.ids.find("layers");
  if (given == call.ids.end()) {
    return ReadDynamicLayer(ParseJSONInPlace(call.request.input));
  }
  const auto number = ParseInteger(given->second);
  if (!number || *number < 0 || !std::in_range<int32_t>(*number))
    Fail(E_NO_SUCH_LAYER, Format("There is no layer '%s'.", given->second));
  return {.id = static_cast<int32_t>(*number)};
}

ResultFormat FormatOf(RestCall& call) {
  RequireFormat(call, {"json", "geojson", "pbf"});
  return ResultFormatOf(call.request.format);
}

// `ask` makes the answer for a layer.
void Answer(RestCall& call, ResultFormat format, const auto& ask) {
  const AskedLayer layer = FindAskedLayer(call);
  String answer;
  const HRESULT result = Guarded([&] { answer = ask(layer); });
  if (result == E_NO_SUCH_VERSION || result == E_HISTORY_MISSING)
    Fail(AnswerError(call.response, 400, {}, {.code = result}));
  ThrowIfFailed(result);
  AnswerBytes(call.response, std::move(answer), format == ResultFormat::Pbf ? "application/x-protobuf" : kRestJsonType);
}

}  // namespace

void AnswerComputedQuery(RestCall& call, IMapServer& map, const QueryParameters& parameters) {
  const ResultFormat format = FormatOf(call);
  Answer(call, format, [&](const AskedLayer& layer) { return AnswerQuery(&map, layer, parameters, format); });
}

void AnswerAnalyticQuery(RestCall& call, IMapServer& map, const AnalyticParameters& parameters) {
  const ResultFormat format = FormatOf(call);
  Answer(call, format, [&](const AskedLayer& layer) { return AnswerAnalytics(&map, layer, parameters, format); });
}

void HandleComputedQuery(RestCall& call, IMapServer& map) {
  AnswerComputedQuery(call, map, ReadRequest(call, kQueryParameters));
}

void HandleQueryAnalytic(RestCall& call, IMapServer& map) {
  AnswerAnalyticQuery(call, map, ReadRequest(call, kAnalyticParameters));
}

void HandleGenerateRenderer(RestCall& call, IMapServer& map) {
  const auto parameters = ReadRequest(call, kRendererParameters);
  Answer(call, ResultFormat::Json, [&](const AskedLayer& layer) { return AnswerRenderer(&map, layer, parameters); });
}

void HandleMapLayer(RestCall& call, IMapServer& map, const LayerParameters& parameters) {
  if (parameters.returnUpdates)
    return Answer(call, ResultFormat::Json, [&](const AskedLayer& layer) { return AnswerUpdates(&map, layer); });
  const AskedLayer layer = FindAskedLayer(call);
  const ComPtr<IJSONObject> description = map.DescribeLayer(layer.id);
  if (!description) Fail(E_NO_SUCH_LAYER, Format("There is no layer '%d'.", layer.id));
  call.response.body = description;
}

}  // namespace kelvo
