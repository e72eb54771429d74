#pragma once

#include "geodatabase/cursor.h"

// The cursor for many new rows.
namespace kelvo {

class Table;

HRESULT OpenInsertCursor(Table& table, bool buffered, IInsertCursor** cursor);

}  // namespace kelvo
