#include "fuzz.h"
#include "sql/expression.h"

namespace kelvo {

void Feed(std::string_view text) {
  static const Fields fields = {{.name = "i", .type = FieldType::BigInteger},
                                {.name = "r", .type = FieldType::Double},
                                {.name = "t", .type = FieldType::String},
                                {.name = "d", .type = FieldType::Date},
                                {.name = "g", .type = FieldType::GUID}};
  const Cell row[] = {Cell::OfInt(INT64_MAX), Cell::OfReal(-0.5), Cell::OfText("Größe"), Cell::OfDate(86'400'000), {}};

  for (const SqlKind kind : {SqlKind::Expression, SqlKind::Where, SqlKind::Statement}) {
    ExpressionPtr expression;
    if (Failed(ParseSql(text, kind, fields, &expression)) || !expression) continue;
    SqlEnvironment environment{.user = "ada", .now = 1};
    Cell result;
    Ignore(expression->Evaluate(row, environment, &result));
    String sql;
    std::vector<Cell> values;
    expression->StoreText(&sql, &values);
  }

  std::vector<SelectItem> items;
  Ignore(ParseFieldList(text, fields, &items));
  Having having;
  Ignore(ParseHaving(text, fields, fields, &having));
  String clean, again;
  Ignore(BindUser(text, "o'neil", &clean));
  if (Succeeded(ParseOrderBy(text, fields, &clean))) {
    Require(Succeeded(ParseOrderBy(clean, fields, &again)) && again == clean, "a clean order reads back the same");
  }
}

}  // namespace kelvo
