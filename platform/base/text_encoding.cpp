/*
 * Turns bytes into UTF-8 text and converts bytes to base64 and hexadecimal. DecodeText chooses the
 * encoding by the byte order mark alone: either UTF-16 mark sends the rest through DecodeUtf16,
 * and anything else has to be UTF-8 already. Bad text ends in Fail there, while DecodeBase64
 * answers bad input with an empty optional. Both base64 directions share one digit string, from
 * which the decoding table is computed at compile time.
 */
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/text.h"

namespace kelvo {

namespace {

constexpr std::string_view kBase64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr int8_t kNoDigit = -1, kBlank = -2;

constexpr auto kBase64Values = [] {
  std::array<int8_t, 256> values;
  values.fill(kNoDigit);
  for (const char blank : {' ', '\t', '\r', '\n'}) values[blank] = kBlank;
  for (int8_t value = 0; value < 64; ++value) values[kBase64Digits[value]] = value;
  return values;
}();

bool DecodeUtf16(std::string_view bytes, bool bigEndian, String* text) {
  if (bytes.size() % 2 != 0) return false;
  const auto unitAt = [&](size_t place) -> UChar32 {
    // The flag picks the high byte: little-endian 41 00 reads place + 1 first and gives 0x0041,
    // big-endian 00 41 gives the same.
    return static_cast<uint8_t>(bytes[place + !bigEndian]) << 8 | static_cast<uint8_t>(bytes[place + bigEndian]);
  };
  for (size_t place = 0; place < bytes.size(); place += 2) {
    UChar32 codePoint = unitAt(place);
    if (U16_IS_SURROGATE(codePoint)) {
      place += 2;
      // `place` already stands on the second unit, so a lone trail, a lead at the end and a lead
      // without a trail all refuse the text.
      if (!U16_IS_LEAD(codePoint) || place == bytes.size() || !U16_IS_TRAIL(unitAt(place))) return false;
      codePoint = U16_GET_SUPPLEMENTARY(codePoint, unitAt(place));
    }
    char encoded[U8_MAX_LENGTH];
    size_t size = 0;
    U8_APPEND_UNSAFE(encoded, size, codePoint);
    text->append(encoded, size);
  }
  return true;
}

}  // namespace

String DecodeText(std::string_view bytes) {
  if (const bool bigEndian = bytes.starts_with("\xFE\xFF"); bigEndian || bytes.starts_with("\xFF\xFE")) {
    String decoded;
    if (!DecodeUtf16(bytes.substr(2), bigEndian, &decoded)) Fail(E_INVALIDARG, "The text is not valid UTF-16.");
    return decoded;
  }
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  if (!IsUtf8(bytes)) Fail(E_INVALIDARG, "The text is not valid UTF-8.");
  return String(bytes);
}

String EncodeBase64(std::string_view bytes) {
  // Prefilled signs stay where no digit is written: the single byte 4D yields the digits "TQ" and
  // keeps "==".
  String text((bytes.size() + 2) / 3 * 4, '=');
  char* next = text.data();
  for (size_t start = 0; start < bytes.size(); start += 3, next += 4) {
    const size_t count = std::min<size_t>(3, bytes.size() - start);
    uint32_t bits = 0;
    for (size_t i = 0; i < count; ++i) bits |= static_cast<uint8_t>(bytes[start + i]) << (16 - 8 * i);
    for (size_t i = 0; i <= count; ++i) next[i] = kBase64Digits[bits >> (18 - 6 * i) & 63];
  }
  return text;
}

// Without "=" or a space the padding may be missing: "TQ" decodes like "TQ==". "TQ=" holds four
// bits but has one sign, which stands for two, so it is refused.
std::optional<String> DecodeBase64(std::string_view text) {
  String decoded;
  decoded.reserve(text.size() / 4 * 3 + 2);
  uint32_t bits = 0;
  int heldBits = 0, padding = 0;
  bool hasBlank = false;
  for (const char c : text) {
    const int8_t value = kBase64Values[static_cast<uint8_t>(c)];
    // A form makes a blank of each "+". What folds a text stands between whole groups of four digits.
    if (c == ' ' && heldBits > 0 && padding == 0) return std::nullopt;
    hasBlank |= c == ' ';
    if (value == kBlank) continue;
    if (c == '=' && padding < 2) {
      ++padding;
      continue;
    }
    if (value == kNoDigit || padding > 0) return std::nullopt;
    bits = bits << 6 | value;
    // Used bits are not cleared; the cast to char and later shifts drop them.
    if ((heldBits += 6) >= 8) decoded += static_cast<char>(bits >> (heldBits -= 8));
  }
  // A last group of two digits leaves four bits and takes two signs, one of three leaves two and takes one.
  if (heldBits == 6 || ((padding > 0 || hasBlank) && heldBits != 2 * padding)) return std::nullopt;
  return decoded;
}

String EncodeHex(std::string_view bytes) {
  String text;
  text.reserve(2 * bytes.size());
  for (const unsigned char byte : bytes) {
    for (const int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  }
  return text;
}

}  // namespace kelvo
