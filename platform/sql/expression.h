#pragma once

#include <forward_list>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/quoting.h"
#include "sql/date_zone.h"
#include "sql/fields.h"

// SQL from outside: parsed, checked against fields, evaluated, and written anew.
namespace kelvo {

namespace sql {
struct Compiled;
}

enum class SqlKind : int32_t { Expression = 1, Where = 2, Statement = 3 };

// What the parsers throw: E_INVALID_SQL and a sentence.
struct SqlError : HResultError {
  static constexpr int32_t kEmpty = 3001, kSyntax = 3002, kTypes = 3003, kSubquery = 3004, kNotAlone = 3005,
                           kUnknownFunction = 3006, kAggregate = 3007, kUnknownField = 3008, kTooDeep = 3009;

  SqlError(int32_t reason, std::string_view piece);

  // A code of the table `sqlValidateErrors`, and the offending piece of the text.
  int32_t reason;
  String piece;
};

struct SqlEnvironment {
  String user;
  // 0 or less: the clock is read when first needed, and that moment stays.
  Moment now = 0;
  // Answers CLASS_VALUE (class, field, key field, key) and CLASS_COUNT (class, key field, key); the number of arguments
  // tells which. Bytes of the result are copied at once.
  std::function<Cell(std::span<const Cell> arguments)> readClass;
  // A result that is null only because something in it has no value is E_FIELD_VALUE.
  bool needsValue = false;
  // Text results lie here or in the row. Clear it between rows.
  std::forward_list<String> texts;
};

// A text of SQL, read and checked against fields. Immutable.
class Expression {
 public:
  explicit Expression(std::unique_ptr<const sql::Compiled> compiled);
  ~Expression();

  // `row` has a cell for each of the fields that it was parsed against. The result is a cell of Type(); a condition
  // gives 1, 0 or null. What has no value (1 / 0, SQRT(-1), CAST('x' AS INTEGER)) is null; whole numbers that leave 64
  // bits are DISP_E_OVERFLOW.
  Cell Evaluate(const Cell* row, SqlEnvironment& env) const;
  // Not when the condition is false or unknown.
  bool Holds(const Cell* row, SqlEnvironment& env) const;

  // Appends the same for a connection that has RegisterSqlFunctions: one term that needs no parentheses round it, names
  // quoted and unqualified, a "?" for each value. The values are Null, Int, Real or Text and live as long as the
  // expression. The result reads like a column of Type(), and sorts and groups rightly, dates too.
  // A condition never fails there: a predicate that overflows is unknown, so no error tells of a row that is not found.
  void StoreText(String* sql, std::vector<Cell>* values) const;

  // Whether StoreText means the same over these fields: they hold its names with the same types, and no CURRENT_USER
  // waits to be bound.
  bool Fits(const Fields& fields) const;

  // Standard SQL from the tree.
  String Text() const;
  // The field's own for a plain name; else BigInteger (conditions too), Double, String, GUID or a date type.
  FieldType Type() const;
  // The position of the field when the expression is nothing but its name, else -1.
  int PlainField() const;
  // Positions, ascending.
  const std::vector<int>& UsedFields() const;
  // Names of the classes that a rule reads, sorted.
  const std::vector<String>& UsedClasses() const;

 private:
  friend std::shared_ptr<const Expression> InZone(const std::shared_ptr<const Expression>& expression,
                                                  const DateZonePtr& dates, const Field* target);

  std::unique_ptr<const sql::Compiled> m_compiled;
};
using ExpressionPtr = std::shared_ptr<const Expression>;

// The same over dates that are stored in that zone. The time of now is what its clocks show; but where true moments
// meet dates of the zone, all count in UTC, as clients see them. `target` is the field that takes the value; without
// one a computed date comes out as dates are stored.
ExpressionPtr InZone(const ExpressionPtr& expression, const DateZonePtr& dates, const Field* target = nullptr);

// All parsers refuse with a SqlError.

// One value expression, one condition or one UPDATE (which gives its condition) over `fields` and nothing else. An
// empty condition is null.
ExpressionPtr ParseSql(std::string_view text, SqlKind kind, const Fields& fields);
// The same for attribute rules, which alone may call CLASS_VALUE and CLASS_COUNT. Such an expression is evaluated,
// never handed to the store.
ExpressionPtr ParseRule(std::string_view text, SqlKind kind, const Fields& fields);

struct UpdatePlan {
  std::vector<std::pair<int, ExpressionPtr>> targets;
  ExpressionPtr condition;
};
// UPDATE t SET a = …, b = … [WHERE …]. Targets must be editable and of their expressions' type category.
UpdatePlan ParseUpdate(std::string_view text, const Fields& fields);

struct SelectItem {
  String name;
  ExpressionPtr expression;
};
// "*" (also the empty text) gives an item for each field; a name is spelt as its field; `expression AS name`.
std::vector<SelectItem> ParseFieldList(std::string_view text, const Fields& fields);

struct OrderItem {
  int field = -1;
  bool descending = false;
};
// With or without the words ORDER BY; each item a field with ASC or DESC.
std::vector<OrderItem> ParseOrderBy(std::string_view text, const Fields& fields);
// A text that reads back as the same items.
String CleanOrderBy(std::string_view text, const Fields& fields);

// An aggregate that a HAVING condition calls.
struct Aggregate {
  String kind;             // count, sum, min, max, avg, stddev, var
  ExpressionPtr argument;  // Over the class's fields; null for COUNT(*).
  bool distinct = false;
  Field result;  // The column by which the condition names it.
};
struct Having {
  std::vector<Aggregate> aggregates;
  // Over the results followed by those of the aggregates; null for an empty text.
  ExpressionPtr condition;
};
// Names inside an aggregate are `fields`, all others `results` (grouped fields and named measures). The store runs it
// as SELECT results FROM (SELECT results, aggregates … GROUP BY …) WHERE condition. A condition over results alone is
// ParseSql's.
Having ParseHaving(std::string_view text, const Fields& fields, const Fields& results);

// CURRENT_USER becomes the quoted name; inside quotes it stays.
String BindUser(std::string_view text, std::string_view user);
// Whether it speaks of the present time, so that it may hold tomorrow for other rows.
bool ReadsClock(std::string_view text);
// Rows whose creator is `user`, case ignored; with `own` false the rows of all others, null creators included.
String OwnedBy(std::string_view field, std::string_view user, bool own);
// The value as it is written in a condition on a field of that type; none when it is no such value.
std::optional<String> Literal(const Variant& value, FieldType type);

}  // namespace kelvo
