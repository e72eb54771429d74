#pragma once

#include <filesystem>

#include "com/hresult.h"

namespace kelvo {

// The document of a map that shows all that a GeoPackage or a geodatabase folder holds.
HRESULT MakeAutomaticDefinition(const std::filesystem::path& database, String* json);

}  // namespace kelvo
