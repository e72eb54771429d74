#pragma once

#include "base/sqlite.h"

namespace kelvo::schema {

// Fills an empty R-tree of SQLite from below, since its own inserts take most of the time that a new table takes. `sql`
// gives ids and stored shapes; those without a place are left out.
void FillTree(SqliteConnection& connection, const String& tree, std::string_view sql);

}  // namespace kelvo::schema
