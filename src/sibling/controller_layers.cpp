#include "sibling/controller_layers.h"

namespace orvane {

ComPtr<IControllerDataset> FindShownController(IMapServer* server, DatasetType type) {
  const auto layers = server->GetMap()->GetLayers(ControllerLayerIds(type).front());
  return layers.empty() ? nullptr : query<IControllerLayer>(layers.front())->GetDataset();
}

ComPtr<IControllerDataset> OpenControllerIn(IWorkspace* version, IControllerDataset* shown) {
  if (!shown) Fail(E_LAYER_MISSING);
  // By its GUID: another file of the map may use the name too.
  const ComPtr<IDataset> opened = version->FindDataset(shown->CatalogId());
  const auto controller = query<IControllerDataset>(opened);
  if (!controller) Fail(E_NOT_FOUND, "There is no dataset " + GuidText(shown->CatalogId()) + ".");
  return controller;
}

}  // namespace orvane
