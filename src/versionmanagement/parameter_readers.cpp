#include "versionmanagement/parameter_readers.h"

#include <utility>

namespace orvane::versions {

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
