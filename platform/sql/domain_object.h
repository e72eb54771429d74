#pragma once

#include "sql/fields.h"
#include "xml/value_object.h"

// A domain as a counted object.
namespace kelvo {

inline constexpr Guid kDomainClassId = "8E2D5B17-64C9-4F03-A7D8-1B93F0C6E452"_guid;

template <>
struct ValueTraits<CodedValue> {
  static const ValueType kType;
};

template <>
struct ValueTraits<Domain> {
  static constexpr Guid kIids[] = {"DF18FE0A-84BA-11D2-AB61-000000000000"_guid};
  static const ValueType kType;
};

// A domain of either kind where callers need an object; XML type "Domain".
using IDomain = IValueObject<Domain>;

}  // namespace kelvo
