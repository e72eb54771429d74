#pragma once

#include "base/sqlite.h"

namespace kelvo::schema {

// Fills an R-tree of SQLite anew from below, since its own inserts take most of the time that a new table takes. `sql`
// gives ids and stored shapes, and for a tree with times the first and the last; what has no place is left out.
void FillTree(SqliteConnection& connection, const String& tree, std::string_view sql);

}  // namespace kelvo::schema
