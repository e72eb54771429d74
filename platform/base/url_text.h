#pragma once

#include <string_view>

#include "com/hresult.h"

// Texts as they stand in addresses.
namespace kelvo {

// All but letters, digits, "-._~" and the characters of `kept`.
String PercentEncode(std::string_view text, std::string_view kept = {});
// A "%" without two hexadecimal digits stands for itself.
String PercentDecode(std::string_view text, bool plusIsBlank);

bool HasControlCharacter(std::string_view text);

}  // namespace kelvo
