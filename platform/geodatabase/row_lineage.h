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

// The rows that the table's version added after `since` together with a change of this one: what came of dividing it is
// among them.
IdSet GetRowsAddedWith(ITable* table, int64_t objectId, Moment since);

}  // namespace kelvo
