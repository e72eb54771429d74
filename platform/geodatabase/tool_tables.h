#pragma once

#include "base/text.h"

namespace kelvo {

// Whether other programs keep notes of their own there, which are no data of the user's.
inline bool IsToolTable(std::string_view name) {
  // How desktop programs draw the layers. They run code that a style's form holds, so nobody may edit it through a
  // service that was not told to.
  return EqualNoCase(name, "layer_styles") ||
         // Older versions of GDAL leave it in a file without features.
         EqualNoCase(name, "ogr_empty_table");
}

}  // namespace kelvo
