#pragma once

#include <string_view>

#include "base/text.h"

namespace kelvo {

// As the content coding of that name, as fast as it goes. False when the bytes would not become fewer.
bool Gzip(std::string_view bytes, String* packed);

}  // namespace kelvo
