#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "sql/expression.h"

// A text goes lexer → parser, which has the checker build each node with its type and its conversions. From the checked
// tree come values (evaluator), standard SQL (standard_text) and SQLite's SQL (store_text).
namespace kelvo::sql {

// Inside a tree Date and DateOnly values are Date cells, a TimeOnly is a Date cell of the milliseconds since midnight,
// and a Stamp is its ISO text. Months and Span (milliseconds) are intervals.
enum class Type { Unknown, Truth, Integer, Real, Text, Guid, Date, DateOnly, TimeOnly, Stamp, Bytes, Months, Span };

enum class Op {
  Literal,
  Field,
  Current,  // by its type the date, the time, the timestamp or the user
  Or,
  And,
  Not,
  Equal,
  NotEqual,
  Less,
  LessOrEqual,
  Greater,
  GreaterOrEqual,
  In,       // value, list…
  Between,  // value, low, high
  IsNull,
  Like,  // value, pattern, perhaps the escape character
  Add,
  Subtract,
  Multiply,
  Divide,
  Negate,
  Case,    // pairs of condition and result, then the result of ELSE
  CaseOf,  // the same behind the value that the pairs are compared with
  Coalesce,
  NullIf,
  Cast,
  Call,
  ReadClass,
  ToUtc,  // a date as the clocks of a zone show it
  FromUtc,
};

// Every walk over a tree recurses, so this is what keeps the stack safe. Chains of AND, OR and || are one level.
inline constexpr int kMaxDepth = 200;

struct Function;
struct Node;
using NodePtr = std::unique_ptr<Node>;
using Nodes = std::vector<NodePtr>;

struct Node {
  Op op = Op::Literal;
  Type type = Type::Unknown;
  int depth = 1;
  bool negated = false;  // NOT IN, NOT BETWEEN, IS NOT NULL, NOT LIKE
  bool readsRow = false;
  Nodes operands;

  Cell value;   // of a literal; its bytes are `text`
  String text;  // also the name of a field
  int field = -1;
  FieldType fieldType = FieldType::Integer;
  bool hasForeignOrder = false;  // as Field
  const Function* function = nullptr;
  std::vector<Cell> sortedList;   // of an IN with nothing but literals in its list
  std::optional<int16_t> offset;  // the minutes from UTC that a date's text named: a literal with one is a true moment
  DateZonePtr dates;              // of ToUtc and FromUtc

  const Node& operator[](size_t i) const { return *operands[i]; }
};

[[noreturn]] inline void Reject(int32_t reason, std::string_view piece) { throw SqlError(reason, piece); }

constexpr bool IsNumber(Type type) { return type == Type::Integer || type == Type::Real; }
constexpr bool IsText(Type type) { return type == Type::Text || type == Type::Guid; }
constexpr bool HasDay(Type type) { return type == Type::Date || type == Type::DateOnly || type == Type::Stamp; }
constexpr bool IsTemporal(Type type) { return HasDay(type) || type == Type::TimeOnly; }
constexpr bool IsInterval(Type type) { return type == Type::Months || type == Type::Span; }
constexpr bool IsComparison(Op op) { return op >= Op::Equal && op <= Op::GreaterOrEqual; }

// Calls `visit` for the node and all below it.
template <class Visit>
void Walk(const Node& node, const Visit& visit) {
  visit(node);
  for (const NodePtr& operand : node.operands) Walk(*operand, visit);
}

}  // namespace kelvo::sql
