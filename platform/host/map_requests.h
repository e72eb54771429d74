#pragma once

#include "host/routes.h"
#include "map/operations.h"

// The operations of map/operations.h as requests, for the feature service and for its map service.
namespace kelvo {

void HandleComputedQuery(RestCall& call, IMapServer& map);
void HandleQueryAnalytic(RestCall& call, IMapServer& map);
void HandleGenerateRenderer(RestCall& call, IMapServer& map);

// What the map service tells of a layer, or only what edits can change.
void HandleMapLayer(RestCall& call, IMapServer& map, const LayerParameters& parameters);

// For callers who need some of the parameters first.
template <class Parameters>
Parameters ReadRequest(const RestCall& call, const ParameterTable<Parameters>& table) {
  Parameters parameters;
  table.Read(call.request.input, &parameters);
  return parameters;
}
void AnswerComputedQuery(RestCall& call, IMapServer& map, const QueryParameters& parameters);
void AnswerAnalyticQuery(RestCall& call, IMapServer& map, const AnalyticParameters& parameters);

}  // namespace kelvo
