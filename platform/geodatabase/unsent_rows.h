#pragma once

#include <optional>

#include "geodatabase/types.h"

namespace kelvo {

class ITable;

// In the file of a replica: those of the rows that were added there and have not been sent. Nothing in any other file.
std::optional<IdSet> GetUnsentRows(ITable* table, const IdSet& rows);

}  // namespace kelvo
