#pragma once

#include <string_view>

#include "com/hresult.h"

namespace kelvo {

// False for text that a browser would run: an HTML element that is not plain formatting, an event attribute, a script
// address in a tag. True for "A<B AND C>D", "Q&A" and quotes of every kind.
bool IsSafeText(std::string_view text);

// Safe text unchanged; in other text < and > become entities. Quotes and & stay, since callers go on to read SQL.
String EncodeMarkup(std::string_view text);

// A client's name for a refusal: encoded, and only the beginning of a long one. A list that is sent without its name is
// taken for one.
String ShownName(std::string_view name);

}  // namespace kelvo
