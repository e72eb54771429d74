#pragma once

#include "geodatabase/cursor.h"

// The cursor for many new rows.
namespace kelvo {

class Table;

ComPtr<IInsertCursor> OpenInsertCursor(Table& table, bool buffered);

}  // namespace kelvo
