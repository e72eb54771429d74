/*
 * Looks up the request's layer first, so that a failed lookup is returned before any job is
 * started.
 */
#include "query/query_analytic.h"

#include "layer/graphic_feature_layer.h"
#include "rest/jobs.h"
#include "rest/lookup.h"

namespace orvane {

HRESULT HandleREST_QueryAnalyticOperation(ServiceCall& call) {
  GraphicFeatureLayer* layer = nullptr;
  RETURN_IF_FAILED(GetDataTable(call, &layer));
  return ProcessAsyncOperation(call);
}

}  // namespace orvane
