#pragma once

#include "geodatabase/store/table_object.h"

namespace kelvo::history {

// Throws for null and for a table that is not one of a geodatabase.
Table& OwnTable(ITable* table);

}  // namespace kelvo::history
