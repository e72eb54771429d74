/*
 * Finds whether the texts of a column can be whole numbers, fractions or only text. Add passes
 * over blanks, and the first value that counts as text settles the column for Type.
 */
#include "geodatabase/csv/number_survey.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace kelvo {

void NumberSurvey::Add(std::string_view text) {
  if (hasText || (text = Trim(text)).empty()) return;
  hasValues = true;
  // Postal codes and serial numbers would not survive as numbers.
  const std::string_view digits = text.substr(text[0] == '-');
  // 007 and -05 are text, 0 and 0.5 are numbers.
  const bool hasLeadingZero = digits.size() > 1 && digits[0] == '0' && digits[1] >= '0' && digits[1] <= '9';
  double number = NAN;
  if (hasLeadingZero) {
    hasText = true;
  } else if (const std::optional<int64_t> integer = ParseInteger(text)) {
    number = static_cast<double>(*integer);
    // From 2^53 on a double skips whole numbers, so Type does not mix these with fractions.
    hasLongIntegers |= std::abs(number) >= 0x1p53;
    // That of a telephone. Coordinates have a plus and fractions.
    hasText = text[0] == '+';
  } else {
    number = ParseNumber(text).value_or(NAN);
    hasFractions = true;
    hasText = !std::isfinite(number) || digits.find_first_of(".eE") == digits.npos;
  }
  // NaN compares false, so with it as the second argument the old bound stays.
  least = std::min(least, number);
  most = std::max(most, number);
}

FieldType NumberSurvey::Type() const {
  if (!hasValues || hasText || (hasFractions && hasLongIntegers)) return FieldType::String;
  return hasFractions ? FieldType::Double : FieldType::BigInteger;
}

}  // namespace kelvo
