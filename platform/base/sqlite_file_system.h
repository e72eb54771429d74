#pragma once

namespace kelvo {

// The name of a file system for sqlite3_open_v2 that differs from SQLite's own in three things: databases are guarded
// as sqlite_mapping.h tells, sorting heeds the thread's SortingLimit, and the last megabyte written to a statement
// journal stays in memory.
//
// That journal holds what a savepoint would restore. Once it has outgrown 64 KB it is a file until the transaction
// ends, and a loop with a savepoint for each row writes the same stretch of it again and again, which took a third of
// an edit's time. No crash recovery reads it. Keeping all of it in memory (temp_store) would have no bound.
const char* SqliteFileSystem();

}  // namespace kelvo
