#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <optional>
#include <string_view>

#include "com/hresult.h"

// The ids of interfaces, classes and rows, and their text.
namespace kelvo {

// Laid out as streams store it.
struct Guid {
  uint32_t data1 = 0;
  uint16_t data2 = 0;
  uint16_t data3 = 0;
  uint8_t data4[8] = {};

  friend constexpr bool operator==(const Guid&, const Guid&) = default;
  friend constexpr std::strong_ordering operator<=>(const Guid&, const Guid&) = default;
};

inline constexpr Guid kNullGuid{};

// With braces or without, in either case. The null GUID is one too.
constexpr std::optional<Guid> GuidOf(std::string_view text) {
  if (text.size() == 38 && text.front() == '{' && text.back() == '}') text = text.substr(1, 36);
  if (text.size() != 36) return std::nullopt;
  uint64_t halves[2] = {};
  for (size_t i = 0, digits = 0; i < 36; ++i) {
    const char c = text[i];
    if (i == 8 || i == 13 || i == 18 || i == 23) {
      if (c != '-') return std::nullopt;
      continue;
    }
    const int small = c | 0x20;
    const bool isDigit = c >= '0' && c <= '9';
    if (!isDigit && (small < 'a' || small > 'f')) return std::nullopt;
    uint64_t& half = halves[digits++ / 16];
    half = half << 4 | static_cast<uint64_t>(isDigit ? c - '0' : small - 'a' + 10);
  }
  Guid id{static_cast<uint32_t>(halves[0] >> 32), static_cast<uint16_t>(halves[0] >> 16),
          static_cast<uint16_t>(halves[0])};
  for (int i = 0; i < 8; ++i) id.data4[i] = static_cast<uint8_t>(halves[1] >> (56 - 8 * i));
  return id;
}

// A text that is no GUID does not compile.
consteval Guid operator""_guid(const char* text, size_t size) { return GuidOf({text, size}).value(); }

// Upper case, 38 or 36 characters.
String GuidText(const Guid& id, bool braces = true);
// Random enough for names that nobody may guess.
Guid NewGuid();

}  // namespace kelvo

template <>
struct std::hash<kelvo::Guid> {
  size_t operator()(const kelvo::Guid& id) const noexcept {
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(&id), sizeof id});
  }
};
