#pragma once

#include <cstddef>
#include <string_view>

namespace kelvo {

template <auto value>
constexpr bool IsNamedValue() {
  // A compiler writes a value without a name as a number behind its type: "... value = (Colour)3]".
  const std::string_view text = __PRETTY_FUNCTION__;
  const char first = text[text.rfind(')') + 1];
  return first < '0' || first > '9';
}

// How many values an enum has, from 0 without a gap. A table that is read by their position says so, and thus a new
// value that it lacks does not compile:
//   static_assert(std::size(kNames) == ValueCount<Colour>());
template <class Enum, int next = 0>
constexpr size_t ValueCount() {
  if constexpr (IsNamedValue<static_cast<Enum>(next)>()) {
    return ValueCount<Enum, next + 1>();
  } else {
    return next;
  }
}

}  // namespace kelvo
