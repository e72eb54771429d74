#include "sibling/controller_layers.h"

namespace orvane {

HRESULT FindShownController(IMapServer* server, DatasetType type, IControllerDataset** dataset) {
  ComPtr<IMap> map;
  std::vector<ComPtr<IMapLayer>> layers;
  RETURN_IF_FAILED(server->GetMap(map.Out()));
  RETURN_IF_FAILED(map->GetLayers(ControllerLayerIds(type).front(), true, &layers));
  *dataset = nullptr;
  return layers.empty() ? S_FALSE : query<IControllerLayer>(layers.front())->GetDataset(dataset);
}

HRESULT OpenControllerIn(IWorkspace* version, IControllerDataset* shown, IControllerDataset** dataset) {
  if (!shown) return E_LAYER_MISSING;
  // By its GUID: another file of the map may use the name too.
  ComPtr<IDataset> opened;
  if (const HRESULT found = version->FindDataset(shown->CatalogId(), opened.Out()); found != S_OK)
    return Failed(found) ? found : E_NOT_FOUND;
  return query<IControllerDataset>(opened).CopyTo(dataset);
}

}  // namespace orvane
