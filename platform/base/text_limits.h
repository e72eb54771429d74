#pragma once

// Texts for formats that cannot hold every text.

#include <string_view>

#include "com/hresult.h"

namespace kelvo {

// Each byte that is no UTF-8 becomes U+FFFD, as in JSON.
String ValidText(std::string_view text);
// What XML cannot carry, control characters and bytes that are no UTF-8, becomes U+FFFD.
String CarriableText(std::string_view text);
// XML as it was printed: a reader would turn a bare carriage return into a line feed.
String WithCarriageReturns(std::string_view xml);
// At most that many bytes; no character is split.
std::string_view FirstBytes(std::string_view text, size_t count) noexcept;

}  // namespace kelvo
