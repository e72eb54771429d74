#pragma once

#include <vector>

#include "geodatabase/table.h"

// How rows came to be as they are, for those who must know what stood in a place before.
namespace kelvo {

// One of the states in which a row has stood.
struct PastState {
  int64_t objectId = 0;
  Moment from = 0;
  // It was deleted then, and the values are its last.
  bool isDeleted = false;
  // To be read only. Its id is not that of the row.
  ComPtr<IRow> row;
};

// Both see the table's version, and no row that is as it was when the history began. E_HISTORY_MISSING for a class
// without history.

// Those that met the filter at any time.
IdSet GetRowsThatMet(ITable* table, const QueryFilter& filter);
// All states of these rows, by object id and then in their order.
std::vector<PastState> ReadRowHistories(ITable* table, const IdSet& rows);

}  // namespace kelvo
