/*
 * Reads the inside of a call's parentheses. ParseCall chooses by name: aggregates first, then
 * calls with their own syntax or their own kind of node, and last whatever FindFunction knows.
 * Arguments that a branch leaves unread are refused by ParseWord, which expects the closing
 * parenthesis next.
 */
#include <algorithm>

#include "base/text.h"
#include "sql/tree/checker.h"
#include "sql/tree/functions.h"
#include "sql/tree/parser.h"
#include "sql/tree/standard_text.h"

namespace kelvo::sql {

namespace {

// The first column is matched by Token::Is and so is in upper case; the second is the kind handed
// to AggregateScope::add, with several spellings sharing one.
constexpr std::pair<std::string_view, std::string_view> kAggregateKinds[] = {{"COUNT", "count"},
                                                                             {"SUM", "sum"},
                                                                             {"MIN", "min"},
                                                                             {"MAX", "max"},
                                                                             {"AVG", "avg"},
                                                                             {"STDDEV", "stddev"},
                                                                             {"STDDEV_SAMP", "stddev"},
                                                                             {"VAR", "var"},
                                                                             {"VAR_SAMP", "var"},
                                                                             {"VARIANCE", "var"}};

// DATE is a day alone here, and TIMESTAMP is the Date type. Names of two words stand under their
// first; ParseCast takes the second.
constexpr std::pair<std::string_view, Type> kTypeNames[] = {
    {"INTEGER", Type::Integer}, {"INT", Type::Integer},   {"SMALLINT", Type::Integer}, {"BIGINT", Type::Integer},
    {"FLOAT", Type::Real},      {"REAL", Type::Real},     {"DOUBLE", Type::Real},      {"DECIMAL", Type::Real},
    {"NUMERIC", Type::Real},    {"CHAR", Type::Text},     {"CHARACTER", Type::Text},   {"VARCHAR", Type::Text},
    {"NVARCHAR", Type::Text},   {"TEXT", Type::Text},     {"GUID", Type::Guid},        {"DATE", Type::DateOnly},
    {"TIME", Type::TimeOnly},   {"TIMESTAMP", Type::Date}};

NodePtr WholeNumber(int64_t value) { return MakeLiteral(Cell::OfInt(value), Type::Integer); }

Nodes Counted(Nodes arguments, size_t count, const Token& function) {
  if (arguments.size() != count) Reject(SqlError::kSyntax, function.raw);
  return arguments;
}

}  // namespace

NodePtr Parser::ParseCall(const Token& name) {
  // Comes before any look at the name, so a query inside an unknown function is still reported as
  // a subquery.
  if (Peek().Is("SELECT")) RejectNext();
  for (const auto& [word, kind] : kAggregateKinds) {
    if (name.Is(word)) return ParseAggregate(name, kind);
  }
  if (name.Is("CAST")) return ParseCast();
  if (name.Is("TRIM")) return ParseTrim();
  if (name.Is("EXTRACT")) return ParseExtract();
  if (name.Is("POSITION")) return MakeCall(name.raw, ParseArguments({"IN"}));
  if (name.Is("SUBSTRING")) return MakeCall(name.raw, ParseArguments({"FROM", "FOR"}));
  if (name.Is("COALESCE")) return MakeChoice(Op::Coalesce, ParseList());
  if (name.Is("NULLIF")) return MakeChoice(Op::NullIf, Counted(ParseList(), 2, name));
  // Without AllowClassReads these names go on to FindFunction like any other; the same holds for
  // the two zone functions without AllowZone.
  if (m_mayReadClasses && name.Is("CLASS_VALUE")) return MakeReadClass(Counted(ParseList(), 4, name));
  if (m_mayReadClasses && name.Is("CLASS_COUNT")) return MakeReadClass(Counted(ParseList(), 3, name));
  if (m_dates && name.Is(kToUtcFunction)) return MakeMoved(Op::ToUtc, ParseExpression(), m_dates);
  if (m_dates && name.Is(kFromUtcFunction)) return MakeMoved(Op::FromUtc, ParseExpression(), m_dates);
  // Asked before the arguments are read, so the unknown function is reported rather than an error
  // inside it.
  if (!FindFunction(name.raw)) Reject(SqlError::kUnknownFunction, name.raw);
  return MakeCall(name.raw, ParseList());
}

// The arguments are parted by these words in turn, or by commas.
Nodes Parser::ParseArguments(std::initializer_list<std::string_view> separators) {
  // Not a full expression, which would take the IN of POSITION for a predicate.
  Nodes arguments = ListOf(ParseConcatenation());
  for (const std::string_view separator : separators) {
    // "a FROM 2 FOR 3" and "a, 2, 3" give the same three arguments. The first separator missing
    // ends the list, so "a FOR 3" stops before FOR.
    if (!Accept(separator) && !Accept(",")) break;
    arguments.push_back(ParseConcatenation());
  }
  return arguments;
}

NodePtr Parser::ParseAggregate(const Token& name, std::string_view kind) {
  if (!m_aggregates) Reject(SqlError::kAggregate, name.raw);
  // Only COUNT takes the star; in "SUM(*)" it reaches ParseExpression, which refuses it.
  if (kind == "count" && Accept("*")) return m_aggregates->add(kind, nullptr, false);
  const bool distinct = Accept("DISTINCT");
  // While the argument is read there is no scope, so "SUM(MAX(a))" is refused at MAX, and names
  // mean the scope's fields. Both are put back for the rest of the condition.
  const AggregateScope* scope = std::exchange(m_aggregates, nullptr);
  const Fields* results = std::exchange(m_fields, &scope->fields);
  NodePtr argument = AsValue(ParseExpression());
  m_aggregates = scope;
  m_fields = results;
  return scope->add(kind, std::move(argument), distinct);
}

NodePtr Parser::ParseCast() {
  NodePtr value = ParseExpression();
  Expect("AS");
  // Kept for the end of the method: DECIMAL and FLOAT are both Real, and only the spelling tells
  // which one is rounded.
  const Token& name = Peek();
  const auto known =
      std::find_if(std::begin(kTypeNames), std::end(kTypeNames), [&](const auto& row) { return name.Is(row.first); });
  if (known == std::end(kTypeNames)) RejectNext();
  Take();
  Type type = known->second;
  if (type == Type::Real) Accept("PRECISION");
  if (type == Type::Text) Accept("VARYING");
  if (type == Type::Date && Accept("WITH")) {
    Expect("TIME");
    Expect("ZONE");
    type = Type::Stamp;
  }
  value = MakeCast(std::move(value), type);
  if (!Accept("(")) return value;

  const auto parseSize = [&] {
    // The size must be a whole number without a sign; "1.5" and "-1" are refused.
    const std::optional<int64_t> size = Peek().kind == Token::Kind::Number ? ParseInteger(Peek().raw) : std::nullopt;
    if (!size) RejectNext();
    Take();
    return *size;
  };
  const int64_t length = parseSize();
  const int64_t decimals = Accept(",") ? parseSize() : 0;
  Expect(")");
  // A length cuts the text: VARCHAR(3) turns 'abcdef' into SUBSTRING(value, 1, 3), which is 'abc'.
  if (type == Type::Text) return MakeCall("SUBSTRING", ListOf(std::move(value), WholeNumber(1), WholeNumber(length)));
  // DECIMAL(10, 2) rounds to 2 decimals and DECIMAL(10) to none; without parentheses nothing is
  // rounded, since the method has returned above.
  if (name.Is("DECIMAL") || name.Is("NUMERIC"))
    return MakeCall("ROUND", ListOf(std::move(value), WholeNumber(decimals)));
  return value;
}

// TRIM([[BOTH | LEADING | TRAILING] [characters] FROM] text)
NodePtr Parser::ParseTrim() {
  // Before a closing parenthesis the word is a field: "TRIM(leading)" trims the field of that name
  // on both sides.
  const bool namesSide = (Peek().Is("BOTH") || Peek().Is("LEADING") || Peek().Is("TRAILING")) && !Peek(1).Is(")");
  const String name = "TRIM " + (namesSide ? Take().Content() : "BOTH");
  NodePtr characters = MakeLiteral(Cell::OfText(" "), Type::Text);
  const bool namesText = Accept("FROM");
  NodePtr text = ParseConcatenation();
  // What was read first turns out to be the characters: in "TRIM('x' FROM a)" `text` holds 'x'
  // until this line hands it over and takes a.
  if (!namesText && Accept("FROM")) characters = std::exchange(text, ParseConcatenation());
  return MakeCall(name, ListOf(std::move(text), std::move(characters)));
}

NodePtr Parser::ParseExtract() {
  // The unit is part of the function's name. It is looked up before it is taken, so RejectNext
  // blames an unknown unit itself.
  const String name = "EXTRACT " + String(Peek().raw);
  if (!FindFunction(name)) RejectNext();
  Take();
  Expect("FROM");
  return MakeCall(name, ListOf(ParseExpression()));
}

}  // namespace kelvo::sql
