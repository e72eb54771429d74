#pragma once

#include "geodatabase/cursor.h"
#include "geodatabase/store/row_values.h"
#include "geodatabase/store/sql_text.h"

// The kinds of cursor behind a search.
namespace kelvo {

class ITable;

// A SELECT whose first columns are those of the layout.
struct RowQuery {
  RowLayoutPtr layout;
  SqlText sql;
  int idColumn = -1;
  // Of the stored dates.
  DateZonePtr dates{};
};

// Keeps its statement open and refills one row object.
ComPtr<ICursor> OpenRunningCursor(ITable& table, RowQuery query);
// Reads all rows at once.
ComPtr<ICursor> OpenCopiedCursor(ITable& table, RowQuery query);
// Fetches each row when it is asked for, and passes over those that are gone. The id is the last parameter of `query`,
// and not yet bound.
ComPtr<ICursor> OpenIdCursor(ITable& table, RowQuery query, std::vector<int64_t> ids, bool forUpdate);

}  // namespace kelvo
