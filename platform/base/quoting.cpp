/*
 * Wraps a text in the given quote character and doubles that character wherever it occurs inside.
 */
#include "base/quoting.h"

namespace kelvo {
namespace {

std::string Quote(std::string_view text, char quote) {
  std::string quoted(1, quote);
  // With a single quote, it's becomes 'it''s'.
  for (const char c : text) quoted.append(c == quote ? 2 : 1, c);
  quoted += quote;
  return quoted;
}

}  // namespace

std::string QuoteName(std::string_view name) { return Quote(name, '"'); }

std::string QuoteText(std::string_view text) { return Quote(text, '\''); }

}  // namespace kelvo
