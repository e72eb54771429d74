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
struct LayerDefinitions {
  // The first definition of a layer counts.
  std::map<int32_t, LayerDefinition> byLayer;
  // Of all that were met.
  int32_t count = 0;
};
// "layerDefs", else "layerDefinitions": {"0": "a=1"}, [{"layerId", "where", "outFields"}] or "0:a=1;2:b=2". Absent is
// S_OK; a condition that is no text E_INVALIDARG.
HRESULT ParseLayerDefs(IJSONObject* input, LayerDefinitions* definitions);

}  // namespace orvane
