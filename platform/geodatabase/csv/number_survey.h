#pragma once

#include <string_view>

#include "sql/fields.h"

namespace kelvo {

// Which numbers a column has held so far, if it has held nothing else.
struct NumberSurvey {
  bool hasValues = false, hasFractions = false, hasLongIntegers = false, hasText = false;
  double least = 0, most = 0;

  void Add(std::string_view text);
  // BigInteger, Double or String.
  FieldType Type() const;
};

}  // namespace kelvo
