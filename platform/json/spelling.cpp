/*
 * Spells numbers and texts as JSON into a buffer of the caller, and returns the new end without a
 * closing null byte. A double takes the first way that fits: scaled whole numbers for few
 * decimals, then a plain integer, then the shortest form that reads back the same. A text is
 * copied in blocks while it is plain, else byte by byte with escapes.
 */
#include "json/spelling.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "json/writer.h"

namespace kelvo {

namespace {

constexpr double kLargestPlainNumber = 1e21;
constexpr double kSmallestPlainNumber = 1e-7;
constexpr double kLargestExactInteger = 9007199254740992.0;
constexpr int kMostDecimals = 20;

char* Put(char* at, std::string_view text) {
  std::memcpy(at, text.data(), text.size());
  return at + text.size();
}

// Most numbers that people store have few decimals, and are spelled more quickly by way of whole numbers. With at
// most 15 digits no other decimal number as short means the same double. Null for all other numbers.
char* SpellWithFewDecimals(char* at, double number) {
  constexpr int64_t kScale = 10'000;
  constexpr double kLimit = 1e15 / kScale;
  const double size = std::fabs(number);
  // The negated comparison turns NaN away too, before the cast to an integer.
  if (!(size < kLimit)) return nullptr;
  const auto scaled = static_cast<int64_t>(size * kScale + 0.5);
  if (static_cast<double>(scaled) / kScale != size) return nullptr;
  if (number < 0) *at++ = '-';
  at = std::to_chars(at, at + kLongestNumber - 1, scaled / kScale).ptr;
  int64_t decimals = scaled % kScale;
  if (decimals > 0) *at++ = '.';
  // For 12.05 the rest is 500: it gives the digit 0, becomes 5000, gives 5 and is then 0. So no
  // trailing zero is written.
  for (; decimals > 0; decimals = decimals * 10 % kScale) *at++ = static_cast<char>('0' + decimals * 10 / kScale);
  return at;
}

template <class Number>
char* SpellShortest(char* at, Number number) {
  if (!std::isfinite(number)) return Put(at, "null");
  const double size = std::fabs(number);
  if (size <= kLargestExactInteger) {
    const auto whole = static_cast<int64_t>(number);
    if (static_cast<Number>(whole) == number) return std::to_chars(at, at + kLongestNumber, whole).ptr;
  }
  const bool isPlain = size >= kSmallestPlainNumber && size < kLargestPlainNumber;
  const auto format = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
  return std::to_chars(at, at + kLongestNumber, number, format).ptr;
}

// Eight bytes at once: none is a control character, a quote, a backslash or beyond ASCII.
bool AreAllPlain(uint64_t bytes) {
  constexpr uint64_t kOnes = 0x0101010101010101;
  // The top bit of each byte marks a suspect: a control character wraps below zero when a space is
  // subtracted, and a quote or backslash becomes 0 and then wraps. A borrow starts only at a
  // suspect, so it cannot spoil a plain word.
  const uint64_t suspects =
      bytes | (bytes - kOnes * ' ') | ((bytes ^ kOnes * '"') - kOnes) | ((bytes ^ kOnes * '\\') - kOnes);
  return (suspects & kOnes * 0x80) == 0;
}

// For a text no shorter than a piece: the last piece overlaps the one before, so no byte goes singly. False, after
// copying some, when it is not all plain.
template <class Piece>
bool CopyPlain(char* at, const unsigned char* from, size_t size) {
  for (size_t done = 0; done < size; done += sizeof(Piece)) {
    // With 13 bytes and pieces of 8, the second piece starts at 5. A size below that of a piece
    // would wrap around here.
    const size_t offset = std::min(done, size - sizeof(Piece));
    Piece bytes;
    std::memcpy(&bytes, from + offset, sizeof bytes);
    // Four bytes are doubled to fill the word, since zeros in its upper half would count as
    // control characters.
    if (!AreAllPlain(sizeof bytes == sizeof(uint64_t) ? bytes : bytes | uint64_t{bytes} << 32)) return false;
    std::memcpy(at + offset, &bytes, sizeof bytes);
  }
  return true;
}

// 0 for what is no UTF-8: a broken or overlong sequence, a surrogate, a code beyond U+10FFFF.
size_t SequenceSize(const unsigned char* at, const unsigned char* end) {
  const unsigned char first = *at;
  const size_t size = first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 0;
  if (size == 0 || static_cast<size_t>(end - at) < size) return 0;
  // The limits of the second byte depend on the first: E0 80 would begin an overlong form, and ED
  // A0 a surrogate.
  const unsigned char lowest = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  const unsigned char highest = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
  if (at[1] < lowest || at[1] > highest) return 0;
  for (size_t i = 2; i < size; ++i) {
    if ((at[i] & 0xC0) != 0x80) return 0;
  }
  return size;
}

char* PutEscape(char* at, unsigned char letter) {
  constexpr std::string_view kLetters = "\"\\\b\f\n\r\t";
  constexpr std::string_view kEscapes = "\"\\bfnrt";
  *at++ = '\\';
  if (const size_t found = kLetters.find(static_cast<char>(letter)); found != kLetters.npos) {
    *at++ = kEscapes[found];
    return at;
  }
  at = Put(at, "u00");
  *at++ = static_cast<char>('0' + letter / 16);
  *at++ = "0123456789abcdef"[letter % 16];
  return at;
}

}  // namespace

char* SpellNumber(char* at, double number) {
  char* end = SpellWithFewDecimals(at, number);
  return end ? end : SpellShortest(at, number);
}

// Widened to double, 0.1f would come out as 0.10000000149011612; as a float it is 0.1.
char* SpellNumber(char* at, float number) { return SpellShortest(at, number); }

char* SpellNumber(char* at, double number, int decimals) {
  char* end = SpellNumber(at, number);
  // NaN and infinity leave here as null. The limits also keep the fixed form below to 38
  // characters: a sign, 16 digits, the point and 20 decimals.
  if (decimals < 0 || decimals > kMostDecimals || !(std::fabs(number) < kLargestExactInteger)) return end;
  // The shortest form serves where it is short enough: more places would only show the binary noise.
  const std::string_view shortest(at, end);
  const size_t point = shortest.find('.');
  const bool fits = point == shortest.npos || shortest.size() - point - 1 <= static_cast<size_t>(decimals);
  // 5e-09 has no point and would seem to fit, so the exponent sends it on to be rounded.
  if (fits && shortest.find('e') == shortest.npos) return end;

  end = std::to_chars(at, at + kLongestNumber, number, std::chars_format::fixed, decimals).ptr;
  // Without decimals there is no point to stop the loop, and 100 would shrink to 1.
  if (decimals > 0) {
    while (end[-1] == '0') --end;
    if (end[-1] == '.') --end;
  }
  // With two decimals, -0.001 becomes -0.00 and is trimmed to -0.
  return std::string_view(at, end) == "-0" ? Put(at, "0") : end;
}

char* EscapeJSON(char* at, std::string_view* text, size_t size) {
  const auto* const start = reinterpret_cast<const unsigned char*>(text->data());
  const auto* const end = start + text->size();
  const auto* const stop = start + std::min(size, text->size());
  if (const auto all = static_cast<size_t>(stop - start);
      all >= 8 ? CopyPlain<uint64_t>(at, start, all) : all >= 4 && CopyPlain<uint32_t>(at, start, all)) {
    text->remove_prefix(all);
    return at + all;
  }
  const auto* from = start;
  while (from < stop) {
    if (uint64_t bytes; stop - from >= 8 && (std::memcpy(&bytes, from, 8), AreAllPlain(bytes))) {
      std::memcpy(at, &bytes, 8);
      at += 8;
      from += 8;
    } else if (*from < 0x80) {
      const unsigned char letter = *from++;
      if (letter >= ' ' && letter != '"' && letter != '\\') {
        *at++ = static_cast<char>(letter);
      } else {
        at = PutEscape(at, letter);
      }
    } else if (size_t sequence = SequenceSize(from, end)) {
      while (sequence--) *at++ = static_cast<char>(*from++);
    } else {
      at = Put(at, "\xEF\xBF\xBD");
      // Only one byte is skipped, so a plain letter after a broken sequence is kept.
      ++from;
    }
  }
  text->remove_prefix(static_cast<size_t>(from - start));
  return at;
}

void AppendJSONNumber(std::string* json, double number) {
  char digits[kLongestNumber];
  json->append(digits, static_cast<size_t>(SpellNumber(digits, number) - digits));
}

void AppendJSONText(std::string* json, std::string_view text) {
  constexpr size_t kPiece = 256;
  char escaped[EscapedSize(kPiece)];
  *json += '"';
  while (!text.empty()) json->append(escaped, static_cast<size_t>(EscapeJSON(escaped, &text, kPiece) - escaped));
  *json += '"';
}

}  // namespace kelvo
