#pragma once

#include <string_view>

#include "com/hresult.h"

namespace kelvo::geo {

// Through WKT come PROJ texts, and with them the names of files. What speaks against reading it, in words for the user;
// empty for a text that names no file but grids that PROJ has installed. `wkt` has straight quotes alone.
String FindDanger(std::string_view wkt);

}  // namespace kelvo::geo
