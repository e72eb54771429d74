#pragma once

#include "geodatabase/store/table_object.h"

namespace kelvo::history {

// Throws for null and for a table that is not one of a geodatabase.
Table& OwnTable(ITable* table);

// A file without versions is DEFAULT alone. Throws E_NO_SUCH_VERSION.
int64_t BranchNamed(Store& store, std::string_view version);

}  // namespace kelvo::history
