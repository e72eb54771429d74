/*
 * Builds SQL from templates with $names, and picks quoted words back out of SQL; both work on text
 * alone, without a connection.
 */
#include "geodatabase/history/statements.h"

#include <algorithm>
#include <cctype>

namespace kelvo::history {
namespace {

// The first list wins over the second, and LIVE over both; its digits must stay those of kLive.
std::string_view ValueOf(std::string_view name, Placeholders values, Placeholders more) {
  if (name == "LIVE") return "9223372036854775807";
  for (const Placeholders list : {values, more}) {
    for (const auto& [known, value] : list) {
      if (known == name) return value;
    }
  }
  Fail(E_UNEXPECTED, "A statement has no value for $" + String(name) + ".");
}

}  // namespace

String Fill(std::string_view sql, Placeholders values, Placeholders more) {
  String filled;
  for (size_t start; (start = sql.find('$')) != sql.npos;) {
    // A name is letters only: in $H(h_to) it is H. A $ before anything else gives an empty name,
    // which fails for want of a value.
    size_t end = start + 1;
    while (end < sql.size() && std::isalpha(static_cast<unsigned char>(sql[end]))) ++end;
    filled.append(sql.substr(0, start)).append(ValueOf(sql.substr(start + 1, end - start - 1), values, more));
    sql.remove_prefix(end);
  }
  return filled.append(sql);
}

std::vector<String> WordsAfter(std::string_view sql, std::string_view start) {
  std::vector<String> words;
  sql.remove_prefix(std::min(sql.find(start), sql.size()));
  sql.remove_prefix(std::min(start.size(), sql.size()));
  while (sql.starts_with(", \"") || sql.starts_with(", '")) {
    const char quote = sql[2];
    size_t end = 2;
    // A doubled quote is part of the word.
    do {
      // Without a closing quote find gives npos, which plus one is 0, the sign for malformed text.
      end = sql.find(quote, end + 1) + 1;
    } while (end != 0 && sql.substr(end).starts_with(quote));
    if (end == 0) return {};
    words.emplace_back(sql.substr(2, end - 2));
    sql.remove_prefix(end);
  }
  return words;
}

}  // namespace kelvo::history
