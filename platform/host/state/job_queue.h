#pragma once

#include "base/sqlite.h"
#include "host/configuration.h"

// Sees to it that a worker runs while jobs wait.
namespace kelvo {

path JobLockFolder(const HostConfiguration& host);
// Whoever holds the lock of this name is the state folder's job worker.
String JobWorkerLockName(const HostConfiguration& host);

// Jobs that wait or were begun.
int64_t CountOpenJobs(SqliteConnection& database);

// Starts the worker process unless one runs.
void SeeToJobWorker(const HostConfiguration& host);

}  // namespace kelvo
