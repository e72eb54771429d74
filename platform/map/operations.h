#pragma once

#include "map/map_server.h"
#include "map/query_parameters.h"
#include "map/result_sets.h"

// What the feature service and its map service answer alike: computed rows, renderers, and what edits can change. Only
// what the caller may see of the layer counts.
namespace kelvo {

// A layer as a request names it.
struct AskedLayer {
  int32_t id = -1;
  // Of a dynamic layer. The condition holds beside the layer's own, and has not been checked.
  String definition{}, gdbVersion{};
};

// From a request's "layer": {"id", "definition", "gdbVersion"}.
AskedLayer ReadDynamicLayer(IJSONObject* input);

struct LayerParameters : RequestParameters {
  // In place of the description: only what edits can change.
  bool returnUpdates = false;
};
extern const ParameterTable<LayerParameters> kLayerParameters;

// The tables of the operations with that key, for their routes.
extern const ParameterTable<LayerParameters> kDynamicLayerParameters;
extern const ParameterTable<QueryParameters> kDynamicQueryParameters;
extern const ParameterTable<RendererParameters> kDynamicRendererParameters;

// Whether a feature service answers a query with computed rows in place of features.
bool AsksForComputedRows(const QueryParameters& parameters);

// Without statistics a condition on groups must not pass for one on the rows.
void RefuseGroupsWithoutStatistics(const QueryParameters& parameters);

// These answer feature sets without geometry. E_NO_SUCH_LAYER, and E_INVALID_SQL for a field that is not published.
// Statistics, different values or plain rows.
String AnswerQuery(IMapServer* map, const AskedLayer& layer, const QueryParameters& parameters, ResultFormat format);
String AnswerAnalytics(IMapServer* map, const AskedLayer& layer, const AnalyticParameters& parameters,
                       ResultFormat format);

String AnswerRenderer(IMapServer* map, const AskedLayer& layer, const RendererParameters& parameters);
String AnswerUpdates(IMapServer* map, const AskedLayer& layer);

}  // namespace kelvo
