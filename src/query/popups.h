#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// The texts of the map's popups for features of one layer, as the layer's fields may show markup.
std::vector<String> QueryHTMLPopups(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                    std::span<const int32_t> objectIds);

}  // namespace orvane
