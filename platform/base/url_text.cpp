/*
 * Escapes the bytes of a text as a percent sign with two digits and turns them back. Both work
 * bytewise, so a UTF-8 letter beyond ASCII becomes several escapes.
 */
#include "base/url_text.h"

#include <algorithm>
#include <charconv>

namespace kelvo {

String PercentEncode(std::string_view text, std::string_view kept) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  String encoded;
  for (const char c : text) {
    // Unsigned, since a negative char would give a negative index into kDigits: 0xE9 yields 14 and
    // 9, hence %E9.
    const auto byte = static_cast<unsigned char>(c);
    const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
                         c == '.' || c == '_' || c == '~';
    if (isPlain || kept.find(c) != kept.npos) {
      encoded += c;
    } else {
      encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return encoded;
}

String PercentDecode(std::string_view text, bool plusIsBlank) {
  String decoded(text.size(), '\0');
  char* out = decoded.data();
  for (const char *at = text.data(), *end = at + text.size(); at < end; ++at) {
    unsigned char byte = 0;
    // Both characters must be consumed as digits: in "%4x" the conversion stops after the 4, and
    // the percent sign is copied.
    if (*at == '%' && end - at > 2 && std::from_chars(at + 1, at + 3, byte, 16).ptr == at + 3) {
      *out++ = static_cast<char>(byte);
      at += 2;
    } else {
      *out++ = plusIsBlank && *at == '+' ? ' ' : *at;
    }
  }
  decoded.resize(static_cast<size_t>(out - decoded.data()));
  return decoded;
}

bool HasControlCharacter(std::string_view text) {
  return std::any_of(text.begin(), text.end(), [](unsigned char c) { return c < 0x20 || c == 0x7F; });
}

}  // namespace kelvo
