#pragma once

#include <optional>
#include <vector>

#include "json/parameters.h"
#include "module/platform.h"

// The layers that a request to the whole service names.
namespace orvane {

class GraphicOrvane;

struct LayersParameters : RequestParameters {
  // In the order sent, each once.
  std::optional<std::vector<int32_t>> layers;
};
extern const ParameterTable<LayersParameters> kLayersParameters;

// Of every feature layer and table, ascending.
std::vector<int32_t> GetDataObjectLayerIds(const GraphicOrvane& service);

}  // namespace orvane
