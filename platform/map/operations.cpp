/*
 * Answers a client's questions about one layer as text: queried or computed rows, analytics, a
 * renderer, or what edits can change. Every answer gets its layer from OpenView, which picks the
 * version and moment, turns away kept tables and adds the dynamic layer's condition. The answers
 * that read rows go on through Choose, which adds the filter and the row limit, and hand the
 * result to a writer. The parameter tables for dynamic layers share the reader of the plain ones
 * and differ in their names.
 */
#include "map/operations.h"

#include <algorithm>

#include "base/request_errors.h"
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

// The query and renderer tables are constant-initialised, so their names are ready here whichever
// file starts first. These lists must stay above the tables built from them, since one file
// initialises in order of definition.
const std::vector<ParameterName> kDynamicLayerNames = WithLayer(kNamesOf<kLayerKeys>),
                                 kDynamicQueryNames = WithLayer(kQueryParameters.names),
                                 kDynamicRendererNames = WithLayer(kRendererParameters.names);

// What clients reach through its owner only.
bool IsKept(ITable* table) { return IsAttachmentTable(table) || IsKeptByNetwork(MembershipOf(table)); }

// A version named in the layer wins over the request's. A moment of -1 stays the present, 0
// becomes 1, and 1714521600000 passes unchanged.
LayerView OpenView(IMapServer* map, const AskedLayer& layer, const StateParameters& state) {
  const String& version = layer.gdbVersion.empty() ? state.gdbVersion : layer.gdbVersion;
  // To the data 0 means the present, to a client it is 1970.
  const Moment past = state.historicMoment < 0 ? -1 : std::max<Moment>(state.historicMoment, 1);
  LayerView view = OpenLayerView(map, layer.id, version, past);
  if (IsKept(view.table)) Fail(E_NO_SUCH_LAYER, Format("The map has no layer %d with data.", layer.id));
  Narrow(&view, layer.definition);
  return view;
}

ChosenRows Choose(IMapServer* map, const AskedLayer& layer, const RowCriteria& criteria, const StateParameters& state) {
  ChosenRows rows{.view = OpenView(map, layer, state)};
  QueryFilter filter = ChooseRows(rows.view, criteria);
  if (filter.geometry) {
    // Must come before the filter is moved away below, because it completes the reference of the
    // filter's own geometry.
    AddTransformation(map->GetMap()->Transformations(), rows.view.table->GetSpatialReference(), nullptr,
                      &filter.geometry->reference);
  }
  rows.filter = MakeFilter(std::move(filter));
  // The plain limit, which holds for analytics and renderers; AnswerQuery replaces it.
  rows.limit = map->GetMaxRecordCount();
  return rows;
}

// Or their number.
bool AsksForRows(const QueryParameters& parameters) {
  // An extent wins over a count, and a count over ids: returnCountOnly with returnIdsOnly gives
  // true, returnIdsOnly alone false.
  return !parameters.returnExtentOnly && (parameters.returnCountOnly || !parameters.returnIdsOnly);
}

}  // namespace

constinit const ParameterTable<LayerParameters> kLayerParameters = TableOf<kLayerKeys>;
const ParameterTable<LayerParameters> kDynamicLayerParameters{kLayerParameters.read, kDynamicLayerNames};
const ParameterTable<QueryParameters> kDynamicQueryParameters{kQueryParameters.read, kDynamicQueryNames};
const ParameterTable<RendererParameters> kDynamicRendererParameters{kRendererParameters.read, kDynamicRendererNames};

// The id is required. From {"id": 3, "definition": "POP > 100"} come id 3, that condition and an
// empty version, so OpenView falls back on the request's version.
AskedLayer ReadDynamicLayer(IJSONObject* input) {
  AskedLayer layer;
  ComPtr<IJSONObject> dynamic;
  // Passed over, a condition would give all rows.
  if (!Take(input, "layer", &dynamic) || !Take(dynamic, c_id, &layer.id) ||
      !TakeSqlIfGiven(dynamic, "definition", &layer.definition) ||
      !TakeSqlIfGiven(dynamic, c_gdbVersion, &layer.gdbVersion)) {
    Fail(RefuseParameter(E_PARAMETER_VALUE, "layer"));
  }
  return layer;
}

bool AsksForComputedRows(const QueryParameters& parameters) {
  // An lod of 0 counts too, since the test is whether one was given. Different values count only
  // with a geometry and without objectIds, and even an empty id list counts as given.
  return parameters.outStatistics || parameters.lod ||
         (parameters.returnDistinctValues && parameters.geometry && !parameters.objectIds && AsksForRows(parameters));
}

void RefuseGroupsWithoutStatistics(const QueryParameters& parameters) {
  if (parameters.outStatistics) return;
  for (const auto& [key, value] : {std::pair{"groupByFieldsForStatistics", &parameters.groupByFieldsForStatistics},
                                   std::pair{"having", &parameters.having}}) {
    if (!value->empty()) Fail(RefuseParameter(E_PARAMETER_VALUE, key, "It goes with outStatistics."));
  }
}

String AnswerQuery(IMapServer* map, const AskedLayer& layer, const QueryParameters& parameters, ResultFormat format) {
  if (parameters.lod) Fail(E_INVALIDARG, "The layer has no levels of detail.");
  RefuseGroupsWithoutStatistics(parameters);
  // Only a feature service gives out ids and extents.
  if (!parameters.outStatistics && !AsksForRows(parameters)) {
    Fail(RefuseParameter(E_PARAMETER_VALUE, parameters.returnExtentOnly ? "returnExtentOnly" : "returnIdsOnly"));
  }
  // The refusals above come first, so a bad request opens no data. The parameters serve twice, as
  // row criteria and as state.
  ChosenRows rows = Choose(map, layer, parameters, parameters);
  rows.limit = map->GetMaxRecordCount(parameters.resultType, parameters.maxRecordCountFactor);
  return WriteRows(rows, parameters, format);
}

String AnswerAnalytics(IMapServer* map, const AskedLayer& layer, const AnalyticParameters& parameters,
                       ResultFormat format) {
  return WriteAnalytics(Choose(map, layer, parameters, parameters), parameters, format);
}

String AnswerRenderer(IMapServer* map, const AskedLayer& layer, const RendererParameters& parameters) {
  const ComPtr<IJSONObject> json = MakeJSONObject();
  GenerateRenderer(Choose(map, layer, parameters, parameters), parameters.classificationDef).WriteJSON(json);
  return json->ToText();
}

String AnswerUpdates(IMapServer* map, const AskedLayer& layer) {
  // The empty state means the present, in the version that the layer names, if any.
  return DescribeUpdates(OpenView(map, layer, {}).layer)->ToText();
}

}  // namespace kelvo
