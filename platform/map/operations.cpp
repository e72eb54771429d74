#include <algorithm>

#include "base/request_errors.h"
#include "com/error_info.h"
#include "json/vocabulary.h"
#include "map/analyses.h"
#include "map/layer_description.h"

namespace kelvo {
namespace {

HRESULT AnswerQuery(const ViewQuery& query, String* answer) {
  if (Member<int64_t>(query.input, "lod")) return Refuse(E_INVALIDARG, "The layer has no levels of detail.");
  const std::optional<String> statistics = Member<String>(query.input, "outStatistics");
  if (query.input->Kind("outStatistics") > JSONKind::null && statistics != "" && statistics != "null") {
    return AnswerStatistics(query, answer);
  }
  if (Member<bool>(query.input, "returnDistinctValues").value_or(false)) return AnswerDistinctValues(query, answer);
  return AnswerRows(query, answer);
}

HRESULT AnswerRenderer(const ViewQuery& query, String* answer) {
  Renderer renderer;
  RETURN_IF_FAILED(GenerateRenderer(query, &renderer));
  const ComPtr<IJSONObject> json = MakeJSONObject();
  renderer.WriteJSON(json);
  return json->ToText(answer);
}

HRESULT AnswerUpdates(const ViewQuery& query, String* answer) {
  const ComPtr<IJSONObject> json = MakeJSONObject();
  RETURN_IF_FAILED(DescribeUpdates(query.view.layer, json));
  return json->ToText(answer);
}

using Answerer = HRESULT (*)(const ViewQuery& query, String* answer);

Answerer FindAnswerer(std::string_view operation, IJSONObject* input) {
  if (operation.empty() && Member<bool>(input, "returnUpdates") == true) return AnswerUpdates;
  if (EqualNoCase(operation, "query")) return AnswerQuery;
  if (EqualNoCase(operation, "queryAnalytic")) return AnswerAnalytics;
  if (EqualNoCase(operation, "generateRenderer")) return AnswerRenderer;
  return nullptr;
}

HRESULT OpenAskedView(IMapServer* server, int32_t layerId, IJSONObject* input, LayerView* view) {
  ComPtr<IJSONObject> dynamic;
  String version = Member<String>(input, c_gdbVersion).value_or("");
  if (layerId < 0) {
    if (input->Get("layer", dynamic.Out()) != S_OK || dynamic->Get(c_id, &layerId) != S_OK)
      return RefuseParameter(E_PARAMETER_VALUE, "layer");
    Ignore(dynamic->Get(c_gdbVersion, &version));
  }
  const String momentText = Member<String>(input, "historicMoment").value_or("-1");
  const std::optional<double> moment = ParseNumber(momentText);
  if (!moment) return RefuseParameter(E_PARAMETER_VALUE, "historicMoment");
  // A day before 1970 is a negative moment, which would mean the present.
  const Moment past = *moment >= 0 ? std::max<Moment>(MomentFromNumber(*moment), 1) : -1;
  RETURN_IF_FAILED(OpenLayerView(server, layerId, version, past, view));
  return Narrow(view, Member<String>(dynamic, "definition").value_or(""));
}

HRESULT ChooseTransformation(IMapServer* server, const LayerView& view, const QueryFilter& filter, DatumScope* scope) {
  if (!filter.geometry) return S_OK;
  ComPtr<IMap> map;
  ComPtr<ISpatialReference> ofData;
  std::vector<ComPtr<IGeoTransformation>> transformations;
  RETURN_IF_FAILED(server->GetMap(map.Out()));
  RETURN_IF_FAILED(map->GetTransformations(&transformations));
  RETURN_IF_FAILED(view.table->GetSpatialReference(ofData.Out()));
  return scope->Init(transformations, filter.geometry->reference, ofData, nullptr);
}

}  // namespace

HRESULT RunMapOperation(IMapServer* server, int32_t layerId, std::string_view operation, IJSONObject* input,
                        String* answer) {
  if (!server || !input || !answer) return E_POINTER;
  return Guarded([&] {
    const Answerer answerer = FindAnswerer(operation, input);
    if (!answerer) return Refuse(E_NOTIMPL, Format("The map service has no operation '%s'.", operation));
    LayerView view;
    ComPtr<IQueryFilter> filter;
    DatumScope scope;
    int32_t recordLimit = 0;
    RETURN_IF_FAILED(OpenAskedView(server, layerId, input, &view));
    RETURN_IF_FAILED(ReadViewFilter(view, input, filter.Out()));
    RETURN_IF_FAILED(ChooseTransformation(server, view, filter->Value(), &scope));
    RETURN_IF_FAILED(server->GetMaxRecordCount(0, 0, true, &recordLimit));
    return answerer({view, filter, input, recordLimit}, answer);
  });
}

}  // namespace kelvo
