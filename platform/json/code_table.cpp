/*
 * Looks up codes and words by walking the table from its start, so the first of several matching
 * rows wins; no match gives nullopt for a text, an empty view for a code.
 */
#include "json/code_table.h"

#include "com/value_text.h"

namespace kelvo {

std::optional<int32_t> CodeOf(CodeTable table, std::string_view text) {
  for (const CodeText& row : table) {
    if (row.text == text) return row.code;
  }
  return std::nullopt;
}

std::optional<int32_t> CodeOfNoCase(CodeTable table, std::string_view text) {
  for (const CodeText& row : table) {
    if (EqualAsciiNoCase(row.text, text)) return row.code;
  }
  return std::nullopt;
}

std::string_view TextOf(CodeTable table, int32_t code) {
  for (const CodeText& row : table) {
    if (row.code == code) return row.text;
  }
  return {};
}

}  // namespace kelvo
