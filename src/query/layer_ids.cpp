/*
 * Supplies the layer ids for requests to the whole service: those that a request names, and those
 * of the tables that the service itself lists.
 */
#include "query/layer_ids.h"

#include <set>

#include "json/vocabulary.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

bool ReadLayers(LayersParameters& parameters, std::string_view key) {
  if (!Take(parameters.input, key, &parameters.layers)) return false;
  std::set<int32_t> seen;
  // The set only remembers ids, so the order sent survives: [3, 1, 3] becomes [3, 1].
  std::erase_if(*parameters.layers, [&](int32_t id) { return !seen.insert(id).second; });
  return true;
}

constexpr ParameterKey<LayersParameters> kLayersKeys[] = {{c_layers, ReadLayers}};

}  // namespace

constinit const ParameterTable<LayersParameters> kLayersParameters = TableOf<kLayersKeys>;

std::vector<int32_t> GetDataObjectLayerIds(const GraphicOrvane& service) {
  std::vector<int32_t> ids;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) ids.push_back(id);
  return ids;
}

}  // namespace orvane
