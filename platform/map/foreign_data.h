#pragma once

#include <string_view>

#include "base/files.h"

namespace kelvo {

// Says what to do with data in a format that is not served: the command that makes a GeoPackage of this file, ready to
// be pasted, or why there is none. `text` is what the file holds, if it holds text.
[[noreturn]] void RefuseForeignData(const path& file, std::string_view text);

}  // namespace kelvo
