/*
 * Reads an expression by recursive descent, one method for each strength of binding, from OR down
 * to literals, names and parentheses. The methods share m_next, which stands behind what has been
 * read, and hand their operands straight to the Make functions, from the innermost outwards. A
 * token that does not fit throws, so no half tree comes back. ParseExpression stops before the
 * first token that continues nothing: the caller has to check the rest with Expect or ExpectEnd,
 * or "a b" would pass as "a".
 */
#include "sql/tree/parser.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "sql/tree/checker.h"
#include "sql/tree/values.h"

namespace kelvo::sql {

namespace {

using Kind = Token::Kind;

// The order is free here: a token is a whole symbol, so "<" does not match "<=".
constexpr std::pair<std::string_view, Op> kComparisons[] = {
    {"=", Op::Equal},        {"<>", Op::NotEqual}, {"!=", Op::NotEqual},      {"<", Op::Less},
    {"<=", Op::LessOrEqual}, {">", Op::Greater},   {">=", Op::GreaterOrEqual}};

constexpr std::pair<std::string_view, Type> kCurrentValues[] = {{"CURRENT_DATE", Type::DateOnly},
                                                                {"CURRENT_TIME", Type::TimeOnly},
                                                                {"CURRENT_TIMESTAMP", Type::Date},
                                                                {"CURRENT_USER", Type::Text}};

struct IntervalUnit {
  std::string_view name;
  Type type;
  // In months for a Months unit, in milliseconds for a Span.
  double size;
};

// From large to small, as "DAY TO SECOND" runs through them.
constexpr IntervalUnit kIntervalUnits[] = {{"YEAR", Type::Months, 12},      {"MONTH", Type::Months, 1},
                                           {"DAY", Type::Span, 86'400'000}, {"HOUR", Type::Span, 3'600'000},
                                           {"MINUTE", Type::Span, 60'000},  {"SECOND", Type::Span, 1000}};

// Points into the table, so that ParseInterval can compare two units by position and pass on the
// range between them.
const IntervalUnit* FindUnit(const Token& token) {
  const auto found = std::find_if(std::begin(kIntervalUnits), std::end(kIntervalUnits),
                                  [&](const IntervalUnit& unit) { return token.Is(unit.name); });
  if (found == std::end(kIntervalUnits)) Reject(SqlError::kSyntax, token.raw);
  return found;
}

// "1 12:30" from DAY to MINUTE, in months or milliseconds.
int64_t IntervalSize(std::string_view text, std::span<const IntervalUnit> units) {
  // One sign in front holds for all pieces: "-1 12:30" from DAY to MINUTE is -(86,400,000 +
  // 43,200,000 + 1,800,000) = -131,400,000.
  const double sign = text.starts_with('-') ? -1 : 1;
  const std::vector<String> pieces = Split(text.substr(sign < 0), " :-");
  if (pieces.size() != units.size()) Reject(SqlError::kSyntax, text);
  double size = 0;
  for (size_t i = 0; i < pieces.size(); ++i) size += ParseNumber(pieces[i]).value_or(NAN) * units[i].size;
  // A piece that is no number has made the sum NaN, which fails `size < 1e15` as well; `size >=
  // 1e15` would let it through. Months must come out whole: 1.5 years are 18 months, but 1.5
  // months are refused.
  if (!(size < 1e15) || (units[0].type == Type::Months && size != std::trunc(size))) Reject(SqlError::kSyntax, text);
  return std::llround(sign * size);
}

}  // namespace

// Never moves past End, so m_next stays inside the list. The reference stays good while more
// tokens are taken, since the list does not change after construction.
const Token& Parser::Take() {
  const Token& token = Peek();
  if (!AtEnd()) ++m_next;
  return token;
}

bool Parser::Accept(std::string_view spelling) {
  const bool isThere = Peek().Is(spelling);
  m_next += isThere;
  return isThere;
}

void Parser::Expect(std::string_view spelling) {
  if (!Accept(spelling)) RejectNext();
}

void Parser::ExpectEnd() const {
  if (!AtEnd()) RejectNext();
}

// End has no text to show, so the last token read is blamed instead: "a +" reports "+". Queries
// get a reason of their own.
void Parser::RejectNext() const {
  const bool isQuery = Peek().Is("SELECT") || Peek().Is("UNION");
  const Token& offending = AtEnd() && m_next > 0 ? m_tokens[m_next - 1] : Peek();
  Reject(isQuery ? SqlError::kSubquery : SqlError::kSyntax, offending.raw);
}

String Parser::ParseName() {
  String name;
  for (bool more = true; more;) {
    // Reserved words pass only in quotes. The check runs again behind each point, so "a." is
    // refused.
    if (!Peek().IsName() || (Peek().kind == Kind::Word && IsReserved(Peek().raw))) RejectNext();
    name += Take().Content();
    more = Accept(".");
    if (more) name += '.';
  }
  return name;
}

int Parser::ParseField() {
  // Has to be asked before ParseName moves on. A text put in double quotes by mistake arrives here
  // as an unknown field, hence the hint.
  const bool isQuoted = Peek().kind == Kind::QuotedName;
  const String name = ParseName();
  const int position = m_fields->Find(name);
  if (position >= 0) return position;
  SqlError unknown(SqlError::kUnknownField, name);
  if (isQuoted) unknown.text += " A text stands in single quotes.";
  throw unknown;
}

NodePtr Parser::ParseExpression() { return ParseChain(Op::Or); }

// OR reads its operands as AND chains, so "a OR b AND c" is a OR (b AND c). A single operand comes
// back without a node around it.
NodePtr Parser::ParseChain(Op op) {
  Nodes operands;
  do {
    operands.push_back(op == Op::Or ? ParseChain(Op::And) : ParseNegation());
  } while (Accept(op == Op::Or ? "OR" : "AND"));
  return operands.size() == 1 ? std::move(operands[0]) : MakeLogical(op, std::move(operands));
}

NodePtr Parser::ParseNegation() {
  // Counted in a loop, so a long row of NOT costs no stack while it is read. NOT covers the whole
  // predicate: "NOT a = b" is NOT (a = b).
  size_t negations = 0;
  while (Accept("NOT")) ++negations;
  NodePtr node = ParsePredicate();
  for (; negations > 0; --negations) node = MakeLogical(Op::Not, ListOf(std::move(node)));
  return node;
}

// Takes one comparison at most: "a = b = c" stops before the second "=", which is left to the
// caller to refuse.
NodePtr Parser::ParsePredicate() {
  Nodes operands = ListOf(ParseConcatenation());
  for (const auto& [symbol, op] : kComparisons) {
    if (!Accept(symbol)) continue;
    operands.push_back(ParseConcatenation());
    return MakePredicate(op, std::move(operands));
  }
  if (Accept("IS")) {
    const bool negated = Accept("NOT");
    Expect("NULL");
    return MakePredicate(Op::IsNull, std::move(operands), negated);
  }
  const bool negated = Accept("NOT");
  if (Accept("IN")) {
    // The list enters ParseExpression again, so it counts as nesting. The destructor lowers the
    // count even when the reading below throws.
    const Level level(*this);
    Expect("(");
    for (NodePtr& item : ParseList()) operands.push_back(std::move(item));
    Expect(")");
    return MakePredicate(Op::In, std::move(operands), negated);
  }
  if (Accept("BETWEEN")) {
    // The bounds are read below the level of AND; a full expression would swallow the AND that
    // parts them.
    operands.push_back(ParseConcatenation());
    Expect("AND");
    operands.push_back(ParseConcatenation());
    return MakePredicate(Op::Between, std::move(operands), negated);
  }
  if (Accept("LIKE")) {
    operands.push_back(ParseConcatenation());
    if (Accept("ESCAPE")) operands.push_back(ParsePrimary());
    return MakePredicate(Op::Like, std::move(operands), negated);
  }
  // Behind a value NOT needs IN, BETWEEN or LIKE, so "a NOT b" is refused at b.
  if (negated) RejectNext();
  return std::move(operands[0]);
}

// Binds weaker than "+": "a || b + c" joins a with the sum. All pieces go into one call, so a long
// chain does not nest.
NodePtr Parser::ParseConcatenation() {
  Nodes pieces = ListOf(ParseSum());
  while (Accept("||")) pieces.push_back(ParseSum());
  return pieces.size() == 1 ? std::move(pieces[0]) : MakeCall("CONCAT", std::move(pieces));
}

// Groups from the left: 10 - 4 - 3 is (10 - 4) - 3 = 3, not 9.
NodePtr Parser::ParseSum() {
  NodePtr sum = ParseProduct();
  while (Peek().Is("+") || Peek().Is("-")) {
    const Op op = Take().Is("+") ? Op::Add : Op::Subtract;
    sum = MakeArithmetic(op, std::move(sum), ParseProduct());
  }
  return sum;
}

NodePtr Parser::ParseProduct() {
  NodePtr product = ParseSigned();
  while (Peek().Is("*") || Peek().Is("/")) {
    const Op op = Take().Is("*") ? Op::Multiply : Op::Divide;
    product = MakeArithmetic(op, std::move(product), ParseSigned());
  }
  return product;
}

// Each minus flips the sign, so "- - 5" is 5. The sign belongs to the factor: "-a * b" is (-a) *
// b.
NodePtr Parser::ParseSigned() {
  bool negative = false;
  while (Peek().Is("+") || Peek().Is("-")) negative ^= Take().Is("-");
  if (Peek().kind == Kind::Number) return ParseNumber(negative);
  return negative ? MakeNegation(ParsePrimary()) : ParsePrimary();
}

// With its sign, since the smallest whole number has no positive twin.
NodePtr Parser::ParseNumber(bool negative) {
  const String text = (negative ? "-" : "") + Take().Content();
  const Cell number = NumberFromText(text);
  if (number.IsNull()) Reject(SqlError::kSyntax, text);
  return MakeLiteral(number, number.kind == Cell::Int ? Type::Integer : Type::Real);
}

NodePtr Parser::ParsePrimary() {
  if (Peek().kind == Kind::Text) return MakeLiteral(Cell::OfText(Take().Content()), Type::Text);
  if (Accept("(")) {
    const Level level(*this);
    NodePtr inner = ParseExpression();
    Expect(")");
    return inner;
  }
  // ParseWord has taken nothing when it returns null, so ParseField begins at the same token.
  // Quoted names skip it and are always fields.
  if (NodePtr node = Peek().kind == Kind::Word ? ParseWord() : nullptr) return node;
  const int position = ParseField();
  return MakeField((*m_fields)[position], position);
}

// Null when the word is a name. Words like DATE or POSITION are keywords only by what follows them: fields bear them
// too.
NodePtr Parser::ParseWord() {
  if (Accept("NULL")) return MakeLiteral({}, Type::Unknown);
  if (Peek().Is("TRUE") || Peek().Is("FALSE")) return MakeLiteral(Truth(Take().Is("TRUE")), Type::Truth);
  if (Accept("CASE")) return ParseCase();
  for (const auto& [word, type] : kCurrentValues) {
    if (!Accept(word)) continue;
    if (Accept("(")) Expect(")");
    return MakeCurrent(type);
  }
  const Kind next = Peek(1).kind;
  if (next == Kind::Text && (Peek().Is("DATE") || Peek().Is("TIME") || Peek().Is("TIMESTAMP"))) {
    return ParseDateLiteral();
  }
  // The next token is tested first, because Accept would already have taken the word, and a field
  // called INTERVAL could no longer be read.
  if ((next == Kind::Text || next == Kind::Number) && Accept("INTERVAL")) return ParseInterval();
  // A reserved word before a parenthesis is no call either; ParseName refuses it afterwards.
  if (!Peek(1).Is("(") || IsReserved(Peek().raw)) return nullptr;
  const Level level(*this);
  const Token& name = Take();
  Expect("(");
  NodePtr call = ParseCall(name);
  Expect(")");
  return call;
}

NodePtr Parser::ParseDateLiteral() {
  const Token& word = Take();
  const Token& literal = Take();
  // Closes the gap before an offset: "12:00 +02:00" becomes "12:00+02:00".
  const String text = Replace(Replace(Trim(literal.Content()), " +", "+"), " -", "-");
  const std::optional<DateParts> parts = ParseDateParts(text);
  // TIME must come without a day, DATE and TIMESTAMP with one.
  if (!parts || parts->hasDay == word.Is("TIME")) Reject(SqlError::kSyntax, literal.raw);
  // What the text holds decides more than the word: a day with an offset gives a Stamp even after
  // DATE, and DATE with a time of day gives a Date.
  const Type type = !parts->hasDay                       ? Type::TimeOnly
                    : parts->hasOffset                   ? Type::Stamp
                    : word.Is("DATE") && !parts->hasTime ? Type::DateOnly
                                                         : Type::Date;
  Scratch scratch;
  return MakeLiteral(Convert(Cell::OfText(text), Type::Text, type, scratch), type);
}

NodePtr Parser::ParseInterval() {
  const String text = Take().Content();
  const IntervalUnit* first = FindUnit(Take());
  const IntervalUnit* last = Accept("TO") ? FindUnit(Take()) : first;
  // The table runs from large to small, so "MINUTE TO DAY" has `last` before `first`. "YEAR TO
  // DAY" mixes months with milliseconds and is refused too.
  if (last < first || last->type != first->type) Reject(SqlError::kSyntax, last->name);
  return MakeLiteral(Cell::OfInt(IntervalSize(Trim(text), {first, last + 1})), first->type);
}

NodePtr Parser::ParseCase() {
  const Level level(*this);
  // WHEN right behind CASE means that there is no value to compare with.
  const Op op = Peek().Is("WHEN") ? Op::Case : Op::CaseOf;
  Nodes operands;
  if (op == Op::CaseOf) operands.push_back(ParseExpression());
  Expect("WHEN");
  do {
    operands.push_back(ParseExpression());
    Expect("THEN");
    operands.push_back(ParseExpression());
  } while (Accept("WHEN"));
  // A missing ELSE becomes a null literal, so the last operand is always the fallback and the ones
  // before it stay paired.
  operands.push_back(Accept("ELSE") ? ParseExpression() : MakeLiteral({}, Type::Unknown));
  Expect("END");
  return MakeChoice(op, std::move(operands));
}

// Wants at least one item, so "IN ()" and a comma at the end are refused.
Nodes Parser::ParseList() {
  Nodes items;
  do {
    items.push_back(ParseExpression());
  } while (Accept(","));
  return items;
}

}  // namespace kelvo::sql
