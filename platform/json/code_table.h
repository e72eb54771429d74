#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

// Tables between codes and the words that clients know them by.
namespace kelvo {

// The tables themselves stand in json/vocabulary.h, which the build makes from data/names.tsv.
struct CodeText {
  int32_t code;
  std::string_view text;
};
using CodeTable = std::span<const CodeText>;

std::optional<int32_t> CodeOf(CodeTable table, std::string_view text);
std::optional<int32_t> CodeOfNoCase(CodeTable table, std::string_view text);
// The first row with that code; empty when there is none.
std::string_view TextOf(CodeTable table, int32_t code);

}  // namespace kelvo
