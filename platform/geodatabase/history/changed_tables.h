#pragma once

#include "com/work.h"
#include "geodatabase/history/statements.h"
#include "geodatabase/schema/catalogue.h"

// What other programs have done to the tables themselves, held against the catalogue. The triggers tell what has become
// of a table: SQLite carries new names into them, and drops them with it. Functions throw.
namespace kelvo {

struct HistoryState;

namespace history {

struct ClassHistory;

// Renames follow into the catalogue, and a table that was written anew becomes the former one again
// (remade_tables.h). The store's catalogue is fresh afterwards.
void FollowChangedTables(HistoryState& state);

// The images take the type that a column has by now.
void ChangeImages(SqliteConnection& connection, const ClassHistory& history, std::string_view name);

// Undoes the work if it fails, and logs why.
void AttemptTable(SqliteConnection& connection, std::string_view table, const Work<void()>& work);

// What holds until then, and for good where it fails: a table that was written anew is for queries only and has no
// history, and without its global ids no attachments. The same catalogue when there is no such table.
CataloguePtr WithoutLostClaims(const CataloguePtr& catalogue);

}  // namespace history
}  // namespace kelvo
