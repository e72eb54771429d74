#pragma once

#include "geodatabase/history/statements.h"
#include "geodatabase/schema/catalogue.h"

// What other programs have done to the tables themselves, held against the catalogue. The triggers tell what has become
// of a table: SQLite carries new names into them, and drops them with it. Functions throw.
namespace kelvo {

struct HistoryState;

namespace history {

// Renames follow into the catalogue, and a table that was written anew gets back what its rows are known by: its key,
// under its name, and its global ids. The store's catalogue is fresh afterwards.
void FollowChangedTables(HistoryState& state);

// What holds until then: a table that was written anew has no history, and without its global ids no attachments. The
// same catalogue when there is no such table.
CataloguePtr WithoutLostClaims(const CataloguePtr& catalogue);

}  // namespace history
}  // namespace kelvo
