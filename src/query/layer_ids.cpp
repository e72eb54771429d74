#include "query/layer_ids.h"

#include <set>

#include "json/vocabulary.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

std::optional<std::vector<String>> ItemsOf(IJSONObject* input) {
  if (const auto text = Member<String>(input, c_layers)) return Split(*text, ",");
  const auto array = Member<ComPtr<IJSONArray>>(input, c_layers);
  if (!array) return std::nullopt;
  std::vector<String> items;
  Variant element;
  for (int32_t i = 0; (*array)->GetVariant(i, &element) == S_OK; ++i) items.push_back(element.AsText());
  return items;
}

}  // namespace

std::optional<LayerIdList> ReadLayerIds(IJSONObject* input) {
  const std::optional<std::vector<String>> items = ItemsOf(input);
  if (!items) return std::nullopt;
  LayerIdList list;
  std::set<int64_t> seen;
  for (const String& item : *items) {
    const std::optional<int64_t> id = ParseInteger(item);
    if (!id || !std::in_range<int32_t>(*id)) {
      list.hasUnreadable = true;
    } else if (seen.insert(*id).second) {
      list.ids.push_back(static_cast<int32_t>(*id));
    }
  }
  return list;
}

std::vector<int32_t> GetDataObjectLayerIds(const GraphicOrvane& service) {
  std::vector<int32_t> ids;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) ids.push_back(id);
  return ids;
}

}  // namespace orvane
