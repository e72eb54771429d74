#pragma once

#include <optional>
#include <string_view>

#include "com/date.h"

namespace kelvo {

// "Tue, 02 Jul 2024 13:45:00 GMT"
String HttpDate(Moment moment);
std::optional<Moment> ParseHttpDate(std::string_view text);

}  // namespace kelvo
