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

// In the table's version: all states of the rows that met the filter at any time, by object id and then in their order.
// A row that is as it was when the history began has none. E_HISTORY_MISSING for a class without history.
std::vector<PastState> ReadRowHistories(ITable* table, const QueryFilter& filter);

}  // namespace kelvo
