#include "map/operations.h"

#include <algorithm>

#include "com/error_info.h"
#include "geometry/projection.h"
#include "map/analyses.h"
#include "map/layer_description.h"
#include "map/row_access.h"

namespace kelvo {
namespace {

std::vector<ParameterName> WithLayer(std::span<const ParameterName> names) {
  std::vector<ParameterName> all = {{"layer"}};
  all.insert(all.end(), names.begin(), names.end());
  return all;
}

constexpr ParameterKey<LayerParameters> kLayerKeys[] = {{"returnUpdates", Plain<&LayerParameters::returnUpdates>}};

const std::vector<ParameterName> kDynamicLayerNames = WithLayer(kNamesOf<kLayerKeys>),
                                 kDynamicQueryNames = WithLayer(kQueryParameters.names),
                                 kDynamicRendererNames = WithLayer(kRendererParameters.names);

HRESULT OpenView(IMapServer* map, const AskedLayer& layer, const StateParameters& state, LayerView* view) {
  const String& version = layer.gdbVersion.empty() ? state.gdbVersion : layer.gdbVersion;
  // To the data 0 means the present, to a client it is 1970.
  const Moment past = state.historicMoment < 0 ? -1 : std::max<Moment>(state.historicMoment, 1);
  RETURN_IF_FAILED(OpenLayerView(map, layer.id, version, past, view));
  String reach;
  RETURN_IF_FAILED(GetMentionAccess(view->layer->Ownership(), view->table, CurrentCaller(), Access::Query, &reach));
  view->restriction = And(reach, std::move(view->restriction));
  return Guarded([&] { Narrow(view, layer.definition); });
}

HRESULT ChooseTransformation(IMapServer* map, const LayerView& view, QueryFilter* filter) {
  if (!filter->geometry) return S_OK;
  ComPtr<IMap> shown;
  ComPtr<ISpatialReference> ofData;
  std::vector<ComPtr<IGeoTransformation>> transformations;
  RETURN_IF_FAILED(map->GetMap(shown.Out()));
  RETURN_IF_FAILED(shown->GetTransformations(&transformations));
  RETURN_IF_FAILED(view.table->GetSpatialReference(ofData.Out()));
  return AddTransformation(transformations, ofData, nullptr, &filter->geometry->reference);
}

HRESULT Choose(IMapServer* map, const AskedLayer& layer, const RowCriteria& criteria, const StateParameters& state,
               ChosenRows* rows) {
  QueryFilter filter;
  RETURN_IF_FAILED(OpenView(map, layer, state, &rows->view));
  RETURN_IF_FAILED(GuardedOut(&filter, [&] { return ChooseRows(rows->view, criteria); }));
  RETURN_IF_FAILED(ChooseTransformation(map, rows->view, &filter));
  rows->filter = MakeFilter(std::move(filter));
  return map->GetMaxRecordCount(0, 0, true, &rows->limit);
}

}  // namespace

constinit const ParameterTable<LayerParameters> kLayerParameters = TableOf<kLayerKeys>;
const ParameterTable<LayerParameters> kDynamicLayerParameters{kLayerParameters.read, kDynamicLayerNames};
const ParameterTable<QueryParameters> kDynamicQueryParameters{kQueryParameters.read, kDynamicQueryNames};
const ParameterTable<RendererParameters> kDynamicRendererParameters{kRendererParameters.read, kDynamicRendererNames};

HRESULT ReadDynamicLayer(IJSONObject* input, AskedLayer* layer) {
  ComPtr<IJSONObject> dynamic;
  if (Take(input, "layer", &dynamic) != S_OK || Take(dynamic, c_id, &layer->id) != S_OK)
    return RefuseParameter(E_PARAMETER_VALUE, "layer");
  layer->definition = Member<String>(dynamic, "definition").value_or("");
  layer->gdbVersion = Member<String>(dynamic, c_gdbVersion).value_or("");
  return S_OK;
}

bool AsksForComputedRows(const QueryParameters& parameters) {
  return parameters.outStatistics || parameters.lod ||
         (parameters.returnDistinctValues && parameters.geometry && !parameters.objectIds);
}

HRESULT AnswerQuery(IMapServer* map, const AskedLayer& layer, const QueryParameters& parameters, ResultFormat format,
                    String* answer) {
  if (parameters.lod) return Refuse(E_INVALIDARG, "The layer has no levels of detail.");
  ChosenRows rows;
  RETURN_IF_FAILED(Choose(map, layer, parameters, parameters, &rows));
  return WriteRows(rows, parameters, format, answer);
}

HRESULT AnswerAnalytics(IMapServer* map, const AskedLayer& layer, const AnalyticParameters& parameters,
                        ResultFormat format, String* answer) {
  ChosenRows rows;
  RETURN_IF_FAILED(Choose(map, layer, parameters, parameters, &rows));
  return WriteAnalytics(rows, parameters, format, answer);
}

HRESULT AnswerRenderer(IMapServer* map, const AskedLayer& layer, const RendererParameters& parameters, String* answer) {
  ChosenRows rows;
  Renderer renderer;
  RETURN_IF_FAILED(Choose(map, layer, parameters, parameters, &rows));
  RETURN_IF_FAILED(GenerateRenderer(rows, parameters.classificationDef, &renderer));
  const ComPtr<IJSONObject> json = MakeJSONObject();
  renderer.WriteJSON(json);
  return json->ToText(answer);
}

HRESULT AnswerUpdates(IMapServer* map, const AskedLayer& layer, String* answer) {
  LayerView view;
  const ComPtr<IJSONObject> json = MakeJSONObject();
  RETURN_IF_FAILED(OpenView(map, layer, {}, &view));
  RETURN_IF_FAILED(DescribeUpdates(view.layer, json));
  return json->ToText(answer);
}

}  // namespace kelvo
