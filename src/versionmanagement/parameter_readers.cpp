#include "versionmanagement/parameter_readers.h"

#include <utility>

namespace orvane::versions {

HRESULT TakeLayerIds(IJSONObject* input, std::string_view key, std::vector<int32_t>* ids) {
  std::vector<int64_t> numbers;
  if (const HRESULT read = Take(input, key, &numbers); read != S_OK) return read;
  for (const int64_t number : numbers) {
    if (!std::in_range<int32_t>(number)) return E_PARAMETER_VALUE;
    ids->push_back(static_cast<int32_t>(number));
  }
  return S_OK;
}

HRESULT TakeRows(IJSONObject* input, std::string_view key, std::vector<LayerRows>* rows) {
  std::vector<ComPtr<IJSONObject>> elements;
  RETURN_IF_FAILED(TakeList(input, key, &elements));
  for (const ComPtr<IJSONObject>& element : elements) {
    LayerRows ofLayer;
    std::vector<int64_t> ids;
    RETURN_IF_FAILED(TakeMember(element, c_layerId, &ofLayer.layerId));
    RETURN_IF_FAILED(TakeList(element, c_objectIds, &ids));
    ofLayer.objectIds.AddAll(ids);
    if (!ids.empty()) rows->push_back(std::move(ofLayer));
  }
  return S_OK;
}

}  // namespace orvane::versions
