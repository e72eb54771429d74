#pragma once

#include <optional>
#include <string_view>

#include "sql/date_zone.h"
#include "sql/fields.h"

// Between cells, variants and the types of fields.
namespace kelvo {

struct ISpatialReference;

// A cell as the Variant of its field's type (VariantTypeOf); a null cell gives VT_NULL. `reference` is that of a shape.
// E_FIELD_VALUE when the cell is no value of that type, E_INVALID_GEOMETRY for a malformed shape; with Try none.
Variant CellToVariant(const Cell& cell, FieldType type, ISpatialReference* reference = nullptr);
// Of a loose field what does not fit is given as it is.
Variant CellToVariant(const Cell& cell, const Field& field, ISpatialReference* reference = nullptr);
std::optional<Variant> TryCellToVariant(const Cell& cell, FieldType type, ISpatialReference* reference = nullptr);

// A value as the cell that such a field stores; VT_EMPTY and VT_NULL give a null cell. Bytes of the cell lie in
// `memory`, which must stay where it is. Numbers and texts are converted where nothing is lost (dates from milliseconds
// since 1970 or ISO texts, GUIDs from any form, blobs from Base64); what does not fit gives none. Lengths and domains
// are not checked. A shape is written as it is, without its reference.
std::optional<Cell> VariantToCell(const Variant& value, FieldType type, String* memory);

// The value as the Variant of that field type, by the rules of the two above.
std::optional<Variant> FitValue(const Variant& value, FieldType type);

// 0.1 for 0.10000000149011612, as programs write it that hold 32-bit numbers. Any other number keeps its digits.
double ShortenedSingle(double number);
// As a column of real numbers holds it: one that no double has stays whole.
Cell RealCellOf(int64_t whole);

// Below, at or above 0. Null comes first, then numbers and dates by value, then texts and blobs byte by byte.
int CompareCells(const Cell& a, const Cell& b);

// The text of a date column: "2020-05-01", then perhaps "T" or a blank and "13:45", ":00", ".250" and an offset, by
// which it is moved to the zone of the stored dates. No allocation: this is on the hot road.
bool ParseStoredDate(std::string_view text, Moment* moment, const DateZone* dates = nullptr);

// "2020-05-01T13:45:00.000Z", the one form that we write: such texts sort as their moments do.
class StoredDateText {
 public:
  explicit StoredDateText(Moment moment);
  std::string_view View() const { return {m_text, sizeof m_text}; }

 private:
  char m_text[24];
};

}  // namespace kelvo
