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

// Of a class whose rows stand for units: those that got some of the units `first` to `last` when this one changed or
// went, in the table's version. What it was divided into, and what it was combined with, is among them. Those that had
// others before go to `grown` too.
IdSet GetHeirs(ITable* table, int64_t objectId, int32_t first, int32_t last, IdSet* grown);

}  // namespace kelvo
