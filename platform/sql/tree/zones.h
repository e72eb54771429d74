#pragma once

#include "sql/tree/node.h"

namespace kelvo::sql {

// A copy of the tree for dates that are stored in that zone; see sql/expression.h.
NodePtr InZone(const Node& root, const DateZonePtr& dates, const Field* target);

}  // namespace kelvo::sql
