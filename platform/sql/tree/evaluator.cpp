/*
 * Works out a checked tree for one row. Evaluate starts an Evaluator at the root, and ValueOf
 * calls itself for the operands and hands their cells upwards. Null stands for SQL's unknown and
 * mostly passes through, while whole numbers that overflow throw. The types settled by the checker
 * choose the calculation and are not checked again. Cells may point into the scratch, so it must
 * outlive the result.
 */
#include "sql/tree/evaluator.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/time.h"
#include "sql/conversions.h"
#include "sql/moments.h"
#include "sql/tree/functions.h"

namespace kelvo::sql {

namespace {

// A null truth is neither true nor false, so !IsTrue does not mean IsFalse.
bool IsTrue(const Cell& truth) { return truth.kind == Cell::Int && truth.i != 0; }
bool IsFalse(const Cell& truth) { return truth.kind == Cell::Int && truth.i == 0; }
Cell Opposite(const Cell& truth) { return truth.IsNull() ? truth : Truth(truth.i == 0); }

Cell Compare(Op op, const Cell& a, const Cell& b) {
  if (a.IsNull() || b.IsNull()) return {};
  const int order = CompareCells(a, b);
  if (order < 0) return Truth(op == Op::Less || op == Op::LessOrEqual || op == Op::NotEqual);
  if (order > 0) return Truth(op == Op::Greater || op == Op::GreaterOrEqual || op == Op::NotEqual);
  return Truth(op == Op::Equal || op == Op::LessOrEqual || op == Op::GreaterOrEqual);
}

Cell CalculateWhole(Op op, int64_t a, int64_t b) {
  if (op == Op::Divide) {
    // The smallest integer divided by -1 does not fit in 64 bits, which is undefined in C++; the
    // multiplication reports it as an overflow.
    if (b == -1) return CalculateWhole(Op::Multiply, a, b);
    // Cuts towards zero, so -7 / 2 is -3. Division by zero gives null and does not throw.
    return b == 0 ? Cell() : Cell::OfInt(a / b);
  }
  int64_t result = 0;
  const bool overflows = op == Op::Add        ? __builtin_add_overflow(a, b, &result)
                         : op == Op::Subtract ? __builtin_sub_overflow(a, b, &result)
                                              : __builtin_mul_overflow(a, b, &result);
  if (overflows) ThrowOverflow();
  return Cell::OfInt(result);
}

Cell Calculate(Op op, const Cell& left, const Cell& right) {
  if (left.IsNull() || right.IsNull()) return {};
  if (left.kind == Cell::Int && right.kind == Cell::Int) return CalculateWhole(op, left.i, right.i);
  const double a = RealOf(left), b = RealOf(right);
  // One real operand makes the calculation real. Dividing by 0.0 gives infinity or NaN, which must
  // not get into a cell.
  return FiniteOrNull(op == Op::Add ? a + b : op == Op::Subtract ? a - b : op == Op::Multiply ? a * b : a / b);
}

// A month after 31 January is the last day of February.
Cell AddMonths(Moment moment, int64_t months) {
  Calendar date = CalendarOf(moment);
  // Counts months from year 0. 31 January 2024 plus one is 2024 * 12 + 0 + 1 = 24289, which splits
  // into year 2024 and month 2, and the day drops to 29.
  months += date.year * 12 + date.month - 1;
  // Keeps the year between 100 and 9999; beyond that the result is null.
  if (months < 100 * 12 || months >= 10'000 * 12) return {};
  date.year = static_cast<int32_t>(months / 12);
  date.month = static_cast<int32_t>(months % 12 + 1);
  date.day = std::min(date.day, DaysInMonth(date.year, date.month));
  return Cell::OfDate(ToMoment(FromCalendar(date)));
}

Cell CalculateDate(const Node& node, const Cell& date, const Cell& other) {
  // Two dates were subtracted: 36 hours apart gives 1.5.
  if (other.kind == Cell::Date) return Cell::OfReal(static_cast<double>(date.i - other.i) / kMillisecondsPerDay);
  const int sign = node.op == Op::Add ? 1 : -1;
  // Has to come before the next step, which would take the months for days.
  if (node[1].type == Type::Months) return AddMonths(date.i, sign * other.i);
  // A span is in milliseconds already, a plain number is in days: 1.5 becomes 129,600,000.
  const double milliseconds = RealOf(other) * (node[1].type == Type::Span ? 1 : kMillisecondsPerDay);
  // Keeps llround within 64 bits; NaN fails the test too.
  if (!(std::abs(milliseconds) < 1e16)) return {};
  const Moment moved = date.i + sign * std::llround(milliseconds);
  // A time of day goes round the clock: 23:00 and two hours is 01:00.
  return node.type == Type::TimeOnly ? Cell::OfDate(TimeOfDay(moved)) : DateOrNull(moved);
}

// Made for one evaluation of one tree, since m_lackedValue gathers over the whole walk.
class Evaluator {
 public:
  Evaluator(const Cell* row, SqlEnvironment& environment, Scratch& scratch)
      : m_row(row), m_environment(environment), m_scratch(scratch) {}

  // The one place where NOT IN, NOT LIKE and their like are turned round. Handlers ignore the
  // flag, so operands must be evaluated through here and not through BeforeNegation.
  Cell ValueOf(const Node& node) {
    const Cell value = BeforeNegation(node);
    return node.negated ? Opposite(value) : value;
  }

  bool LackedValue() const { return m_lackedValue; }

 private:
  Cell BeforeNegation(const Node& node) {
    switch (node.op) {
      case Op::Literal:
        return node.value;
      case Op::Field:
        return FromRow(m_row[node.field], node.type);
      case Op::Current:
        return Current(node.type);
      case Op::Or:
      case Op::And:
        return Chain(node);
      case Op::Not:
        return Opposite(ValueOf(node[0]));
      case Op::Equal:
      case Op::NotEqual:
      case Op::Less:
      case Op::LessOrEqual:
      case Op::Greater:
      case Op::GreaterOrEqual:
        return Compare(node.op, ValueOf(node[0]), ValueOf(node[1]));
      case Op::In:
        return In(node);
      case Op::Between:
        return Between(node);
      case Op::IsNull:
        return Truth(ValueOf(node[0]).IsNull());
      case Op::Like:
        return Like(node);
      case Op::Add:
      case Op::Subtract:
      case Op::Multiply:
      case Op::Divide:
        return Arithmetic(node);
      case Op::Negate:
        // As 0 - x the smallest integer is caught as an overflow, and 0.0 does not become -0.0.
        return Calculate(Op::Subtract, Cell::OfInt(0), ValueOf(node[0]));
      case Op::Case:
      case Op::CaseOf:
        return Case(node);
      case Op::Coalesce:
        return Coalesce(node);
      case Op::NullIf:
        return NullIf(node);
      case Op::Cast:
        return Cast(node);
      case Op::Call:
        return Call(node);
      case Op::ReadClass:
        return ReadClass(node);
      case Op::ToUtc:
      case Op::FromUtc:
        return Moved(node);
    }
    Fail(E_UNEXPECTED);
  }

  // For what was worked out of operands that are not null.
  Cell Noted(const Cell& result) {
    m_lackedValue |= result.IsNull();
    return result;
  }

  Cell Arithmetic(const Node& node) {
    const Cell left = ValueOf(node[0]), right = ValueOf(node[1]);
    // A null operand is ordinary missing data and is not noted, whereas 5 / 0 is.
    if (left.IsNull() || right.IsNull()) return {};
    // The checker has put the date on the left, so one side is enough to ask.
    return Noted(IsTemporal(node[0].type) ? CalculateDate(node, left, right) : Calculate(node.op, left, right));
  }

  Cell Cast(const Node& node) {
    const Cell value = ValueOf(node[0]);
    return value.IsNull() ? value : Noted(Convert(value, node[0].type, node.type, m_scratch));
  }

  Cell Current(Type type) {
    if (type == Type::Text) return Cell::OfText(m_environment.user);
    // The clock is read once and kept in the environment, so further uses with the same
    // environment see the same moment.
    if (m_environment.now <= 0) m_environment.now = NowMoment();
    return Convert(Cell::OfDate(m_environment.now), Type::Date, type, m_scratch);
  }

  // AND is decided by the first false, OR by the first true, and the rest is not evaluated. A null
  // is remembered but does not end the walk, because a later operand can still decide: NULL AND
  // FALSE is false.
  Cell Chain(const Node& node) {
    const bool deciding = node.op == Op::Or;
    Cell result = Truth(!deciding);
    for (const NodePtr& operand : node.operands) {
      const Cell truth = ValueOf(*operand);
      if (truth.IsNull()) {
        result = truth;
      } else if (IsTrue(truth) == deciding) {
        return truth;
      }
    }
    return result;
  }

  Cell In(const Node& node) {
    const Cell value = ValueOf(node[0]);
    if (value.IsNull()) return value;
    // An empty list means that an item must be computed, so the loop below does the work.
    if (const std::vector<Cell>& list = node.sortedList; !list.empty()) {
      const auto isLess = [](const Cell& a, const Cell& b) { return CompareCells(a, b) < 0; };
      if (std::binary_search(list.begin(), list.end(), value, isLess)) return Truth(true);
      // Nulls sort first, so the front tells whether there is one. 2 IN (1, NULL) is unknown, not
      // false.
      return list.front().IsNull() ? Cell() : Truth(false);
    }
    Cell result = Truth(false);
    for (size_t i = 1; i < node.operands.size() && !IsTrue(result); ++i) {
      const Cell equal = Compare(Op::Equal, value, ValueOf(node[i]));
      // An unknown comparison is kept until a match replaces it; a false one changes nothing.
      if (!IsFalse(equal)) result = equal;
    }
    return result;
  }

  Cell Between(const Node& node) {
    const Cell value = ValueOf(node[0]);
    const Cell above = Compare(Op::GreaterOrEqual, value, ValueOf(node[1]));
    const Cell below = Compare(Op::LessOrEqual, value, ValueOf(node[2]));
    // Joins both tests like AND without losing a false one: 5 BETWEEN NULL AND 3 is false by its
    // upper bound, 5 BETWEEN NULL AND 9 is null.
    return IsTrue(above) || IsFalse(below) ? below : above;
  }

  Cell Like(const Node& node) {
    const Cell text = ValueOf(node[0]), pattern = ValueOf(node[1]);
    if (text.IsNull() || pattern.IsNull()) return {};
    return Truth(
        MatchesLike(text.View(), pattern.View(), node.operands.size() > 2 ? node[2].value.View() : "", m_scratch));
  }

  Cell Case(const Node& node) {
    const bool compares = node.op == Op::CaseOf;
    const bool lackedBefore = m_lackedValue;
    // Plain CASE compares each condition with true, so both forms share one loop.
    const Cell subject = compares ? ValueOf(node[0]) : Truth(true);
    // The first WHEN is at 0, or at 1 behind a subject.
    size_t when = compares;
    while (when + 1 < node.operands.size() && !IsTrue(Compare(Op::Equal, subject, ValueOf(node[when])))) when += 2;
    // To ask whether something has a value is no fault.
    m_lackedValue = lackedBefore;
    // On a match the THEN follows its WHEN. With five operands and no match, `when` ends at 4 and
    // the smaller of 5 and 4 picks the ELSE.
    return ValueOf(node[std::min(when + 1, node.operands.size() - 1)]);
  }

  Cell Coalesce(const Node& node) {
    for (const NodePtr& operand : node.operands) {
      // Later operands are not evaluated, so an overflow in them does not arise.
      if (const Cell value = ValueOf(*operand); !value.IsNull()) return value;
    }
    return {};
  }

  Cell NullIf(const Node& node) {
    const Cell value = ValueOf(node[0]);
    // An unknown comparison keeps the value: NULLIF(5, NULL) is 5.
    return IsTrue(Compare(Op::Equal, value, ValueOf(node[1]))) ? Cell() : value;
  }

  Cell Call(const Node& node) {
    const size_t count = node.operands.size();
    // Calls with up to four arguments, the usual case, need no heap.
    std::array<Cell, 4> few;
    std::vector<Cell> many(count > few.size() ? count : 0);
    const std::span<Cell> arguments(many.empty() ? few.data() : many.data(), count);
    for (size_t i = 0; i < count; ++i) {
      arguments[i] = ValueOf(node[i]);
      // The functions rely on this: they read their arguments without asking for null.
      if (arguments[i].IsNull()) return {};
    }
    return Noted(node.function->run(arguments, m_scratch));
  }

  Cell Moved(const Node& node) {
    const Cell date = ValueOf(node[0]);
    if (date.IsNull()) return date;
    return DateOrNull(node.op == Op::ToUtc ? node.dates->ToUtc(date.i) : node.dates->FromUtc(date.i));
  }

  Cell ReadClass(const Node& node) {
    if (!m_environment.readClass) Fail(E_INVALID_SQL, "No other class can be read here.");
    std::vector<Cell> arguments;
    for (const NodePtr& operand : node.operands)
      arguments.push_back(ToRow(ValueOf(*operand), operand->type, m_scratch));
    Cell result = m_environment.readClass(arguments);
    if (result.kind == Cell::Text || result.kind == Cell::Blob) {
      // The bytes may belong to the callback, so they are copied to the scratch. Only the pointer
      // is replaced; kind and size stay.
      result.bytes = m_scratch.Keep(String(result.View())).bytes;
    }
    return node.type == Type::Unknown ? result : Convert(result, Type::Unknown, node.type, m_scratch);
  }

  const Cell* m_row;
  SqlEnvironment& m_environment;
  Scratch& m_scratch;
  bool m_lackedValue = false;
};

}  // namespace

Cell Evaluate(const Node& root, const Cell* row, SqlEnvironment& environment, Scratch& scratch) {
  Evaluator evaluator(row, environment, scratch);
  const Cell value = evaluator.ValueOf(root);
  // Fails only if the final value is null and some step lacked a value. A null that merely came
  // from a column is returned as it is.
  if (value.IsNull() && environment.needsValue && evaluator.LackedValue()) {
    Fail(E_FIELD_VALUE, "The expression has no value.");
  }
  return ToRow(value, root.type, scratch);
}

}  // namespace kelvo::sql
