#pragma once

#include <string_view>

#include "com/hresult.h"

// The names and sentences that belong to result codes.
namespace kelvo {

// The sentence that users read; empty for an unknown code.
String ErrorText(HRESULT code);
// "Unknown or new error" for an unknown code.
std::string_view ErrorName(HRESULT code);

}  // namespace kelvo
