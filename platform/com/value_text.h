#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "com/hresult.h"

// Numbers as text, the same on every machine. Callers above com/ get these through base/text.h.
namespace kelvo {

// Without blanks, tabs and line breaks at both ends.
std::string_view Trim(std::string_view text);
// For keywords and ids; names go through EqualNoCase.
bool EqualAsciiNoCase(std::string_view a, std::string_view b);

// The whole text or nothing; blanks around it and a plus sign are allowed. "NaN" is a number, infinity is not.
std::optional<int64_t> ParseInteger(std::string_view text);
std::optional<double> ParseNumber(std::string_view text);

// As few digits as read back the same; an exponent only below 1e-7 and from 1e21 on.
String NumberText(double number);
String NumberText(float number);

}  // namespace kelvo
