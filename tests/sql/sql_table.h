#pragma once

#include <vector>

#include "base/sqlite.h"
#include "sql/expression.h"

namespace kelvo::test {

// Three rows with a column of every kind; the last is all null. Dates stand in the forms that other programs write.
class SqlTable {
 public:
  SqlTable();

  const Fields& GetFields() const { return m_fields; }
  // Throws with the error text when the text is refused.
  ExpressionPtr Parse(std::string_view text, SqlKind kind) const;

  // One value for each row, with "|" between them; "-" is null.
  String Evaluated(const Expression& expression);
  String Selected(const Expression& expression);
  // The ids of the rows that a search finds: "1|2".
  String Found(const Expression& condition);
  String Plan(const Expression& condition);
  // The first column of any query; values of the expression fill its parameters.
  String Query(const String& sql, const std::vector<Cell>& values = {}, FieldType type = FieldType::BigInteger);

  SqliteConnection database;

 private:
  SqliteStatement Prepare(const String& sql, const std::vector<Cell>& values);

  Fields m_fields;
};

String Show(const Cell& cell);
String Repeat(std::string_view piece, int count);

}  // namespace kelvo::test
