#include "sync/replica_layers.h"

#include <algorithm>

#include "geodatabase/names.h"
#include "layer/query_preparation.h"
#include "module/log.h"
#include "service/graphic_orvane.h"

namespace orvane {

GraphicFeatureLayer* LayerShowing(const GraphicOrvane& service, const ReplicaDataset& dataset) {
  GraphicFeatureLayer* layer = service.layers.GetLayer(dataset.layerId);
  if (!layer) return nullptr;
  // In a delivered file, each further layer on a class has a table of its own.
  const String& name = layer->source.table->Name();
  const bool isShown = EqualNoCase(dataset.datasetName, name) ||
                       EqualNoCase(dataset.datasetName, Format("%s_%d", name, dataset.layerId));
  return isShown ? layer : nullptr;
}

GraphicFeatureLayer* FindLayerOfTable(const GraphicOrvane& service, std::string_view name) {
  GraphicFeatureLayer* similar = nullptr;
  bool isAmbiguous = false;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    ITable* table = layer->source.table;
    if (EqualNoCase(table->Name(), name)) return layer;
    if (NormalName(table->Name()) != NormalName(name)) continue;
    if (!similar) similar = layer;
    isAmbiguous |= !table->IsSame(similar->source.table);
  }
  return isAmbiguous ? nullptr : similar;
}

void SetupSyncGeoTransformations(const GraphicOrvane& service, ReplicaDescription& description) {
  std::vector<ISpatialReference*> met;
  for (const ReplicaDataset& dataset : description.datasets) {
    const GraphicFeatureLayer* layer = LayerShowing(service, dataset);
    if (!layer || layer->IsTable()) continue;
    ISpatialReference* const from = layer->geometry.spatialReference;
    if (std::ranges::any_of(met, [&](ISpatialReference* other) { return SameReference(from, other); })) continue;
    met.push_back(from);

    const auto& candidates = description.transformations;
    const auto fitting = std::ranges::find_if(candidates, [&](IGeoTransformation* candidate) {
      return IsUsable(from) && IsUsable(description.reference) &&
             Joins(candidate, from, description.reference, nullptr);
    });
    SetupGeoTransformation(*layer, fitting == candidates.end() ? nullptr : fitting->Get(), description.reference);
  }
  if (!met.empty()) {
    LogTrace("SetupSyncGeoTransformations::Init",
             "Count of unique spatial reference(s) for FeatureClass(es) in the Replica: %d", met.size());
  }
}

}  // namespace orvane
