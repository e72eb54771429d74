/*
 * Parses arbitrary text as each kind of SQL, evaluates what parses against one fixed row and
 * writes it back as text with its values. The parsers for field lists and HAVING, the binding of a
 * user and the cleaning of an ORDER BY get the same text. Only the last has its result checked:
 * cleaning twice must give what cleaning once gave.
 */
#include "fuzz.h"
#include "sql/expression.h"

namespace kelvo {

void Feed(std::string_view text) {
  static const Fields fields = {{.name = "i", .type = FieldType::BigInteger},
                                {.name = "r", .type = FieldType::Double},
                                {.name = "t", .type = FieldType::String},
                                {.name = "d", .type = FieldType::Date},
                                {.name = "g", .type = FieldType::GUID}};
  // One cell for each of `fields`, in the same order. The largest integer lets arithmetic reach
  // overflow, and the last cell is empty.
  const Cell row[] = {Cell::OfInt(INT64_MAX), Cell::OfReal(-0.5), Cell::OfText("Größe"), Cell::OfDate(86'400'000), {}};

  for (const SqlKind kind : {SqlKind::Expression, SqlKind::Where, SqlKind::Statement}) {
    ExpressionPtr expression;
    if (Failed(GuardedOut(&expression, [&] { return ParseSql(text, kind, fields); })) || !expression) continue;
    SqlEnvironment environment{.user = "ada", .now = 1};
    Ignore(Guarded([&] { expression->Evaluate(row, environment); }));
    String sql;
    std::vector<Cell> values;
    expression->StoreText(&sql, &values);
  }

  Ignore(Guarded([&] { ParseFieldList(text, fields); }));
  Ignore(Guarded([&] { ParseHaving(text, fields, fields); }));
  BindUser(text, "o'neil");
  String clean;
  if (Succeeded(GuardedOut(&clean, [&] { return CleanOrderBy(text, fields); }))) {
    Require(CleanOrderBy(clean, fields) == clean, "a clean order reads back the same");
  }
}

}  // namespace kelvo
