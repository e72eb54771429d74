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

HRESULT TakeObjects(IJSONObject* element, std::string_view key, std::vector<ComPtr<IJSONObject>>* objects) {
  ComPtr<IJSONArray> list;
  RETURN_IF_FAILED(TakeMember(element, key, &list));
  for (int32_t i = 0; i < list->Count(); ++i) {
    if (list->Get(i, objects->emplace_back().Out()) != S_OK) return E_PARAMETER_VALUE;
  }
  return S_OK;
}

HRESULT TakeRows(IJSONObject* input, std::string_view key, std::vector<LayerRows>* rows) {
  std::vector<ComPtr<IJSONObject>> elements;
  RETURN_IF_FAILED(TakeObjects(input, key, &elements));
  for (const ComPtr<IJSONObject>& element : elements) {
    LayerRows ofLayer;
    ComPtr<IJSONArray> ids;
    RETURN_IF_FAILED(TakeMember(element, c_layerId, &ofLayer.layerId));
    RETURN_IF_FAILED(TakeMember(element, c_objectIds, &ids));
    for (int32_t i = 0; i < ids->Count(); ++i) {
      int64_t id = 0;
      if (ids->Get(i, &id) != S_OK) return E_PARAMETER_VALUE;
      ofLayer.objectIds.Add(id);
    }
    if (ids->Count() > 0) rows->push_back(std::move(ofLayer));
  }
  return S_OK;
}

}  // namespace orvane::versions
