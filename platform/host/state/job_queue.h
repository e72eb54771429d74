#pragma once

#include "base/sqlite.h"
#include "host/configuration.h"

// Sees to it that a worker runs while jobs wait.
namespace kelvo {

// Whoever holds the lock of this name is the state folder's job worker.
String JobWorkerLockName(const HostConfiguration& host);

// Jobs that wait or were begun.
HRESULT CountOpenJobs(SqliteConnection& database, int64_t* count);

// Starts the worker process unless one runs.
HRESULT SeeToJobWorker(const HostConfiguration& host);

}  // namespace kelvo
