#pragma once

#include "base/files.h"
#include "base/sqlite.h"
#include "base/time.h"
#include "com/date.h"

// The databases in the state folder, which all processes of a host share.
namespace kelvo {

struct HostConfiguration;

// Jobs, uploads, webhook messages, and what clients know of the data.
path HostDatabaseFile(const HostConfiguration& host);
// Cached answers; losing it loses nothing.
path CacheDatabaseFile(const HostConfiguration& host);

// The calling thread's connection, good until the thread asks for another file of that kind. A missing file is made.
SqliteConnection& OpenHostDatabase(const path& file);
SqliteConnection& OpenCacheDatabase(const path& file);

// The host of the running request; E_UNEXPECTED outside of one.
const HostConfiguration& CurrentHost();

// 32 hexadecimal digits that nobody can guess.
String NewRandomId();

}  // namespace kelvo
