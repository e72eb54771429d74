#pragma once

#include <string_view>

#include "base/collections.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// The texts of the map's popups for features of one layer, as the layer's fields may show markup.
ComPtr<IStringArray> QueryHTMLPopups(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                     ILongArray* objectIds);

}  // namespace orvane
