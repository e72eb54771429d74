#pragma once

#include "sql/tree/values.h"

namespace kelvo::sql {

// The value of a tree for one row, as a cell of its type. Bytes lie in the row, the tree, the environment's user or the
// scratch. Throws HResultError.
Cell Evaluate(const Node& root, const Cell* row, SqlEnvironment& environment, Scratch& scratch);

}  // namespace kelvo::sql
