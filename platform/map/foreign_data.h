#pragma once

#include <string_view>

#include "base/files.h"

namespace kelvo {

// Says what to do with data in a format that is not served: the command that makes a GeoPackage of this file, ready to
// be pasted, or why there is none. `json` is what the file holds, if that may be JSON.
[[noreturn]] void RefuseForeignData(const path& file, std::string_view json);

}  // namespace kelvo
