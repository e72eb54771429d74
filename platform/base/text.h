#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "com/guid.h"
#include "com/value_text.h"

// Trim, ParseInteger, ParseNumber and NumberText come with com/value_text.h.
namespace kelvo {

// By Unicode case folding, one code point for one.
int CompareNoCase(std::string_view a, std::string_view b) noexcept;
inline bool EqualNoCase(std::string_view a, std::string_view b) noexcept { return CompareNoCase(a, b) == 0; }
bool StartsWithNoCase(std::string_view text, std::string_view prefix) noexcept;
bool EndsWithNoCase(std::string_view text, std::string_view suffix) noexcept;
// Whether somebody who wrote this meant that name, which is ASCII: only capitals differ, or two neighbouring letters
// stand in the wrong order.
bool IsSlipOf(std::string_view name, std::string_view text) noexcept;

struct NoCaseLess {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const noexcept { return CompareNoCase(a, b) < 0; }
};
struct NoCaseEqual {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const noexcept { return EqualNoCase(a, b); }
};
struct NoCaseHash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const noexcept;
};

String ToUpper(std::string_view text);
String ToLower(std::string_view text);

// Characters are code points.
size_t CountChars(std::string_view text) noexcept;
std::string_view FirstChars(std::string_view text, size_t count) noexcept;
bool IsUtf8(std::string_view bytes) noexcept;

// Each character of `separators` separates.
std::vector<String> Split(std::string_view text, std::string_view separators, bool trim = true, bool skipEmpty = true);
// Cuts at the first separator only; without one the second part is empty and its data() null.
std::pair<std::string_view, std::string_view> SplitOnce(std::string_view text, std::string_view separator);
std::pair<std::string_view, std::string_view> SplitOnce(std::string_view text, char separator);
String Join(std::span<const String> parts, std::string_view separator);
// Every occurrence.
String Replace(std::string_view text, std::string_view what, std::string_view by);

// Blanks, a sign and digits up to the first other character; none: 0. Only where "12abc" shall be 12.
int64_t LeadingInteger(std::string_view text) noexcept;

// One argument of Format, with its own type.
struct FormatArgument {
  enum class Kind : uint8_t { integer, natural, number, text, guid };

  template <std::integral T>
  FormatArgument(T value)
      : kind(std::is_signed_v<T> ? Kind::integer : Kind::natural),
        width(sizeof(T)),
        integer(static_cast<int64_t>(value)) {}
  template <class T>
    requires std::is_enum_v<T>
  FormatArgument(T value) : FormatArgument(static_cast<std::underlying_type_t<T>>(value)) {}
  FormatArgument(const char& letter) : kind(Kind::text), text(&letter, 1) {}
  FormatArgument(double value) : kind(Kind::number), number(value) {}
  FormatArgument(const char* value) : kind(Kind::text), text(value ? value : "") {}
  FormatArgument(std::string_view value) : kind(Kind::text), text(value) {}
  FormatArgument(const String& value) : kind(Kind::text), text(value) {}
  FormatArgument(const Guid& value) : kind(Kind::guid), guid(&value) {}

  Kind kind;
  uint8_t width = 8;
  int64_t integer = 0;
  double number = 0;
  std::string_view text;
  const Guid* guid = nullptr;
};

String FormatList(std::string_view format, std::span<const FormatArgument> arguments);

// Knows the printf forms with flags, width and precision, %I64d, and the numbered %1, %1!d!, %1!s!. A wrong letter
// prints the value all the same, a missing argument nothing. A text from a client is an argument, never the format.
template <class... Arguments>
String Format(std::string_view format, const Arguments&... arguments) {
  const std::array<FormatArgument, sizeof...(Arguments)> list{FormatArgument(arguments)...};
  return FormatList(format, list);
}

// An uploaded text file: UTF-8 or UTF-16 by its mark, else UTF-8. Broken sequences: E_INVALIDARG.
String DecodeText(std::string_view bytes);
String EncodeBase64(std::string_view bytes);
// Line breaks and indents are passed over, padding may be missing; nothing for anything else that cannot be decoded.
std::optional<String> DecodeBase64(std::string_view text);
// Two lower-case digits for each byte.
String EncodeHex(std::string_view bytes);

}  // namespace kelvo
