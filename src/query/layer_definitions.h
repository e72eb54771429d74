#pragma once

#include <map>

#include "json/document.h"
#include "module/platform.h"

// The conditions that a query of the whole service names for each layer.
namespace orvane {

struct LayerDefinition {
  // Neither is checked yet, since that takes the layer: see PrepareQuery and GetSubFieldsList.
  String where;
  String outFields = "*";
};
// The first definition of a layer counts.
using LayerDefinitions = std::map<int32_t, LayerDefinition>;

// {"0": "a=1"}, [{"layerId", "where", "outFields"}] or "0:a=1;2:b=2". False for anything else, and when absent.
bool Take(IJSONObject* input, std::string_view key, LayerDefinitions* definitions);

}  // namespace orvane
