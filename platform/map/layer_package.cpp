/*
 * Lists the layers of an object that answers ILayerContainer, and searches that list for the layer
 * that shows a given dataset.
 */
#include "map/layer_package.h"

#include "geodatabase/names.h"

namespace kelvo {

HRESULT ListLayers(IUnknown* source, std::vector<ComPtr<IMapLayer>>* layers) {
  if (!source || !layers) return E_POINTER;
  const auto container = query<ILayerContainer>(source);
  return container ? container->GetLayers(IidOf<IMapLayer>(), true, layers) : E_NOINTERFACE;
}

HRESULT LayerNameOf(IUnknown* source, std::string_view dataset, String* layer) {
  std::vector<ComPtr<IMapLayer>> layers;
  RETURN_IF_FAILED(ListLayers(source, &layers));
  for (IMapLayer* candidate : layers) {
    String shown;
    RETURN_IF_FAILED(candidate->GetSourceName(&shown));
    // A layer with an empty source name never matches, even if the dataset's name is empty too.
    if (shown.empty() || NormalName(shown) != NormalName(dataset)) continue;
    *layer = candidate->Info().name;
    return S_OK;
  }
  return S_FALSE;
}

}  // namespace kelvo
