#pragma once

#include "base/sqlite.h"
#include "com/work.h"

// Long work on the rows of a table that lets other programs write in between. Functions throw.
namespace kelvo::history {

inline constexpr int64_t kRowsOfPortion = 20'000;

// Calls `work` with the first and the last id of each portion. Each is a transaction of its own, followed by a pause as
// long as itself, since who waits for the lock looks for it only now and then. Inside a transaction it is one portion.
void ForEachPortion(SqliteConnection& connection, std::string_view table, std::string_view key,
                    const Work<void(int64_t first, int64_t last)>& work);

}  // namespace kelvo::history
