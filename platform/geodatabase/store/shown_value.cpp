/*
 * Tells whether a given value is no more than the stored cell as a reader may have been shown it,
 * so that what rounding, float width, decimal scale or escaping took away does not count as a
 * difference. IRow::Shows settles nulls first, then picks one comparison by the kind of the cell
 * and the type of the field. The comparisons keep no state.
 */
#include <cmath>

#include "base/markup.h"
#include "base/text.h"
#include "base/text_limits.h"
#include "geodatabase/cursor.h"
#include "json/spelling.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

// A browser rounds large whole numbers, and sends back 123456789012345680 for 123456789012345678.
bool ShowsWhole(int64_t stored, const Variant& value) {
  // Both sides meet as doubles, so neighbours above 2^53 can match: a stored 9007199254740993 is
  // shown by 9007199254740992.0.
  if (value.IsDouble()) return value.Number() == static_cast<double>(stored);
  if (!value.IsInteger()) return value.Type() == VT_BOOL && stored == value.Boolean();
  return value.Integer() == stored || ParseInteger(NumberText(static_cast<double>(stored))) == value.Integer();
}

bool ShowsReal(double stored, const Variant& value, int32_t scale) {
  if (!value.IsDouble() && !value.IsInteger()) return false;
  // A VT_R4 has fewer digits than the stored double, so both are narrowed first: a stored 0.1
  // would never equal 0.1f otherwise.
  if (value.Type() == VT_R4) return static_cast<float>(stored) == static_cast<float>(value.Number());
  if (value.Number() == stored) return true;
  char digits[kLongestNumber];
  return scale > 0 && ParseNumber({digits, SpellNumber(digits, stored, scale)}) == value.Number();
}

// JSON and XML replace what they cannot carry, and a layer may make markup harmless.
bool ShowsText(std::string_view stored, std::string_view value) {
  return stored == value || ValidText(stored) == value || CarriableText(stored) == value ||
         (!IsSafeText(stored) && EncodeMarkup(stored) == value);
}

bool ShowsDate(const Cell& stored, const Variant& value, FieldType type) {
  // Also one beyond the calendar, which no edit could write.
  if (stored.kind == Cell::Date && value.Type() == VT_DATE) return stored.i == ToMoment(value.DateValue());
  // The stored cell goes out to a variant and back, so that both sides have passed the same
  // conversion before they are compared. If one of them cannot be converted, the value does not
  // count as shown.
  const std::optional<Variant> shown = TryCellToVariant(stored, type);
  if (!shown) return false;
  String ofStored, ofValue;
  const std::optional<Cell> a = VariantToCell(*shown, type, &ofStored), b = VariantToCell(value, type, &ofValue);
  return a && b && CompareCells(*a, *b) == 0;
}

}  // namespace

bool IRow::Shows(int field, const Variant& value) const {
  const Cell& stored = GetCell(field);
  const Field& shown = GetFields()[field];
  if (stored.IsNull() || value.IsNothing()) return stored.IsNull() && value.IsNothing();
  // Must stay ahead of the date check: two texts are compared as texts even in a date field.
  if (stored.kind == Cell::Text && value.IsText()) return ShowsText(stored.View(), value.Text());
  if (IsDateType(shown.type)) return ShowsDate(stored, value, shown.type);
  if (stored.kind == Cell::Int) return ShowsWhole(stored.i, value);
  return stored.kind == Cell::Real && ShowsReal(stored.r, value, shown.scale);
}

}  // namespace kelvo
