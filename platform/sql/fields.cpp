/*
 * Ties each field type to its cell kind and variant type through one table, finds columns by name
 * or type, and makes fallback values for fields. VariantTypeOf, CellKindOf and IsDateType all go
 * through RepresentationOf, and BasicDefault takes its conversion target from there, so a row of
 * the table governs them together.
 */
#include "sql/fields.h"

#include "base/enum_values.h"
#include "base/text.h"
#include "base/time.h"
#include "com/stream.h"

namespace kelvo {

namespace {

struct Representation {
  Cell::Kind cell;
  VARTYPE variant;
};

// By the code of the field type.
constexpr Representation kRepresentations[] = {
    {Cell::Int, VT_I2},        // SmallInteger
    {Cell::Int, VT_I4},        // Integer
    {Cell::Real, VT_R4},       // Single
    {Cell::Real, VT_R8},       // Double
    {Cell::Text, VT_BSTR},     // String
    {Cell::Date, VT_DATE},     // Date
    {Cell::Int, VT_I8},        // OID
    {Cell::Blob, VT_UNKNOWN},  // Geometry
    {Cell::Blob, VT_UNKNOWN},  // Blob
    {Cell::Blob, VT_UNKNOWN},  // Raster
    {Cell::Text, VT_BSTR},     // GUID
    {Cell::Text, VT_BSTR},     // GlobalID
    {Cell::Text, VT_BSTR},     // XML
    {Cell::Int, VT_I8},        // BigInteger
    {Cell::Text, VT_DATE},     // DateOnly
    {Cell::Text, VT_DATE},     // TimeOnly
    {Cell::Text, VT_UNKNOWN},  // TimestampOffset
};
// Only the number of rows is checked, not their order, so a new type needs its row at the index of
// its code.
static_assert(std::size(kRepresentations) == ValueCount<FieldType>());

Representation RepresentationOf(FieldType type) {
  // A negative code becomes a huge size_t, so one comparison catches codes off both ends; they
  // give Cell::Null and VT_EMPTY.
  const auto code = static_cast<size_t>(type);
  return code < std::size(kRepresentations) ? kRepresentations[code] : Representation{Cell::Null, VT_EMPTY};
}

// An exact match anywhere wins over an earlier one that differs in case: among "NAME", "name" the
// text "name" gives 1, "Name" gives 0.
int FindWhole(const Fields& fields, std::string_view name) {
  for (int i = 0; i < fields.Count(); ++i) {
    if (fields[i].name == name) return i;
  }
  for (int i = 0; i < fields.Count(); ++i) {
    if (EqualNoCase(fields[i].name, name)) return i;
  }
  return -1;
}

}  // namespace

int Fields::Find(std::string_view name) const {
  const int whole = FindWhole(*this, name);
  const size_t dot = name.rfind('.');
  // Only the part after the last dot is tried, so "main.roads.ID" falls back to "ID".
  return whole >= 0 || dot == name.npos ? whole : FindWhole(*this, name.substr(dot + 1));
}

int Fields::FindType(FieldType type) const {
  for (int i = 0; i < Count(); ++i) {
    if (m_fields[i].type == type) return i;
  }
  return -1;
}

VARTYPE VariantTypeOf(FieldType type) { return RepresentationOf(type).variant; }

// TimestampOffset is held as VT_UNKNOWN, so the variant type alone would miss it.
bool IsDateType(FieldType type) { return VariantTypeOf(type) == VT_DATE || type == FieldType::TimestampOffset; }

Cell::Kind CellKindOf(FieldType type) { return RepresentationOf(type).cell; }

Variant BasicDefault(FieldType type) {
  switch (type) {
    case FieldType::GUID:
      return GuidText(kNullGuid);
    case FieldType::GlobalID:
      // Each call makes another GUID, so a result must not be reused for several rows.
      return GuidText(NewGuid());
    case FieldType::Geometry:
      return Variant::Null();
    case FieldType::Blob:
    case FieldType::Raster:
      return CreateMemoryStream();
    case FieldType::TimestampOffset: {
      ComPtr<ITimestampOffset> origin;
      return Succeeded(CreateTimestampOffset(0, 0, origin.Out())) ? Variant(origin) : Variant::Null();
    }
    default: {
      Variant zero;
      // The other types start from an empty Variant converted to their own type; a failed
      // conversion gives null.
      return Succeeded(Variant().ChangeType(VariantTypeOf(type), &zero)) ? zero : Variant::Null();
    }
  }
}

}  // namespace kelvo
