#pragma once

#include <vector>

#include "geodatabase/types.h"

// A relationship as one of its layers sees it.
namespace kelvo {

// A relationship of a layer as the map sees it. Both sides carry the id of the relationship class.
struct RelateInfo {
  int32_t id = -1;
  String name, className;
  // The lowest layer that shows the other side; -1 when none does.
  int32_t relatedId = -1;
  Role role = Role::Origin;
  Cardinality cardinality = Cardinality::OneToMany;
  bool composite = false;
  String keyField;
  // Likewise for the table of the relationship.
  int32_t tableId = -1;
  String keyFieldInTable;
};

template <>
struct ValueTraits<RelateInfo> {
  static constexpr Guid kIids[] = {"597FDA74-3CF8-47BF-B6D4-1EA0A1B0526F"_guid,
                                   "20B5E0D6-AAE7-4A84-8FBC-53104A4B8371"_guid};
  static constexpr Guid kClass = "B41D7A96-0C3E-4E58-92F7-D85A16C3E0B4"_guid;
  static const ValueType kType;
};
using IRelateInfo = IValueObject<RelateInfo>;

using RelateInfos = std::vector<ComPtr<IRelateInfo>>;
template <>
struct ValueTraits<RelateInfos> {
  static constexpr Guid kIids[] = {"CB5E939F-395F-482C-A703-ACD070551F80"_guid};
  static constexpr Guid kClass = "034FEC0E-F833-460F-A9C7-7C719074C1F3"_guid;
  static const ValueType kType;
};
using IRelateInfos = IValueObject<RelateInfos>;

}  // namespace kelvo
