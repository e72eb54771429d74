/*
 * Converts cells between the types that expressions compute with, and between the cells of rows
 * and those inside a tree. Convert asks CanConvert about the pair of types and then goes one of
 * three ways: to a number, to a temporal value, or to text. A conversion that finds no counterpart
 * gives a null cell, while a number too large for an integer throws. Texts made on the way are
 * kept and counted by the Scratch of the evaluation.
 */
#include "sql/tree/values.h"

#include <cmath>

#include "base/enum_values.h"
#include "base/text.h"
#include "base/time.h"
#include "sql/moments.h"

namespace kelvo::sql {

namespace {

constexpr size_t kMaxScratchBytes = 64 << 20;
constexpr size_t kMaxRereadBytes = 16 << 20;

// The table follows the order of Cell::Kind. The assertion catches a missing entry but not two
// that are swapped.
Type TypeOfCell(const Cell& cell) {
  constexpr Type kByKind[] = {Type::Unknown, Type::Integer, Type::Real, Type::Text, Type::Bytes, Type::Date};
  static_assert(std::size(kByKind) == ValueCount<Cell::Kind>());
  return kByKind[cell.kind];
}

// The type matters only for dates: DateOnly gives the day, TimeOnly the time of day, and Date both
// with a space between. Callers keep nulls and texts away, as whatever is no number is read as a
// moment here.
String TextOfValue(const Cell& value, Type type) {
  if (value.kind == Cell::Int) return std::to_string(value.i);
  if (value.kind == Cell::Real) return NumberText(value.r);
  const Calendar date = CalendarOf(value.i);
  String text;
  if (type != Type::TimeOnly) AppendDay(date, &text);
  if (type == Type::Date) text += ' ';
  if (type != Type::DateOnly) AppendTimeOfDay(date, &text);
  return text;
}

// A text is parsed first and may turn out null. A real loses its fraction toward zero on the way
// to an integer, so 2.9 gives 2 and -2.9 gives -2.
Cell ToNumber(Cell value, Type to) {
  if (value.kind == Cell::Text) value = NumberFromText(value.View());
  if (value.IsNull()) return value;
  if (to == Type::Real) return Cell::OfReal(RealOf(value));
  if (value.kind == Cell::Int) return value;
  // Written as a negated test so that NaN, which compares false, throws too. The cast below is
  // undefined for values outside the range.
  if (!(std::abs(value.r) < 0x1p63)) ThrowOverflow();
  return Cell::OfInt(static_cast<int64_t>(value.r));
}

// For a type other than Stamp, whose values are texts.
Cell DateFromParts(const std::optional<DateParts>& parts, Type type) {
  if (!parts || (type == Type::TimeOnly ? !parts->hasTime : !parts->hasDay)) return {};
  if (type == Type::TimeOnly) return Cell::OfDate(TimeOfDay(parts->local));
  if (type == Type::DateOnly) return Cell::OfDate(parts->local - TimeOfDay(parts->local));
  // A Date counts in UTC once its offset is taken off: 12:00 at +120 minutes becomes 10:00. The
  // two cases above keep the local clock instead.
  return DateOrNull(parts->local - parts->offsetMinutes * kMillisecondsPerMinute);
}

Cell ToTemporal(const Cell& value, Type to, Scratch& scratch) {
  const std::optional<DateParts> parts = value.kind == Cell::Text
                                             ? ParseDateParts(Trim(value.View()))
                                             : DateParts{.local = value.i, .hasDay = true, .hasTime = true};
  if (to != Type::Stamp) return DateFromParts(parts, to);
  if (!parts || !parts->hasDay) return {};
  return scratch.Keep(IsoText(ToDate(parts->local), IsoParts::withOffset, parts->offsetMinutes));
}

}  // namespace

void Scratch::Expect(size_t bytes) {
  // Keep asks here before it adds, so m_bytes stays within the limit and the subtraction cannot
  // wrap. Adding bytes to m_bytes instead could overflow.
  if (bytes <= kMaxScratchBytes - m_bytes) return;
  // What is given up now was made all the same.
  m_bytes = kMaxScratchBytes;
  Fail(E_TEXT_TOO_LONG, "The expression makes too much text.");
}

void Scratch::Reread(size_t bytes) {
  m_reread += bytes;
  if (m_reread > kMaxRereadBytes) Fail(E_TEXT_TOO_LONG, "The expression searches too much text.");
}

// A forward list does not move its elements when it grows, so texts kept earlier stay where they
// are. Nothing is added when Expect throws.
Cell Scratch::Keep(String text) {
  Expect(text.size());
  m_bytes += text.size();
  return Cell::OfText(m_texts.emplace_front(std::move(text)));
}

Type TypeOf(FieldType type) {
  switch (type) {
    case FieldType::GUID:
    case FieldType::GlobalID:
      return Type::Guid;
    case FieldType::DateOnly:
      return Type::DateOnly;
    case FieldType::TimeOnly:
      return Type::TimeOnly;
    case FieldType::TimestampOffset:
      return Type::Stamp;
    default:
      return TypeOfCell({.kind = CellKindOf(type)});
  }
}

// Several types share BigInteger or String, so TypeOf does not lead back from each of them. The
// table follows the order of Type.
FieldType FieldTypeOf(Type type) {
  constexpr FieldType kByType[] = {
      FieldType::String, FieldType::BigInteger, FieldType::BigInteger, FieldType::Double,   FieldType::String,
      FieldType::GUID,   FieldType::Date,       FieldType::DateOnly,   FieldType::TimeOnly, FieldType::TimestampOffset,
      FieldType::Blob,   FieldType::BigInteger, FieldType::BigInteger};
  static_assert(std::size(kByType) == ValueCount<Type>());
  return kByType[static_cast<size_t>(type)];
}

Cell FiniteOrNull(double value) { return std::isfinite(value) ? Cell::OfReal(value) : Cell(); }

Cell DateOrNull(Moment moment) { return IsInCalendar(moment) ? Cell::OfDate(moment) : Cell(); }

void ThrowOverflow() { Fail(DISP_E_OVERFLOW, "A whole number of the expression is too large."); }

// Integers are tried first because a double has only 53 bits: 9007199254740993 would come back as
// 9007199254740992.
Cell NumberFromText(std::string_view text) {
  if (const std::optional<int64_t> whole = ParseInteger(text)) return Cell::OfInt(*whole);
  const std::optional<double> number = ParseNumber(text);
  return number ? FiniteOrNull(*number) : Cell();
}

bool CanConvert(Type from, Type to) {
  // Stands before the test for equal types, so an interval does not even convert to itself here.
  // Convert returns a value of the same type before it asks.
  if (IsInterval(from) || IsInterval(to)) return false;
  if (from == to || from == Type::Unknown) return true;
  if (from == Type::Bytes || to == Type::Bytes || to == Type::Truth) return false;
  // Must come before the test for texts, or a truth would also convert to Text.
  if (from == Type::Truth) return IsNumber(to);
  if (from == Type::Text || to == Type::Text) return true;
  if (to == Type::TimeOnly) return from == Type::Date || from == Type::Stamp;
  return (IsNumber(from) && IsNumber(to)) || (HasDay(from) && HasDay(to));
}

Cell Convert(const Cell& value, Type from, Type to, Scratch& scratch) {
  if (from == Type::Unknown) from = TypeOfCell(value);
  if (value.IsNull() || from == to) return value;
  if (!CanConvert(from, to)) return {};
  if (IsNumber(to)) return ToNumber(value, to);
  if (IsTemporal(to)) return ToTemporal(value, to, scratch);
  if (value.kind != Cell::Text) return scratch.Keep(TextOfValue(value, from));
  // A text that is no GUID stays as it is, and so equals none.
  const std::optional<Guid> id = to == Type::Guid ? GuidOf(Trim(value.View())) : std::nullopt;
  // GuidText gives one spelling, so texts that GuidOf reads as the same id compare equal.
  return id ? scratch.Keep(GuidText(*id)) : value;
}

Cell FromRow(const Cell& cell, Type type) {
  const Type held = TypeOfCell(cell);
  if (held == type || type == Type::Unknown) return cell;
  if (held == Type::Integer && type == Type::Real) return Cell::OfReal(RealOf(cell));
  if (held != Type::Text) return {};
  // Inside a tree these two types are texts as well, so the cell passes without a check of its
  // content.
  if (type == Type::Guid || type == Type::Stamp) return cell;
  return type == Type::DateOnly || type == Type::TimeOnly ? DateFromParts(ParseDateParts(cell.View()), type) : Cell();
}

// The way back from FromRow: a DateOnly or TimeOnly is a date cell inside the tree but a text in
// the row.
Cell ToRow(const Cell& value, Type type, Scratch& scratch) {
  const bool isStoredAsText = type == Type::DateOnly || type == Type::TimeOnly;
  return isStoredAsText && !value.IsNull() ? scratch.Keep(TextOfValue(value, type)) : value;
}

}  // namespace kelvo::sql
