#include "sync/creation/exported_layers.h"

#include "service/graphic_orvane.h"
#include "sync/creation/datasets.h"

namespace orvane {

HRESULT ChooseExportedLayers(const ReplicaRequest& request, const ReplicaPlan& plan,
                             std::vector<ExportedLayer>* layers) {
  const GraphicOrvane& service = request.call.server;
  std::vector<QueryFilter> filters;
  RETURN_IF_FAILED(ChooseReplicaRows(service.data.workspace, plan.description, &filters));
  for (size_t i = 0; i < filters.size(); ++i) {
    const GraphicFeatureLayer* layer = LayerShowing(service, plan.description.datasets[i]);
    if (!layer) continue;
    filters[i].subFields = GetFieldsToInclude(request.parameters, *layer);
    filters[i].dates = layer->time.dates;
    filters[i].where.SetDates(layer->time.dates);
    if (!layer->IsTable()) filters[i].outputReference = plan.description.reference;
    const std::vector<String> fields = ChooseFields(request.parameters, *layer);
    layers->push_back({layer, layer->source.table, MakeFilter(std::move(filters[i])), {fields.begin(), fields.end()}});
  }
  return S_OK;
}

}  // namespace orvane
