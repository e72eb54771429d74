/*
 * Parses and writes numbers with std::from_chars and std::to_chars, which ignore the locale. Both
 * parsers trim and then share ParseWhole, and both NumberText overloads share ShortestText.
 */
#include "com/value_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace kelvo {

namespace {

bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

template <class T>
std::optional<T> ParseWhole(std::string_view text) {
  text = Trim(text);
  // from_chars takes a minus but no plus. "+5" becomes "5", while "+-5" keeps its plus and so
  // fails.
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  T value;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  // `value` is set only on success, so the error is tested first. `stop == end` turns down "12a";
  // a number out of range fails too.
  return error == std::errc() && stop == end ? std::optional(value) : std::nullopt;
}

template <class T>
String ShortestText(T number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number < 0 ? "-Infinity" : "Infinity";
  // Negative zero also ends here and loses its sign.
  if (number == 0) return "0";
  const bool plain = std::fabs(number) >= T(1e-7) && std::fabs(number) < T(1e21);
  const auto format = plain ? std::chars_format::fixed : std::chars_format::scientific;
  // Enough for the longest result: a sign, "0.", six zeros and 17 digits make 26 characters. Wider
  // limits for `plain` would need a larger buffer.
  char buffer[40];
  return String(buffer, std::to_chars(buffer, std::end(buffer), number, format).ptr);
}

}  // namespace

std::string_view Trim(std::string_view text) {
  while (!text.empty() && IsBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
  return text;
}

bool EqualAsciiNoCase(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) {
    // Upper and lower case differ only in bit 0x20, but so do '[' and '{'; the range test keeps
    // those apart.
    return x == y || ((x ^ y) == 0x20 && (x | 0x20) >= 'a' && (x | 0x20) <= 'z');
  });
}

std::optional<int64_t> ParseInteger(std::string_view text) { return ParseWhole<int64_t>(text); }

std::optional<double> ParseNumber(std::string_view text) {
  const std::optional<double> number = ParseWhole<double>(text);
  if (!number || std::isfinite(*number)) return number;
  // from_chars also takes "inf" and "nan(anything)".
  return EqualAsciiNoCase(Trim(text), "NaN") ? number : std::nullopt;
}

String NumberText(double number) { return ShortestText(number); }

String NumberText(float number) { return ShortestText(number); }

}  // namespace kelvo
