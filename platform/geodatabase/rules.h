#pragma once

#include "com/guid.h"
#include "geodatabase/types.h"

// Attribute rules: expressions that fill, refuse or judge rows.
namespace kelvo {

// Bits of AttributeRule::events.
inline constexpr int32_t kOnInsert = 1;
inline constexpr int32_t kOnUpdate = 2;
inline constexpr int32_t kOnDelete = 4;

// Calculations and constraints run with each edit that `events` names; a constraint that is false refuses the row
// with its message.
struct AttributeRule {
  int32_t id = 0;
  Guid guid;
  String name;
  RuleKind kind = RuleKind::Calculation;
  int32_t events = kOnInsert | kOnUpdate;
  int field = -1;        // the one that a calculation fills
  int32_t subtype = -1;  // -1: rows of every subtype
  String expression, message;
  int32_t severity = 0;
  bool enabled = true;

  friend bool operator==(const AttributeRule&, const AttributeRule&) = default;
};

// Whether a replica needs what the rule reads.
bool TravelsWith(const AttributeRule& rule, SyncDataOptions options);

}  // namespace kelvo
