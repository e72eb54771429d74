#pragma once

struct sqlite3_file;

// SQLite reads a large file three times as fast when it is mapped into memory. But touching a page that another program
// has cut off the file raises SIGBUS, which would end the process. Here such a page turns into zeros, the statement
// that met it fails, and its connection reads without the mapping from then on. Since mapping has its price, it
// is also kept from stray pages, and made to outlast the commits of others.
namespace kelvo {

// For a database that SQLite's own file system has just opened, with room for a pointer behind that system's own bytes.
void GuardMapping(sqlite3_file* file, const char* name);

// Whether this thread has met such a page since it last asked.
bool HasReadLostPage() noexcept;

}  // namespace kelvo
