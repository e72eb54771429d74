#pragma once

#include "geodatabase/controllers.h"
#include "geodatabase/table_info.h"

// What the classes of a fabric look like.
namespace kelvo::parcels {

// Throws E_NO_SUCH_FIELD or E_INVALIDARG when the class lacks the shapes or a column of its role.
void CheckClass(const TableInfo& table, ClassRole role);

}  // namespace kelvo::parcels
