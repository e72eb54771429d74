#include "geodatabase/history/statements.h"

#include <cctype>

namespace kelvo::history {
namespace {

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
    size_t end = start + 1;
    while (end < sql.size() && std::isalpha(static_cast<unsigned char>(sql[end]))) ++end;
    filled.append(sql.substr(0, start)).append(ValueOf(sql.substr(start + 1, end - start - 1), values, more));
    sql.remove_prefix(end);
  }
  return filled.append(sql);
}

}  // namespace kelvo::history
