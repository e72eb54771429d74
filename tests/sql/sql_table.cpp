/*
 * Provides the small table on which the SQL tests run, and the ways to ask it a question. Each
 * `SqlTable` has its own database in memory, so rows added by one test don't reach another.
 * `Evaluated` reads whole rows and computes the expression in C++, while `Selected`, `Found` and
 * `Plan` let the expression write its SQL and values and pass them to SQLite through `Prepare`.
 * `Show` turns cells into text for both ways, which is what makes the answers comparable as
 * strings.
 */
#include "sql/sql_table.h"

#include <sqlite3.h>

#include <stdexcept>

#include "base/text.h"
#include "sql/store_functions.h"

namespace kelvo::test {

namespace {

// Row 3 is null in all columns but its id, to show what null does to an expression. Columns must
// stay in the order of `m_fields`, because `Evaluated` pairs the two by position. Tests count on x
// having no index.
constexpr char kTable[] = R"(
  CREATE TABLE t(id INTEGER PRIMARY KEY, n INTEGER, x DOUBLE, name TEXT, guid TEXT, seen DATETIME, date DATE, opens TEXT,
                 stamp TEXT, "odd ""one" MEDIUMINT, photo BLOB);
  CREATE INDEX by_n ON t(n); CREATE INDEX by_name ON t(name); CREATE INDEX by_guid ON t(guid);
  CREATE INDEX by_seen ON t(seen); CREATE INDEX by_date ON t(date);
  INSERT INTO t VALUES
    (1, 7, 2.5, 'Größe', '{0A1B2C3D-0000-4000-8000-00000000000A}', '2020-01-31T13:45:00Z', '2020-01-31', '08:30:00',
     '2020-01-31T23:30:00-02:00', 1, x'01'),
    (2, -3, 1.15, ' 50%_''s', '{0A1B2C3D-0000-4000-8000-00000000000B}', '2020-01-31T13:45:00.500Z', '1969-12-31',
     '23:15:00.250', '2020-02-01T01:30:00+02:00', 0, x''),
    (3, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL);)";

}  // namespace

SqlTable::SqlTable()
    : m_fields{{.name = "id", .type = FieldType::OID, .editable = false},
               {.name = "n", .type = FieldType::BigInteger},
               {.name = "x", .type = FieldType::Double},
               {.name = "name", .type = FieldType::String},
               {.name = "guid", .type = FieldType::GUID},
               {.name = "seen", .type = FieldType::Date},
               {.name = "date", .type = FieldType::DateOnly},
               {.name = "opens", .type = FieldType::TimeOnly},
               {.name = "stamp", .type = FieldType::TimestampOffset},
               {.name = "odd \"one", .type = FieldType::Integer},
               {.name = "photo", .type = FieldType::Blob}} {
  database.Open(":memory:", SqliteOpen::create);
  // The functions are registered on this connection, so every statement prepared later on it can
  // call them.
  RegisterSqlFunctions(database.Handle());
  database.Execute(kTable);
}

ExpressionPtr SqlTable::Parse(std::string_view text, SqlKind kind) const { return ParseSql(text, kind, m_fields); }

SqliteStatement SqlTable::Prepare(const String& sql, const std::vector<Cell>& values) {
  SqliteStatement statement(database, sql);
  int parameter = 0;
  for (const Cell& value : values) {
    // SQLite numbers parameters from 1, so the count goes up before binding. A null cell matches
    // none of the kinds below and stays unbound, which SQLite reads as NULL.
    ++parameter;
    if (value.kind == Cell::Int) statement.BindAt(parameter, value.i);
    if (value.kind == Cell::Real) statement.BindAt(parameter, value.r);
    if (value.kind == Cell::Text) statement.BindAt(parameter, value.View());
  }
  return statement;
}

String SqlTable::Query(const String& sql, const std::vector<Cell>& values, FieldType type) {
  SqliteStatement statement = Prepare(sql, values);
  std::vector<String> results;
  while (statement.Next()) {
    // Reads the first column only; `type` tells how to interpret the stored value, such as a date
    // kept as text.
    results.push_back(Show(ReadCell(sqlite3_column_value(statement.Handle(), 0), type)));
  }
  return Join(results, "|");
}

String SqlTable::Evaluated(const Expression& expression) {
  // Ordered by id like the query in `Selected`, so that the pieces of both answers line up.
  SqliteStatement rows = Prepare("SELECT * FROM t ORDER BY id", {});
  std::vector<String> results;
  while (rows.Next()) {
    std::vector<Cell> row;
    for (const Field& field : m_fields)
      row.push_back(ReadCell(sqlite3_column_value(rows.Handle(), row.size()), field.type));
    SqlEnvironment environment;
    results.push_back(Show(expression.Evaluate(row.data(), environment)));
  }
  return Join(results, "|");
}

String SqlTable::Selected(const Expression& expression) {
  String sql = "SELECT ";
  std::vector<Cell> values;
  // Appends the SQL to what is already there and collects the values for its parameters in the
  // order in which `Prepare` binds them.
  expression.StoreText(&sql, &values);
  return Query(sql + " FROM t ORDER BY id", values, expression.Type());
}

String SqlTable::Found(const Expression& condition) {
  String sql = "SELECT id FROM t WHERE ";
  std::vector<Cell> values;
  condition.StoreText(&sql, &values);
  // The plus makes the sort key an expression, so SQLite can't choose its plan for the sake of the
  // order, and the condition decides.
  return Query(sql + " ORDER BY +id", values);
}

String SqlTable::Plan(const Expression& condition) {
  String sql = "EXPLAIN QUERY PLAN SELECT * FROM t WHERE ";
  std::vector<Cell> values;
  condition.StoreText(&sql, &values);
  // Column 3 of each plan row is SQLite's description of the step, which names the index it uses.
  SqliteStatement steps = Prepare(sql, values);
  String plan;
  while (steps.Next()) plan.append(steps.Text(3)).append("\n");
  return plan;
}

String Show(const Cell& cell) {
  // Null shows as "-", so it differs from an empty text, which shows as nothing.
  if (cell.IsNull()) return "-";
  if (cell.kind == Cell::Date) return DateText(ToDate(cell.i));
  return cell.kind == Cell::Int    ? std::to_string(cell.i)
         : cell.kind == Cell::Real ? NumberText(cell.r)
                                   : String(cell.View());
}

// A count of zero or less gives an empty text.
String Repeat(std::string_view piece, int count) {
  String text;
  while (count-- > 0) text += piece;
  return text;
}

}  // namespace kelvo::test
