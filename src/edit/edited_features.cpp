/*
 * Collects the rows that an edit has changed and hangs them on the results of their layers. The
 * version names the datasets that were edited, and these are walked in its order: a dataset leads
 * to its layer, the layer to the spatial reference and to its result. One record allowance and one
 * `exceeded` flag go through the whole walk, so a large dataset early on can end it for those
 * behind.
 */
#include "edit/edited_features.h"

#include <algorithm>

#include "geodatabase/table.h"
#include "geodatabase/versions.h"
#include "module/log.h"
#include "query/service_edits.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

TableEditResult& ResultOfLayer(TableEditResults& results, int32_t id) {
  // A layer that already has a result gets that one back. Otherwise a new one is put at the end:
  // with results for 0 and 2, id 5 becomes the third.
  const auto found =
      std::find_if(results.begin(), results.end(), [&](const auto& result) { return result.layerOrTableId == id; });
  return found != results.end() ? *found : results.emplace_back(TableEditResult{id});
}

void AppendRowsToTableEditResults(GraphicOrvane& service, const std::vector<ComPtr<IDataset>>& datasets,
                                  const EditedFeaturesOptions& options, TableEditResults& results, bool& exceeded) {
  const TimedLine timer(kLogSummary, "GraphicOrvane::AppendRowsToTableEditResults", LogCode::Detail, "");
  // Set before the loop because it is one allowance for all datasets together.
  int32_t remaining = GetMaxRecordCount(service);
  for (const ComPtr<IDataset>& dataset : datasets) {
    const int32_t id = GetLayerIdOfDataset(service, dataset);
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    // An edited dataset that has no layer in this service is passed over, which is no failure.
    if (!layer) continue;
    ISpatialReference* reference = options.inSourceReference ? layer->geometry.spatialReference : options.reference;
    const ComPtr<IJSONObject> features = GetEditedFeatures(service, dataset, reference, remaining, exceeded,
                                                           static_cast<int32_t>(options.multipatchOption));
    // Asked before the features are stored: the dataset that goes over the limit gets none, while
    // those before it keep theirs.
    if (exceeded) break;
    if (features) ResultOfLayer(results, id).editedFeatures = features;
  }
}

}  // namespace

void EnhanceTableEditResults(GraphicOrvane& service, IWorkspace* version, const EditedFeaturesOptions& options,
                             TableEditResults& results, bool& exceeded) {
  const TimedLine timer(kLogEverything, "GraphicOrvane::EnhanceTableEditResults", LogCode::Trace, "");
  const auto edited = query<IVersion>(version);
  if (!edited) Fail(E_UNEXPECTED);
  const std::vector<ComPtr<IDataset>> datasets = edited->GetEditedDatasets();
  if (!datasets.empty()) AppendRowsToTableEditResults(service, datasets, options, results, exceeded);
}

}  // namespace orvane
