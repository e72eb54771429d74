#include "versionmanagement/parameter_readers.h"

#include <utility>

namespace orvane::versions {

std::vector<LayerRows> TakeRows(IJSONObject* input, std::string_view key) {
  std::vector<LayerRows> rows;
  for (const auto& element : TakeList<ComPtr<IJSONObject>>(input, key)) {
    LayerRows ofLayer;
    ofLayer.layerId = TakeMember<int32_t>(element, c_layerId);
    const auto ids = TakeList<int64_t>(element, c_objectIds);
    ofLayer.objectIds.AddAll(ids);
    // An id that no row can have still chooses rows: none.
    if (!ids.empty()) rows.push_back(std::move(ofLayer));
  }
  return rows;
}

}  // namespace orvane::versions
