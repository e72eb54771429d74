/*
 * Turns an expression tree back into SQL text by walking it from the root. Each node is looked up
 * in a table of operators: one found there is written with its operands around or behind its word,
 * and everything else as a self-contained form such as a literal, a name, a call or CASE.
 * Parentheses come from comparing a node's precedence with the one its parent asks for, so the
 * text keeps the grouping of the tree without needless brackets. A caller's namer replaces field
 * names and also makes zone conversions visible as function calls, which is how store_text.cpp
 * builds its programs for the evaluator.
 */
#include "sql/tree/standard_text.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "sql/tree/functions.h"
#include "sql/tree/lexer.h"

namespace kelvo::sql {

namespace {

// From loosest to tightest. The order matters, since places are compared with < and raised by one.
enum Precedence { kOr, kAnd, kNot, kPredicate, kSum, kProduct, kSign, kPrimary };

struct Operator {
  Op op;
  std::string_view text;
  Precedence precedence;
};

constexpr Operator kOperators[] = {{Op::Or, "OR", kOr},
                                   {Op::And, "AND", kAnd},
                                   {Op::Not, "NOT", kNot},
                                   {Op::Equal, "=", kPredicate},
                                   {Op::NotEqual, "<>", kPredicate},
                                   {Op::Less, "<", kPredicate},
                                   {Op::LessOrEqual, "<=", kPredicate},
                                   {Op::Greater, ">", kPredicate},
                                   {Op::GreaterOrEqual, ">=", kPredicate},
                                   {Op::In, "IN", kPredicate},
                                   {Op::Between, "BETWEEN", kPredicate},
                                   {Op::IsNull, "IS", kPredicate},
                                   {Op::Like, "LIKE", kPredicate},
                                   {Op::Add, "+", kSum},
                                   {Op::Subtract, "-", kSum},
                                   {Op::Multiply, "*", kProduct},
                                   {Op::Divide, "/", kProduct},
                                   {Op::Negate, "-", kSign}};

Operator OperatorOf(Op op) {
  const auto found =
      std::find_if(std::begin(kOperators), std::end(kOperators), [&](const Operator& row) { return row.op == op; });
  // What the table lacks counts as kPrimary with an empty word, which sends it to Primary() and
  // keeps it free of parentheses.
  return found == std::end(kOperators) ? Operator{op, "", kPrimary} : *found;
}

std::string_view TypeText(Type type) {
  constexpr std::pair<Type, std::string_view> kNames[] = {{Type::Integer, "BIGINT"},
                                                          {Type::Real, "DOUBLE PRECISION"},
                                                          {Type::Guid, "GUID"},
                                                          {Type::Date, "TIMESTAMP"},
                                                          {Type::DateOnly, "DATE"},
                                                          {Type::TimeOnly, "TIME"},
                                                          {Type::Stamp, "TIMESTAMP WITH TIME ZONE"}};
  for (const auto& [known, name] : kNames) {
    if (known == type) return name;
  }
  // Every type without a row above ends here, not just text.
  return "VARCHAR";
}

class Printer {
 public:
  // Keeps a reference, so the namer must outlive the printer.
  explicit Printer(const FieldNamer& nameOf) : m_nameOf(nameOf) {}

  // In parentheses when it binds less tightly than its place asks.
  String Text(const Node& node, int place = kOr) const {
    const Operator own = OperatorOf(node.op);
    const String text = own.precedence == kPrimary ? Primary(node) : Operation(node, own);
    return own.precedence < place ? "(" + text + ")" : text;
  }

 private:
  String Joined(const Node& node, size_t first, std::string_view separator, int place = kOr) const {
    String text;
    for (size_t i = first; i < node.operands.size(); ++i) {
      if (i > first) text += separator;
      text += Text(node[i], place);
    }
    return text;
  }

  String Operation(const Node& node, const Operator& own) const {
    const String word = Format(" %s%s ", node.negated ? "NOT " : "", own.text);
    switch (node.op) {
      case Op::Not:
        // Asking for kNot lets NOT NOT a stand bare, while an AND or OR below gets parentheses.
        return "NOT " + Text(node[0], kNot);
      // A literal is kPrimary, so its place alone would never bracket it: -5 negated becomes
      // -(-5).
      case Op::Negate:
        // Two minus signs in a row would begin a comment.
        return node[0].op == Op::Literal ? "-(" + Text(node[0]) + ")" : "-" + Text(node[0], kPrimary);
      case Op::In:
        return Text(node[0], kSum) + word + "(" + Joined(node, 1, ", ") + ")";
      case Op::Between:
        // Bounds are asked for at kSum, so that an AND inside one is bracketed and not taken for
        // the AND between them.
        return Text(node[0], kSum) + word + Joined(node, 1, " AND ", kSum);
      case Op::Like:
        // The third operand is optional; without it no ESCAPE is written.
        return Text(node[0], kSum) + word + Joined(node, 1, " ESCAPE ", kSum);
      case Op::IsNull:
        return Text(node[0], kSum) + (node.negated ? " IS NOT NULL" : " IS NULL");
      default:
        // The first operand may bind as loosely as the operator, the others must bind tighter: (a
        // - b) - c gives a - b - c, but a - (b - c) keeps its parentheses. Predicates do not
        // chain, so there the first side needs kSum too, and (a = b) = c stays bracketed.
        return Text(node[0], own.precedence == kPredicate ? kSum : own.precedence) + word +
               Joined(node, 1, word, own.precedence + 1);
    }
  }

  String Primary(const Node& node) const {
    switch (node.op) {
      case Op::Literal:
        return node.offset ? StampText(node) : LiteralText(node.value, node.type);
      case Op::Field:
        return m_nameOf ? m_nameOf(node) : NameText(node.text);
      case Op::Current:
        return Format("CURRENT_%s", node.type == Type::Text ? "USER" : TypeText(node.type));
      case Op::Cast:
        return Format("CAST(%s AS %s)", Text(node[0]), TypeText(node.type));
      case Op::Coalesce:
        return "COALESCE(" + Joined(node, 0, ", ") + ")";
      case Op::NullIf:
        return "NULLIF(" + Joined(node, 0, ", ") + ")";
      case Op::ReadClass:
        return (node.operands.size() == 3 ? "CLASS_COUNT(" : "CLASS_VALUE(") + Joined(node, 0, ", ") + ")";
      case Op::Call:
        return Call(node);
      case Op::ToUtc:
      case Op::FromUtc:
        // Without a namer the conversion vanishes. Text() has already taken this node for a
        // primary, so the operand must bracket itself: a converted a + b, multiplied by 2, gives
        // (a + b) * 2.
        return m_nameOf ? Format("%s(%s)", node.op == Op::ToUtc ? kToUtcFunction : kFromUtcFunction, Text(node[0]))
                        : Text(node[0], kPrimary);
      default:
        return Case(node);
    }
  }

  // Without its offset a zone would take it for what the clocks there show.
  static String StampText(const Node& date) {
    // The value counts in UTC and is moved to local clocks: 12:00 with an offset of 60 minutes is
    // written as 13:00 with that offset.
    const Date local = ToDate(date.value.i + *date.offset * kMillisecondsPerMinute);
    return LiteralText(Cell::OfText(IsoText(local, IsoParts::withOffset, *date.offset)), Type::Stamp);
  }

  String Call(const Node& node) const {
    const Function& function = *node.function;
    // A syntax takes the first operand and the joined rest, so such a function needs at least one
    // operand. Without a syntax there may be none.
    const String inside =
        !function.syntax ? Joined(node, 0, ", ") : Format(function.syntax, Text(node[0]), Joined(node, 1, ", "));
    return Format("%s(%s)", SplitOnce(function.name, ' ').first, inside);
  }

  String Case(const Node& node) const {
    const bool compares = node.op == Op::CaseOf;
    String text = compares ? "CASE " + Text(node[0]) : "CASE";
    // The subject of CaseOf shifts the pairs by one, and the last operand is the ELSE. For x, 1,
    // 'a', 'b' the loop starts at 1, writes WHEN 1 THEN 'a' and stops at 3, leaving 'b'.
    for (size_t i = compares; i + 1 < node.operands.size(); i += 2) {
      text += " WHEN " + Text(node[i]) + " THEN " + Text(node[i + 1]);
    }
    return text + " ELSE " + Text(*node.operands.back()) + " END";
  }

  const FieldNamer& m_nameOf;
};

}  // namespace

String StandardText(const Node& node, const FieldNamer& nameOf) { return Printer(nameOf).Text(node); }

String NameText(std::string_view name) {
  const bool isWord =
      !name.empty() && !(name[0] >= '0' && name[0] <= '9') && std::all_of(name.begin(), name.end(), IsWordCharacter);
  return isWord && !IsReserved(name) ? String(name) : QuoteName(name);
}

String LiteralText(const Cell& value, Type type) {
  if (value.IsNull()) return "NULL";
  if (type == Type::Truth) return value.i ? "TRUE" : "FALSE";
  if (type == Type::Months) return Format("INTERVAL '%d' MONTH", value.i);
  if (type == Type::Span) {
    // Whole days are written as days, zero included; the rest as seconds with a fraction, so 1500
    // milliseconds become '1.5' SECOND.
    if (value.i % kMillisecondsPerDay == 0) return Format("INTERVAL '%d' DAY", value.i / kMillisecondsPerDay);
    return Format("INTERVAL '%s' SECOND", NumberText(static_cast<double>(value.i) / 1000));
  }
  if (IsText(type)) return QuoteText(value.View());
  Scratch scratch;
  const String text(Convert(value, type, Type::Text, scratch).View());
  // Here the type's own name would be too long: the literal starts with timestamp alone, and its
  // text carries the offset.
  if (type == Type::Stamp) return "timestamp " + QuoteText(Replace(text, "T", " "));
  if (IsTemporal(type)) return ToLower(TypeText(type)) + " " + QuoteText(text);
  // Without a point 2.0 would come back as a whole number, and divide like one.
  return type == Type::Real && text.find_first_of(".eE") == text.npos ? text + ".0" : text;
}

// The view points into a string literal of the table, so it outlives the temporary Operator. It is
// empty for what the table lacks.
std::string_view OperatorText(Op op) { return OperatorOf(op).text; }

}  // namespace kelvo::sql
