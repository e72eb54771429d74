/*
 * Converts a Variant to another type, by way of a few plain C++ values. ToNumber, ToInteger and
 * ToText read the source; the ChangeTo functions check the range and store the result, and
 * ChangeType picks one of them from a table. AsInteger, AsNumber and AsText use the same readers
 * without the table.
 */
#include <cmath>
#include <limits>
#include <utility>

#include "com/value_text.h"
#include "com/variant.h"

namespace kelvo {

namespace {

// VT_NULL, arrays and objects fail; VT_EMPTY passes because Number() gives 0 for it.
HRESULT ToNumber(const Variant& value, double* number) {
  if (value.IsText()) {
    const std::optional<double> parsed = ParseNumber(value.Text());
    if (!parsed) return DISP_E_TYPEMISMATCH;
    *number = *parsed;
  } else if (value.Type() == VT_DATE) {
    *number = value.DateValue();
  } else if (value.Type() == VT_BOOL) {
    *number = value.Boolean();
  } else if (value.IsDouble() || value.IsInteger() || value.Type() == VT_EMPTY) {
    *number = value.Number();
  } else {
    return DISP_E_TYPEMISMATCH;
  }
  return S_OK;
}

HRESULT ToInteger(const Variant& value, int64_t* integer) {
  // Integers and whole-number texts skip the double, which would round 9007199254740993 to an even
  // neighbour. For other types Text() is empty and does not parse, so they go on to ToNumber.
  const std::optional<int64_t> exact = value.IsInteger() ? value.Integer() : ParseInteger(value.Text());
  if (exact) {
    *integer = *exact;
    return S_OK;
  }
  double number;
  RETURN_IF_FAILED(ToNumber(value, &number));
  const double rounded = std::nearbyint(number);
  // A text must be a whole number, a double need not be: "12.0" gives 12 and "1.5" fails, while
  // the double 1.5 is rounded to 2. Halves go to the even neighbour in the default rounding mode,
  // so 2.5 also gives 2.
  if (value.IsText() && rounded != number) return DISP_E_TYPEMISMATCH;
  // A text that came by way of a double has lost digits from 2^53 on.
  const bool fits = value.IsText() ? std::fabs(rounded) < 0x1p53 : rounded >= -0x1p63 && rounded < 0x1p63;
  // The upper limit is exclusive because 2^63 is one more than int64_t holds. A NaN held as a
  // double fails every comparison and ends here, before the cast.
  if (!fits) return DISP_E_OVERFLOW;
  *integer = static_cast<int64_t>(rounded);
  return S_OK;
}

template <class T>
HRESULT ChangeToInteger(const Variant& value, Variant* result) {
  int64_t integer;
  RETURN_IF_FAILED(ToInteger(value, &integer));
  // For VT_UI1, 255 passes, while 256 and -1 overflow.
  if (!std::in_range<T>(integer)) return DISP_E_OVERFLOW;
  *result = static_cast<T>(integer);
  return S_OK;
}

template <class T>
HRESULT ChangeToFloating(const Variant& value, Variant* result) {
  double number;
  RETURN_IF_FAILED(ToNumber(value, &number));
  static_assert(std::numeric_limits<T>::is_iec559);
  const auto narrowed = static_cast<T>(number);
  // 1e300 becomes infinity as a float and is refused; a source that was infinite already is kept.
  // Lost digits are no failure.
  if (std::isinf(narrowed) && !std::isinf(number)) return DISP_E_OVERFLOW;
  *result = narrowed;
  return S_OK;
}

HRESULT ChangeToBoolean(const Variant& value, Variant* result) {
  const std::string_view word = Trim(value.Text());
  // "true" starts as 1 and "false" stays 0; everything else goes through ToNumber, so "2" is true
  // and an empty text fails.
  double number = EqualAsciiNoCase(word, "true");
  if (number == 0 && !EqualAsciiNoCase(word, "false")) RETURN_IF_FAILED(ToNumber(value, &number));
  if (std::isnan(number)) return DISP_E_TYPEMISMATCH;
  *result = number != 0;
  return S_OK;
}

HRESULT ChangeToDate(const Variant& value, Variant* result) {
  Date date;
  if (value.IsText()) {
    const std::optional<DateParts> parts = ParseDateParts(Trim(value.Text()));
    if (!parts) return DISP_E_TYPEMISMATCH;
    // Takes the offset out of the local time: 12:00 with offsetMinutes 120 becomes 10:00.
    date = ToDate(parts->local - parts->offsetMinutes * kMillisecondsPerMinute);
  } else {
    RETURN_IF_FAILED(ToNumber(value, &date));
  }
  // The fields are not used; ToCalendar serves as the range check for both branches.
  if (Calendar fields; !ToCalendar(date, &fields)) return DISP_E_OVERFLOW;
  *result = Variant::FromDate(date);
  return S_OK;
}

// A VT_R4 is narrowed back to float before it is written, or 0.1f would show the extra digits of
// its double, 0.10000000149011612.
HRESULT ToText(const Variant& value, String* text) {
  if (value.IsText() || value.Type() == VT_EMPTY) {
    *text = value.Text();
  } else if (value.IsInteger()) {
    *text = std::to_string(value.Integer());
  } else if (value.IsDouble()) {
    *text = value.Type() == VT_R4 ? NumberText(static_cast<float>(value.Number())) : NumberText(value.Number());
  } else if (value.Type() == VT_BOOL) {
    *text = value.Boolean() ? "true" : "false";
  } else if (value.Type() == VT_DATE) {
    *text = DateText(value.DateValue());
    if (text->empty()) return DISP_E_OVERFLOW;
  } else {
    return DISP_E_TYPEMISMATCH;
  }
  return S_OK;
}

HRESULT ChangeToText(const Variant& value, Variant* result) {
  String text;
  RETURN_IF_FAILED(ToText(value, &text));
  *result = std::move(text);
  return S_OK;
}

// `value` and `*result` may be the same variant, so a conversion must finish reading before it
// stores. Storing last also leaves the result unchanged on failure.
struct Conversion {
  VARTYPE type;
  HRESULT (*change)(const Variant& value, Variant* result);
};

constexpr Conversion kConversions[] = {
    {VT_I4, ChangeToInteger<int32_t>}, {VT_I8, ChangeToInteger<int64_t>}, {VT_R8, ChangeToFloating<double>},
    {VT_BSTR, ChangeToText},           {VT_DATE, ChangeToDate},           {VT_BOOL, ChangeToBoolean},
    {VT_I2, ChangeToInteger<int16_t>}, {VT_R4, ChangeToFloating<float>},  {VT_UI1, ChangeToInteger<uint8_t>},
};

}  // namespace

HRESULT Variant::ChangeType(VARTYPE type, Variant* result) const noexcept {
  if (!result) return E_POINTER;
  if (type == VT_DISPATCH) type = VT_UNKNOWN;
  // Comes before the table, so VT_NULL, arrays and objects can be copied as their own type
  // although no conversion produces them.
  if (type == m_type || type == VT_VARIANT) {
    *result = *this;
    return S_OK;
  }
  if (type == VT_UNKNOWN) return E_NOINTERFACE;
  for (const Conversion& conversion : kConversions) {
    // Guarded, since making a text may throw and this function is noexcept.
    if (conversion.type == type) return Guarded([&] { return conversion.change(*this, result); });
  }
  return DISP_E_TYPEMISMATCH;
}

std::optional<int64_t> Variant::AsInteger() const noexcept {
  int64_t integer;
  return Succeeded(ToInteger(*this, &integer)) ? std::optional(integer) : std::nullopt;
}

std::optional<double> Variant::AsNumber() const noexcept {
  double number;
  return Succeeded(ToNumber(*this, &number)) ? std::optional(number) : std::nullopt;
}

String Variant::AsText() const {
  String text;
  // A value without a text form, such as VT_NULL or an array, gives an empty text.
  Ignore(ToText(*this, &text));
  return text;
}

}  // namespace kelvo
