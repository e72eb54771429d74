#pragma once

#include <filesystem>

#include "com/hresult.h"

namespace kelvo {

// The document of a map that shows all that a GeoPackage or a geodatabase folder holds.
String MakeAutomaticDefinition(const std::filesystem::path& database);

}  // namespace kelvo
