#pragma once

#include "host/routes.h"
#include "map/operations.h"

// The operations of map/operations.h as requests, for the feature service and for its map service.
namespace kelvo {

// The layer in the path, else the dynamic one of the parameter "layer".
HRESULT FindAskedLayer(const RestCall& call, AskedLayer* layer);

HRESULT HandleComputedQuery(RestCall& call, IMapServer& map);
HRESULT HandleQueryAnalytic(RestCall& call, IMapServer& map);
HRESULT HandleGenerateRenderer(RestCall& call, IMapServer& map);

// What the map service tells of a layer, or only what edits can change.
HRESULT HandleMapLayer(RestCall& call, IMapServer& map, const LayerParameters& parameters);

// For callers who need some of the parameters first.
template <class Parameters>
HRESULT ReadRequest(const RestCall& call, const ParameterTable<Parameters>& table, Parameters* parameters) {
  return table.Read(call.request.input.empty() ? "{}" : call.request.input, parameters);
}
HRESULT AnswerComputedQuery(RestCall& call, IMapServer& map, const QueryParameters& parameters);
HRESULT AnswerAnalyticQuery(RestCall& call, IMapServer& map, const AnalyticParameters& parameters);

}  // namespace kelvo
