#pragma once

#include "map/query_parameters.h"
#include "module/platform.h"
#include "service/service_call.h"

// Statistics, analytics, renderers and dynamic layers, which the service answers as its map service does.
namespace orvane {

// For a query that asks for them in place of features.
HRESULT AnswerComputedRows(ServiceCall& call, const QueryParameters& parameters);

HRESULT HandleREST_GenerateRendererOperation(ServiceCall& call);
// With "async" it becomes a job, whose answer is the address of a file.
HRESULT HandleREST_QueryAnalyticOperation(ServiceCall& call);

HRESULT HandleREST_DynamicLayerResource(ServiceCall& call);
HRESULT HandleREST_DynamicLayerQueryOperation(ServiceCall& call);

}  // namespace orvane
