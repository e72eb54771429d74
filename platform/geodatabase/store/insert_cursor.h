#pragma once

#include "geodatabase/cursor.h"

namespace kelvo {

class Table;

HRESULT OpenInsertCursor(Table& table, bool buffered, IInsertCursor** cursor);

}  // namespace kelvo
