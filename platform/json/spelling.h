#pragma once

#include <cstddef>
#include <string_view>

// Numbers and texts into a buffer that has room for them. Each function answers the end of what it wrote.
namespace kelvo {

inline constexpr size_t kLongestNumber = 48;

char* SpellNumber(char* at, double number);
char* SpellNumber(char* at, float number);
char* SpellNumber(char* at, double number, int decimals);

constexpr size_t EscapedSize(size_t size) { return 6 * size; }

// Takes the characters that start within `size` bytes off the front of the text and escapes them, without quotes.
char* EscapeJSON(char* at, std::string_view* text, size_t size);

}  // namespace kelvo
