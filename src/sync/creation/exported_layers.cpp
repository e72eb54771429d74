/*
 * Turns the row choices of a replica plan into one filter per layer on the service's own tables,
 * passing over datasets that no layer shows.
 */
#include "sync/creation/exported_layers.h"

#include "service/graphic_orvane.h"
#include "sync/creation/datasets.h"

namespace orvane {

std::vector<ExportedLayer> ChooseExportedLayers(const ReplicaRequest& request, const ReplicaPlan& plan) {
  const GraphicOrvane& service = request.call.server;
  std::vector<QueryFilter> filters;
  ThrowIfFailed(ChooseReplicaRows(service.data.workspace, plan.description, &filters));
  std::vector<ExportedLayer> layers;
  // Filter i belongs to dataset i, so a dataset that is passed over still uses up its index.
  for (size_t i = 0; i < filters.size(); ++i) {
    const GraphicFeatureLayer* layer = LayerShowing(service, plan.description.datasets[i]);
    if (!layer) continue;
    filters[i].subFields = GetFieldsToInclude(request.parameters, *layer);
    filters[i].dates = layer->time.dates;
    filters[i].where.SetDates(layer->time.dates);
    if (!layer->IsTable()) filters[i].outputReference = plan.description.reference;
    const std::vector<String> fields = ChooseFields(request.parameters, *layer);
    // The filter is moved from here, so its fields, dates and reference must be set before.
    layers.push_back({layer, layer->source.table, MakeFilter(std::move(filters[i])), {fields.begin(), fields.end()}});
  }
  return layers;
}

}  // namespace orvane
