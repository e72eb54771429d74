#pragma once

#include <optional>
#include <vector>

#include "json/document.h"
#include "module/platform.h"

// The list of layers that a request to the whole service names.
namespace orvane {

class GraphicOrvane;

// The member "layers" of a request, as an array or as a text between commas.
struct LayerIdList {
  // In the order sent, each once.
  std::vector<int32_t> ids;
  // Whether an item that is no whole number was left out.
  bool hasUnreadable = false;
};

// None when the request has no such member.
std::optional<LayerIdList> ReadLayerIds(IJSONObject* input);
// Of every feature layer and table, ascending.
std::vector<int32_t> GetDataObjectLayerIds(const GraphicOrvane& service);

}  // namespace orvane
