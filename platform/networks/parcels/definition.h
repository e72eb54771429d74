#pragma once

#include "geodatabase/controllers.h"
#include "geodatabase/table_info.h"

// What the classes of a fabric look like.
namespace kelvo::parcels {

// E_NO_SUCH_FIELD or E_INVALIDARG, with a text, when the class lacks the shapes or a column of its role.
HRESULT CheckClass(const TableInfo& table, ClassRole role);

}  // namespace kelvo::parcels
