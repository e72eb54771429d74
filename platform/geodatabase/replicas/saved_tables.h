#pragma once

#include <deque>

#include "geodatabase/replicas/scope.h"

// Other programs save a whole table of a replica file over itself, or drop it. The triggers go with the old one, which
// tells, and columns may have got other names or be missing. Such a table gets back what it needs with the next upload,
// and goes up whole.
namespace kelvo::replicas {

// From then on the file's kelvo_delta is a view, whose script first mends these tables. The tables have their triggers.
void MendSavedTables(SqliteConnection& connection, const std::deque<Share>& shares);

}  // namespace kelvo::replicas
