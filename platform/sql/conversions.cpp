/*
 * Converts values between the Variant that callers use and the Cell that the store holds, by field
 * type and in both directions, and compares cells. VariantToCell settles nulls and then picks a
 * helper by type; TryCellToVariant does the same on the way back. Helpers give none for what does
 * not fit, and CellToVariant turns that into an error. Bytes of texts and blobs lie in the
 * caller's `memory`, which must outlive the cell. FitValue runs both ways in turn.
 */
#include "sql/conversions.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

#include "base/enum_values.h"
#include "base/text.h"
#include "base/time.h"
#include "com/stream.h"
#include "geometry/geometry.h"
#include "geometry/stored.h"
#include "sql/moments.h"

namespace kelvo {

namespace {

bool FitsInteger(int64_t value, FieldType type) {
  if (type == FieldType::SmallInteger) return std::in_range<int16_t>(value);
  return type != FieldType::Integer || std::in_range<int32_t>(value);
}

// The bound lies halfway between the largest float and 2^128. What is below it rounds to a finite
// float, while the bound itself would round to infinity. NaN fails the comparison too.
bool FitsSingle(double value) { return std::abs(value) < 0x1.ffffffp127; }

std::optional<double> NumberOf(const Variant& value) {
  if (value.Type() == VT_BOOL) return value.Boolean();
  if (value.IsText()) return ParseNumber(value.Text());
  if (value.IsInteger() || value.IsDouble()) return value.Number();
  return std::nullopt;
}

// Text is tried as an integer first, since a detour through double would lose digits beyond 2^53.
// A real counts when it has no fraction: 3.0 gives 3, 2.5 gives none. The limit of 2^63 keeps the
// cast defined, and NaN drops out as unequal to itself.
std::optional<int64_t> WholeNumberOf(const Variant& value) {
  if (value.IsInteger()) return value.Integer();
  if (const auto whole = value.IsText() ? ParseInteger(value.Text()) : std::nullopt) return whole;
  const std::optional<double> number = NumberOf(value);
  if (!number || *number != std::trunc(*number) || std::abs(*number) >= 0x1p63) return std::nullopt;
  return static_cast<int64_t>(*number);
}

// Beyond 2^53 a double skips whole numbers.
bool HasExactReal(int64_t whole) { return whole >= -0x20000000000000 && whole <= 0x20000000000000; }

// Tries in this order an ISO text, a timestamp object, a VT_DATE and a count of milliseconds. A
// boolean is kept out of the last, as NumberOf would make a number of it.
std::optional<DateParts> DatePartsOf(const Variant& value) {
  if (const auto parts = value.IsText() ? ParseDateParts(Trim(value.Text())) : std::nullopt) return parts;
  DateParts parts{.hasDay = true, .hasTime = true};
  if (const auto stamp = query<ITimestampOffset>(value.Object())) {
    Date local = 0;
    if (Failed(stamp->GetDate(&local)) || Failed(stamp->GetOffset(&parts.offsetMinutes))) return std::nullopt;
    parts.local = ToMoment(local);
  } else if (value.Type() == VT_DATE) {
    parts.local = ToMoment(value.DateValue());
  } else {
    const std::optional<double> milliseconds = value.Type() == VT_BOOL ? std::nullopt : NumberOf(value);
    // The comparison is negated so that NaN is refused too. The bound keeps llround, and the
    // offset subtracted later, well inside 64 bits.
    if (!milliseconds || !(std::abs(*milliseconds) < 1e18)) return std::nullopt;
    // A text like "20240105" is a day without its dashes, and no moment on the first of January 1970.
    if (value.IsText() && std::abs(*milliseconds) < 1e9) return std::nullopt;
    parts.local = std::llround(*milliseconds);
  }
  return parts;
}

Cell TextCell(String text, String* memory) {
  *memory = std::move(text);
  return Cell::OfText(*memory);
}

std::optional<Cell> IntegerCell(const Variant& value, FieldType type) {
  const std::optional<int64_t> whole = WholeNumberOf(value);
  return whole && FitsInteger(*whole, type) ? std::optional(Cell::OfInt(*whole)) : std::nullopt;
}

std::optional<Cell> RealCell(const Variant& value, FieldType type) {
  const std::optional<double> number = NumberOf(value);
  if (!number || !std::isfinite(*number) || (type == FieldType::Single && !FitsSingle(*number))) return std::nullopt;
  // A whole number beyond 2^53 stays an Int cell, as 9007199254740993 would become
  // 9007199254740992 in a double.
  if (value.IsInteger() && !HasExactReal(value.Integer())) return Cell::OfInt(value.Integer());
  // A VT_R4 is shortened even for a Double field, so that 0.1f is stored as 0.1 and not as
  // 0.10000000149011612.
  const bool isSingle = type == FieldType::Single || value.Type() == VT_R4;
  return Cell::OfReal(isSingle ? ShortenedSingle(*number) : *number);
}

std::optional<Cell> DateCell(const Variant& value, FieldType type, String* memory) {
  const std::optional<DateParts> parts = DatePartsOf(value);
  if (!parts || !IsInCalendar(parts->local)) return std::nullopt;
  if (type == FieldType::TimeOnly ? !parts->hasTime : !parts->hasDay) return std::nullopt;
  if (type == FieldType::Date) {
    // 13:45 with an offset of 120 minutes becomes 11:45 UTC. The shift can push a moment at the
    // edge out of the calendar, hence the second check.
    const Moment utc = parts->local - parts->offsetMinutes * kMillisecondsPerMinute;
    return IsInCalendar(utc) ? std::optional(Cell::OfDate(utc)) : std::nullopt;
  }
  const IsoParts form = type == FieldType::DateOnly   ? IsoParts::dateOnly
                        : type == FieldType::TimeOnly ? IsoParts::timeOnly
                                                      : IsoParts::withOffset;
  return TextCell(IsoText(ToDate(parts->local), form, parts->offsetMinutes), memory);
}

bool ReadBytes(const Variant& value, String* bytes) {
  if (value.IsText()) {
    std::optional<String> decoded = DecodeBase64(value.Text());
    if (decoded) *bytes = std::move(*decoded);
    return decoded.has_value();
  }
  const auto stream = query<IMemoryStream>(value.Object());
  if (!stream && !value.IsBytes()) return false;
  bytes->assign(stream ? stream->Bytes() : value.Bytes());
  return true;
}

std::optional<Cell> BlobCell(const Variant& value, FieldType type, String* memory) {
  memory->clear();
  if (type == FieldType::Geometry) {
    const auto geometry = query<IGeometry>(value.Object());
    // A result that tests true means failure here, the reverse of TryReadStored.
    if (!geometry || TryWriteStored(geometry->Get(), 0, memory)) return std::nullopt;
  } else if (!ReadBytes(value, memory)) {
    return std::nullopt;
  }
  return std::in_range<int32_t>(memory->size()) ? std::optional(Cell::OfBlob(*memory)) : std::nullopt;
}

std::optional<Variant> DateVariant(const Cell& cell, FieldType type) {
  DateParts parts{.local = cell.i, .hasDay = true, .hasTime = true};
  if (cell.kind != Cell::Date) {
    const std::optional<DateParts> read = cell.kind == Cell::Text ? ParseDateParts(cell.View()) : std::nullopt;
    if (!read) return std::nullopt;
    parts = *read;
  }
  if (type == FieldType::TimeOnly ? !parts.hasTime : !parts.hasDay) return std::nullopt;
  if (type == FieldType::TimestampOffset) {
    ComPtr<ITimestampOffset> stamp;
    ThrowIfFailed(CreateTimestampOffset(ToDate(parts.local), parts.offsetMinutes, stamp.Out()));
    return stamp;
  }
  if (type == FieldType::DateOnly) parts.local -= TimeOfDay(parts.local);
  if (type == FieldType::TimeOnly) parts.local = kDateOrigin + TimeOfDay(parts.local);
  return Variant::FromDate(ToDate(parts.local));
}

std::optional<Variant> NumberVariant(const Cell& cell, FieldType type) {
  if (cell.kind != Cell::Int && cell.kind != Cell::Real) return std::nullopt;
  const Variant number = cell.kind == Cell::Int ? Variant(cell.i) : Variant(cell.r);
  if (type == FieldType::Double || type == FieldType::Single) {
    if (cell.kind == Cell::Int && !HasExactReal(cell.i)) return number;
    const double real = number.Number();
    // SQLite keeps more digits than the type promises.
    const bool isSingle = type == FieldType::Single && ShortenedSingle(static_cast<float>(real)) == real;
    return isSingle ? Variant(static_cast<float>(real)) : Variant(real);
  }
  const std::optional<int64_t> whole = WholeNumberOf(number);
  // Another program's fraction in a column of whole numbers.
  if (!whole && cell.kind == Cell::Real && std::isfinite(cell.r)) return cell.r;
  if (!whole) return std::nullopt;
  // A number too large for the column's type is given in 64 bits instead of being refused: 70000
  // in a SmallInteger column comes out as 70000.
  if (!FitsInteger(*whole, type)) return *whole;
  if (type == FieldType::SmallInteger) return static_cast<int16_t>(*whole);
  if (type == FieldType::Integer) return static_cast<int32_t>(*whole);
  return *whole;
}

std::optional<Variant> BlobVariant(std::string_view bytes, FieldType type, ISpatialReference* reference) {
  if (type == FieldType::Geometry) {
    Shape shape;
    if (!TryReadStored(bytes, reference, &shape)) return std::nullopt;
    // A collection without members has no type, and an object needs one.
    if (shape.type == GeometryType::None) shape.type = GeometryType::Multipoint;
    return MakeGeometry(std::move(shape));
  }
  return CreateMemoryStream(String(bytes));
}

template <class T>
int Order(T a, T b) {
  return (a > b) - (a < b);
}

// Exact also beyond 2^53, where a double skips whole numbers.
int CompareIntegerWithReal(int64_t integer, double real) {
  // -2^63 has an exact double and equals the smallest integer, so it needs a test of its own. NaN
  // also lands here and counts as below every integer.
  if (!(real > -0x1p63)) return real == -0x1p63 && integer == std::numeric_limits<int64_t>::min() ? 0 : 1;
  if (real >= 0x1p63) return -1;
  const auto whole = static_cast<int64_t>(real);
  // The cast has dropped the fraction, which decides only when the whole parts agree: 2 against
  // 2.5 compares 2.0 with 2.5 and gives -1, while 3 against 2.5 is settled by 3 and 2.
  return integer != whole ? Order(integer, whole) : Order(static_cast<double>(whole), real);
}

}  // namespace

double ShortenedSingle(double number) {
  const auto narrow = static_cast<float>(number);
  if (narrow != number || number == std::trunc(number)) return number;
  char text[32];
  double shortened = number;
  // to_chars writes the fewest digits that read back as the same float; read as a double, they
  // give the short number. The buffer is long enough for any float.
  std::from_chars(text, std::to_chars(text, text + sizeof text, narrow).ptr, shortened);
  return shortened;
}

Cell RealCellOf(int64_t whole) {
  return HasExactReal(whole) ? Cell::OfReal(static_cast<double>(whole)) : Cell::OfInt(whole);
}

// The order matters. Null fits each type. Dates come before the test of kinds because their
// columns may hold Date cells or texts, and numbers because an Int cell may lie in a column of
// reals or the reverse.
std::optional<Variant> TryCellToVariant(const Cell& cell, FieldType type, ISpatialReference* reference) {
  if (cell.IsNull()) return Variant::Null();
  if (IsDateType(type)) return DateVariant(cell, type);
  const Cell::Kind kind = CellKindOf(type);
  if (kind == Cell::Int || kind == Cell::Real) return NumberVariant(cell, type);
  if (cell.kind != kind) return std::nullopt;
  return kind == Cell::Blob ? BlobVariant(cell.View(), type, reference) : cell.View();
}

Variant CellToVariant(const Cell& cell, FieldType type, ISpatialReference* reference) {
  if (std::optional<Variant> value = TryCellToVariant(cell, type, reference)) return *std::move(value);
  // In the words of its reader.
  if (Shape shape; type == FieldType::Geometry && cell.kind == Cell::Blob) ReadStored(cell.View(), reference, &shape);
  Fail(E_FIELD_VALUE);
}

Variant CellToVariant(const Cell& cell, const Field& field, ISpatialReference* reference) {
  if (std::optional<Variant> value = field.isLoose ? TryCellToVariant(cell, field.type) : std::nullopt) return *value;
  // Indexed by Cell::Kind, so the order must follow that enum; the assertion checks the length
  // alone. A null cell has already returned above. A text "abc" in a loose Integer column comes
  // out as String.
  constexpr FieldType kByKind[] = {FieldType::String, FieldType::BigInteger, FieldType::Double,
                                   FieldType::String, FieldType::Blob,       FieldType::Date};
  static_assert(std::size(kByKind) == ValueCount<Cell::Kind>());
  return CellToVariant(cell, field.isLoose ? kByKind[cell.kind] : field.type, reference);
}

std::optional<Cell> VariantToCell(const Variant& value, FieldType type, String* memory) {
  const bool isNoText = value.IsText() && !value.Text().data();
  if (value.IsNothing() || isNoText || (value.Type() == VT_UNKNOWN && !value.Object())) return Cell();
  if (IsDateType(type)) return DateCell(value, type, memory);
  if (type == FieldType::GUID || type == FieldType::GlobalID) {
    // Writing the id anew through GuidText gives one spelling, so that cells of equal GUIDs
    // compare equal as texts.
    const std::optional<Guid> id = GuidOf(Trim(value.Text()));
    return id ? std::optional(TextCell(GuidText(*id), memory)) : std::nullopt;
  }
  switch (CellKindOf(type)) {
    case Cell::Int:
      return IntegerCell(value, type);
    case Cell::Real:
      return RealCell(value, type);
    case Cell::Blob:
      return BlobCell(value, type, memory);
    case Cell::Text:
      if (value.Type() == VT_UNKNOWN || value.IsArray()) return std::nullopt;
      return TextCell(value.AsText(), memory);
    default:
      return std::nullopt;
  }
}

std::optional<Variant> FitValue(const Variant& value, FieldType type) {
  // A shape stays the object that it is, with its reference; and what is not given stays so.
  if (value.Type() == VT_EMPTY || (type == FieldType::Geometry && query<IGeometry>(value.Object()))) return value;
  String memory;
  const std::optional<Cell> cell = VariantToCell(value, type, &memory);
  return cell ? TryCellToVariant(*cell, type) : std::nullopt;
}

int CompareCells(const Cell& a, const Cell& b) {
  // Int, Real and Date share rank 1 and so compare by value. Different ranks return their
  // difference, so only the sign of the result has a meaning.
  constexpr int kRanks[] = {0, 1, 1, 2, 3, 1};
  static_assert(std::size(kRanks) == ValueCount<Cell::Kind>());
  if (kRanks[a.kind] != kRanks[b.kind]) return kRanks[a.kind] - kRanks[b.kind];
  if (kRanks[a.kind] != 1) return a.View().compare(b.View());
  if (a.kind == Cell::Real) return b.kind == Cell::Real ? Order(a.r, b.r) : -CompareIntegerWithReal(b.i, a.r);
  return b.kind == Cell::Real ? CompareIntegerWithReal(a.i, b.r) : Order(a.i, b.i);
}

}  // namespace kelvo
