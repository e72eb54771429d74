#include "sql/conversions.h"

#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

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

bool FitsSingle(double value) { return std::abs(value) < 0x1.ffffffp127; }

std::optional<double> NumberOf(const Variant& value) {
  if (value.Type() == VT_BOOL) return value.Boolean();
  if (value.IsText()) return ParseNumber(value.Text());
  if (value.IsInteger() || value.IsDouble()) return value.Number();
  return std::nullopt;
}

std::optional<int64_t> WholeNumberOf(const Variant& value) {
  if (value.IsInteger()) return value.Integer();
  if (const auto whole = value.IsText() ? ParseInteger(value.Text()) : std::nullopt) return whole;
  const std::optional<double> number = NumberOf(value);
  if (!number || *number != std::trunc(*number) || std::abs(*number) >= 0x1p63) return std::nullopt;
  return static_cast<int64_t>(*number);
}

// 1.1 and not 1.10000002384, so that the column equals the literal 1.1 in every program.
double WidenSingle(float value) {
  char text[32];
  double wide = 0;
  std::from_chars(text, std::to_chars(text, text + sizeof text, value).ptr, wide);
  return wide;
}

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
    if (!milliseconds || !(std::abs(*milliseconds) < 1e18)) return std::nullopt;
    parts.local = std::llround(*milliseconds);
  }
  return parts;
}

HRESULT TextCell(String text, String* memory, Cell* cell) {
  *memory = std::move(text);
  *cell = Cell::OfText(*memory);
  return S_OK;
}

HRESULT IntegerCell(const Variant& value, FieldType type, Cell* cell) {
  const std::optional<int64_t> whole = WholeNumberOf(value);
  if (!whole || !FitsInteger(*whole, type)) return E_FIELD_VALUE;
  *cell = Cell::OfInt(*whole);
  return S_OK;
}

HRESULT RealCell(const Variant& value, FieldType type, Cell* cell) {
  const std::optional<double> number = NumberOf(value);
  if (!number || !std::isfinite(*number) || (type == FieldType::Single && !FitsSingle(*number))) return E_FIELD_VALUE;
  const bool isSingle = type == FieldType::Single || value.Type() == VT_R4;
  *cell = Cell::OfReal(isSingle ? WidenSingle(static_cast<float>(*number)) : *number);
  return S_OK;
}

HRESULT DateCell(const Variant& value, FieldType type, String* memory, Cell* cell) {
  const std::optional<DateParts> parts = DatePartsOf(value);
  if (!parts || !IsInCalendar(parts->local)) return E_FIELD_VALUE;
  if (type == FieldType::TimeOnly ? !parts->hasTime : !parts->hasDay) return E_FIELD_VALUE;
  if (type == FieldType::Date) {
    const Moment utc = parts->local - parts->offsetMinutes * kMillisecondsPerMinute;
    if (!IsInCalendar(utc)) return E_FIELD_VALUE;
    *cell = Cell::OfDate(utc);
    return S_OK;
  }
  const IsoParts form = type == FieldType::DateOnly   ? IsoParts::dateOnly
                        : type == FieldType::TimeOnly ? IsoParts::timeOnly
                                                      : IsoParts::withOffset;
  return TextCell(IsoText(ToDate(parts->local), form, parts->offsetMinutes), memory, cell);
}

HRESULT BlobBytes(const Variant& value, String* bytes) {
  if (value.IsText()) {
    std::optional<String> decoded = DecodeBase64(value.Text());
    if (decoded) *bytes = std::move(*decoded);
    return decoded ? S_OK : E_FIELD_VALUE;
  }
  const auto stream = query<IMemoryStream>(value.Object());
  if (!stream && !value.IsBytes()) return E_FIELD_VALUE;
  bytes->assign(stream ? stream->Bytes() : value.Bytes());
  return S_OK;
}

HRESULT BlobCell(const Variant& value, FieldType type, int32_t srsId, String* memory, Cell* cell) {
  memory->clear();
  if (type == FieldType::Geometry) {
    const auto geometry = query<IGeometry>(value.Object());
    RETURN_IF_FAILED(geometry ? WriteStored(geometry->Get(), srsId, memory) : E_FIELD_VALUE);
  } else {
    RETURN_IF_FAILED(BlobBytes(value, memory));
  }
  if (!std::in_range<int32_t>(memory->size())) return E_FIELD_VALUE;
  *cell = Cell::OfBlob(*memory);
  return S_OK;
}

HRESULT DateVariant(const Cell& cell, FieldType type, Variant* value) {
  DateParts parts{.local = cell.i, .hasDay = true, .hasTime = true};
  if (cell.kind != Cell::Date) {
    const std::optional<DateParts> read = cell.kind == Cell::Text ? ParseDateParts(cell.View()) : std::nullopt;
    if (!read) return E_FIELD_VALUE;
    parts = *read;
  }
  if (type == FieldType::TimeOnly ? !parts.hasTime : !parts.hasDay) return E_FIELD_VALUE;
  if (type == FieldType::TimestampOffset) {
    ComPtr<ITimestampOffset> stamp;
    RETURN_IF_FAILED(CreateTimestampOffset(ToDate(parts.local), parts.offsetMinutes, stamp.Out()));
    *value = stamp;
    return S_OK;
  }
  if (type == FieldType::DateOnly) parts.local -= TimeOfDay(parts.local);
  if (type == FieldType::TimeOnly) parts.local = kDateOrigin + TimeOfDay(parts.local);
  *value = Variant::FromDate(ToDate(parts.local));
  return S_OK;
}

HRESULT NumberVariant(const Cell& cell, FieldType type, Variant* value) {
  if (cell.kind != Cell::Int && cell.kind != Cell::Real) return E_FIELD_VALUE;
  const Variant number = cell.kind == Cell::Int ? Variant(cell.i) : Variant(cell.r);
  if (type == FieldType::Double) {
    *value = number.Number();
  } else if (type == FieldType::Single) {
    if (!FitsSingle(number.Number())) return E_FIELD_VALUE;
    *value = static_cast<float>(number.Number());
  } else {
    const std::optional<int64_t> whole = WholeNumberOf(number);
    if (!whole && cell.kind == Cell::Real && std::isfinite(cell.r)) {
      // Another program's fraction in a column of whole numbers.
      *value = cell.r;
      return S_OK;
    }
    if (!whole || !FitsInteger(*whole, type)) return E_FIELD_VALUE;
    *value = type == FieldType::SmallInteger ? Variant(static_cast<int16_t>(*whole))
             : type == FieldType::Integer    ? Variant(static_cast<int32_t>(*whole))
                                             : Variant(*whole);
  }
  return S_OK;
}

HRESULT BlobVariant(std::string_view bytes, FieldType type, ISpatialReference* reference, Variant* value) {
  if (type == FieldType::Geometry) {
    Shape shape;
    ComPtr<IGeometry> geometry;
    RETURN_IF_FAILED(ReadStored(bytes, reference, &shape));
    // A collection without members has no type, and an object needs one.
    if (shape.type == GeometryType::None) shape.type = GeometryType::Multipoint;
    RETURN_IF_FAILED(MakeGeometry(std::move(shape), geometry.Out()));
    *value = geometry;
  } else {
    *value = CreateMemoryStream(String(bytes));
  }
  return S_OK;
}

bool IsDateType(FieldType type) { return VariantTypeOf(type) == VT_DATE || type == FieldType::TimestampOffset; }

template <class T>
int Order(T a, T b) {
  return (a > b) - (a < b);
}

// Exact also beyond 2^53, where a double skips whole numbers.
int CompareIntegerWithReal(int64_t integer, double real) {
  if (!(real > -0x1p63)) return real == -0x1p63 && integer == std::numeric_limits<int64_t>::min() ? 0 : 1;
  if (real >= 0x1p63) return -1;
  const auto whole = static_cast<int64_t>(real);
  return integer != whole ? Order(integer, whole) : Order(static_cast<double>(whole), real);
}

}  // namespace

HRESULT CellToVariant(const Cell& cell, FieldType type, Variant* value, ISpatialReference* reference) {
  if (!value) return E_POINTER;
  if (cell.IsNull()) {
    *value = Variant::Null();
    return S_OK;
  }
  if (IsDateType(type)) return DateVariant(cell, type, value);
  const Cell::Kind kind = CellKindOf(type);
  if (kind == Cell::Int || kind == Cell::Real) return NumberVariant(cell, type, value);
  if (cell.kind != kind) return E_FIELD_VALUE;
  if (kind == Cell::Blob) return BlobVariant(cell.View(), type, reference, value);
  *value = cell.View();
  return S_OK;
}

HRESULT VariantToCell(const Variant& value, FieldType type, String* memory, Cell* cell, int32_t srsId) {
  if (!memory || !cell) return E_POINTER;
  const bool isNoText = value.IsText() && !value.Text().data();
  if (value.IsNothing() || isNoText || (value.Type() == VT_UNKNOWN && !value.Object())) {
    *cell = Cell();
    return S_OK;
  }
  if (IsDateType(type)) return DateCell(value, type, memory, cell);
  if (type == FieldType::GUID || type == FieldType::GlobalID) {
    const std::optional<Guid> id = GuidOf(Trim(value.Text()));
    return id ? TextCell(GuidText(*id), memory, cell) : E_FIELD_VALUE;
  }
  switch (CellKindOf(type)) {
    case Cell::Int:
      return IntegerCell(value, type, cell);
    case Cell::Real:
      return RealCell(value, type, cell);
    case Cell::Blob:
      return BlobCell(value, type, srsId, memory, cell);
    case Cell::Text:
      if (value.Type() == VT_UNKNOWN || value.IsArray()) return E_FIELD_VALUE;
      return TextCell(value.AsText(), memory, cell);
    default:
      return E_FIELD_VALUE;
  }
}

HRESULT FitValue(const Variant& value, FieldType type, Variant* fitted) {
  if (!fitted) return E_POINTER;
  // A shape stays the object that it is, with its reference; and what is not given stays so.
  if (value.Type() == VT_EMPTY || (type == FieldType::Geometry && query<IGeometry>(value.Object()))) {
    *fitted = value;
    return S_OK;
  }
  String memory;
  Cell cell;
  RETURN_IF_FAILED(VariantToCell(value, type, &memory, &cell));
  return CellToVariant(cell, type, fitted);
}

int CompareCells(const Cell& a, const Cell& b) {
  constexpr int kRanks[] = {0, 1, 1, 2, 3, 1};
  if (kRanks[a.kind] != kRanks[b.kind]) return kRanks[a.kind] - kRanks[b.kind];
  if (kRanks[a.kind] != 1) return a.View().compare(b.View());
  if (a.kind == Cell::Real) return b.kind == Cell::Real ? Order(a.r, b.r) : -CompareIntegerWithReal(b.i, a.r);
  return b.kind == Cell::Real ? CompareIntegerWithReal(a.i, b.r) : Order(a.i, b.i);
}

}  // namespace kelvo
