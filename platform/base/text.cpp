/*
 * Compares, converts, measures and splits UTF-8 text. What depends on characters walks the text
 * with NextCodePoint, which gives each broken byte a value of its own, so that such input is
 * compared, counted and copied rather than refused; IsUtf8 is there to report it. Comparison and
 * hash share NextFolded, so texts that compare equal also hash alike. Splitting, joining and
 * replacing look for bytes, not characters.
 */
#include "base/text.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <limits>

namespace kelvo {

namespace {

// A byte that is no UTF-8 reads as this plus its value: unlike every character and unlike every other byte.
constexpr int32_t kBrokenByte = 0x110000;

// Where char is signed, bytes from 0x80 on are negative and would pass the test without the cast.
bool IsAscii(char c) { return static_cast<unsigned char>(c) < 0x80; }
char LowerAscii(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
char UpperAscii(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

// `*position` must lie before the end of the text, as the first byte is read in any case.
int32_t NextCodePoint(std::string_view text, size_t* position) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data()) + *position;
  const auto available = static_cast<int32_t>(std::min<size_t>(text.size() - *position, U8_MAX_LENGTH));
  int32_t used = 0;
  UChar32 codePoint;
  // For a broken sequence ICU may pass over several bytes, but only one is consumed here. E2 82 41
  // thus reads as 0x1100E2, 0x110082 and 'A', and no byte is lost.
  U8_NEXT(bytes, used, available, codePoint);
  *position += codePoint < 0 ? 1 : used;
  return codePoint < 0 ? kBrokenByte + bytes[0] : codePoint;
}

inline int32_t NextFolded(std::string_view text, size_t* position) {
  if (const char c = text[*position]; IsAscii(c)) {
    ++*position;
    return LowerAscii(c);
  }
  const int32_t codePoint = NextCodePoint(text, position);
  // Values for broken bytes are no code points, so they bypass ICU and equal only themselves.
  return codePoint < kBrokenByte ? u_foldCase(codePoint, U_FOLD_CASE_DEFAULT) : codePoint;
}

String ChangeCase(std::string_view text, char (*changeAscii)(char), UChar32 (*change)(UChar32)) {
  String result;
  result.reserve(text.size());
  for (size_t position = 0; position < text.size();) {
    const char first = text[position];
    if (IsAscii(first)) {
      result += changeAscii(first);
      ++position;
    } else if (const int32_t codePoint = NextCodePoint(text, &position); codePoint >= kBrokenByte) {
      // A broken byte is copied as it is, so changing the case does not damage it further.
      result += first;
    } else {
      char bytes[U8_MAX_LENGTH];
      size_t size = 0;
      // Writes without a bounds check; four bytes hold any code point. The result may be longer or
      // shorter than the original character.
      U8_APPEND_UNSAFE(bytes, size, change(codePoint));
      result.append(bytes, size);
    }
  }
  return result;
}

}  // namespace

// The order is that of folded code points, not of a language. Each side keeps its own position
// because equal characters may differ in length: the Kelvin sign takes three bytes and equals "k".
int CompareNoCase(std::string_view a, std::string_view b) noexcept {
  size_t inA = 0, inB = 0;
  while (inA < a.size() && inB < b.size()) {
    const int32_t x = NextFolded(a, &inA), y = NextFolded(b, &inB);
    if (x != y) return x < y ? -1 : 1;
  }
  // One text has ended: "ab" against "abc" gives 0 - 1, so the shorter comes first.
  return (inA < a.size()) - (inB < b.size());
}

// Cuts by characters, not bytes, since the same prefix may have another length in other case. A
// text that is too short is compared whole and differs.
bool StartsWithNoCase(std::string_view text, std::string_view prefix) noexcept {
  return EqualNoCase(FirstChars(text, CountChars(prefix)), prefix);
}

bool EndsWithNoCase(std::string_view text, std::string_view suffix) noexcept {
  const size_t all = CountChars(text), last = CountChars(suffix);
  // The first test also keeps the unsigned `all - last` from wrapping.
  return last <= all && EqualNoCase(text.substr(FirstChars(text, all - last).size()), suffix);
}

bool IsSlipOf(std::string_view name, std::string_view text) noexcept {
  if (text.size() != name.size()) return false;
  const auto isSame = [](char a, char b) { return LowerAscii(a) == LowerAscii(b); };
  // For the name "limit" and the text "limti" the first difference is at 3, leaving "it" and "ti".
  // These match crosswise and nothing follows, so it is a slip.
  const auto at = std::ranges::mismatch(text, name, isSame).in1 - text.begin();
  const std::string_view asked = name.substr(at), given = text.substr(at);
  // Nothing left means that only case differed. A single letter left is a wrong one, with no
  // neighbour to swap with.
  if (given.size() < 2) return given.empty();
  return isSame(given[0], asked[1]) && isSame(given[1], asked[0]) && EqualAsciiNoCase(given.substr(2), asked.substr(2));
}

size_t NoCaseHash::operator()(std::string_view text) const noexcept {
  // FNV-1a.
  uint64_t hash = 0xCBF29CE484222325;
  for (size_t position = 0; position < text.size();) hash = (hash ^ NextFolded(text, &position)) * 0x100000001B3;
  return hash;
}

// One code point for one, so "straße" becomes "STRAßE", not "STRASSE".
String ToUpper(std::string_view text) { return ChangeCase(text, UpperAscii, u_toupper); }

String ToLower(std::string_view text) { return ChangeCase(text, LowerAscii, u_tolower); }

size_t CountChars(std::string_view text) noexcept {
  size_t count = 0;
  for (size_t position = 0; position < text.size(); ++count) NextCodePoint(text, &position);
  return count;
}

std::string_view FirstChars(std::string_view text, size_t count) noexcept {
  // A text never has more characters than bytes, so nothing needs counting here.
  if (count >= text.size()) return text;
  size_t position = 0;
  for (; count > 0 && position < text.size(); --count) NextCodePoint(text, &position);
  return text.substr(0, position);
}

bool IsUtf8(std::string_view bytes) noexcept {
  for (size_t position = 0; position < bytes.size();) {
    if (uint64_t eight; bytes.size() - position >= sizeof eight) {
      std::memcpy(&eight, &bytes[position], sizeof eight);
      // Tests the top bit of all eight bytes at once; if none is set they are ASCII. Otherwise one
      // character is checked below before the next eight are tried.
      if ((eight & 0x8080808080808080) == 0) {
        position += sizeof eight;
        continue;
      }
    }
    if (IsAscii(bytes[position])) {
      ++position;
    } else if (NextCodePoint(bytes, &position) >= kBrokenByte) {
      return false;
    }
  }
  return true;
}

std::vector<String> Split(std::string_view text, std::string_view separators, bool trim, bool skipEmpty) {
  std::vector<String> parts;
  // No parts at all, even where empty ones are wanted.
  if (text.empty()) return parts;
  // `<=` lets a separator at the end yield a last empty part: "a," gives "a" and "" unless empty
  // parts are skipped.
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find_first_of(separators, start), text.size());
    std::string_view part = text.substr(start, end - start);
    if (trim) part = Trim(part);
    if (!skipEmpty || !part.empty()) parts.emplace_back(part);
    start = end + 1;
  }
  return parts;
}

std::pair<std::string_view, std::string_view> SplitOnce(std::string_view text, std::string_view separator) {
  const size_t found = text.find(separator);
  if (found == text.npos) return {text, {}};
  // After a separator at the very end the second part is empty too, but its data() is not null.
  return {text.substr(0, found), text.substr(found + separator.size())};
}

std::pair<std::string_view, std::string_view> SplitOnce(std::string_view text, char separator) {
  return SplitOnce(text, std::string_view(&separator, 1));
}

String Join(std::span<const String> parts, std::string_view separator) {
  String text;
  for (const String& part : parts) {
    // Compares addresses, not contents, so a later part equal to the first still gets its
    // separator.
    if (&part != parts.data()) text += separator;
    text += part;
  }
  return text;
}

String Replace(std::string_view text, std::string_view what, std::string_view by) {
  String result;
  // The search goes on behind each match, so `by` is not searched again: "aaa" with "aa" replaced
  // by "b" gives "ba". An empty `what` would match forever and leaves the text unchanged.
  for (size_t found; !what.empty() && (found = text.find(what)) != text.npos;) {
    result.append(text.substr(0, found)).append(by);
    text.remove_prefix(found + what.size());
  }
  result += text;
  return result;
}

int64_t LeadingInteger(std::string_view text) noexcept {
  text = Trim(text);
  // from_chars knows no plus sign. "+-5" keeps its plus and so yields 0 instead of -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  int64_t value = 0;
  // On overflow from_chars leaves `value` alone, so the sign picks the nearest limit. Without
  // digits `value` stays 0.
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc::result_out_of_range) {
    return text.front() == '-' ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
  }
  return value;
}

}  // namespace kelvo
