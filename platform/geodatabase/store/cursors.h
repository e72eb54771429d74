#pragma once

#include "geodatabase/cursor.h"
#include "geodatabase/store/row_values.h"
#include "geodatabase/store/sql_text.h"

// The kinds of cursor behind a search.
namespace kelvo {

class Table;

// A SELECT whose first columns are those of the layout.
struct RowQuery {
  RowLayoutPtr layout;
  SqlText sql;
  int idColumn = -1;
  // Of the stored dates.
  DateZonePtr dates{};
};

// Keeps its statement open and refills one row object.
HRESULT OpenRunningCursor(Table& table, RowQuery query, ICursor** cursor);
// Reads all rows at once.
HRESULT OpenCopiedCursor(Table& table, RowQuery query, ICursor** cursor);
// Fetches each row when it is asked for, and passes over those that are gone. The id is the last parameter of `query`,
// and not yet bound.
HRESULT OpenIdCursor(Table& table, RowQuery query, std::vector<int64_t> ids, bool forUpdate, ICursor** cursor);

}  // namespace kelvo
