#pragma once

#include <span>
#include <string_view>

#include "com/hresult.h"

// The names and sentences that belong to result codes.
namespace kelvo {

struct ErrorRow {
  HRESULT code;
  const char* name;
  const char* text;
};

// The sentence that users read; empty for an unknown code.
String ErrorText(HRESULT code);
// "Unknown or new error" for an unknown code.
std::string_view ErrorName(HRESULT code);
// For the service's own codes. The rows are copied; a code that has a row keeps it.
void AddErrorTexts(std::span<const ErrorRow> rows);

}  // namespace kelvo
