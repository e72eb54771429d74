#pragma once

#include <optional>

#include "com/date.h"
#include "geodatabase/filter.h"

// What the history tells of single rows.
namespace kelvo {

class ITable;

// Of a row in conflict: when DEFAULT was last as both sides knew the row. That is the reconcile before, or a later post
// of the row. Nothing when it has no conflict.
std::optional<Moment> GetCommonMoment(ITable* table, int64_t objectId);

// Whether any version has ever had a row with this global id.
bool HasEverHad(ITable* table, const Guid& globalId);

// Rows of a class that stands for units, which got some when another row changed or went. What was split off that row,
// and what it can have been combined with, may lie anywhere; all others are its heirs only if they lie where it did.
struct UnitHeirs {
  IdSet all, parts, joined;
};

// Those that got some of the units `first` to `last` of this row, in whatever version.
UnitHeirs GetHeirs(ITable* table, int64_t objectId, int32_t first, int32_t last);

}  // namespace kelvo
