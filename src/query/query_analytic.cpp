#include "query/query_analytic.h"

#include "layer/graphic_feature_layer.h"
#include "rest/async_operation.h"
#include "rest/authorization.h"
#include "rest/lookup.h"

namespace orvane {

HRESULT HandleREST_QueryAnalyticOperation(RestCall& call) {
  // The job would be refused too, but only after it has taken a place in the queue.
  RETURN_IF_FAILED(Authorize(call, "queryAnalytic"));
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));
  return ProcessAsyncOperation(call, AsyncOperationType::QueryAnalytic, layer->id);
}

}  // namespace orvane
