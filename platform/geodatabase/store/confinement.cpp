#include "geodatabase/store/confinement.h"

#include <sqlite3.h>

#include "base/deadline.h"
#include "base/files.h"

namespace kelvo {
namespace {

// Pages that point to each other can make a small file an endless table. One reading of a sound file takes less than
// a step for each byte.
constexpr int64_t kStepsAlways = 1'000'000, kStepsPerByte = 20;
constexpr int kStepsPerLook = 100;

constexpr std::pair<int, bool> kSwitches[] = {{SQLITE_DBCONFIG_DEFENSIVE, true},
                                              {SQLITE_DBCONFIG_TRUSTED_SCHEMA, false},
                                              {SQLITE_DBCONFIG_ENABLE_TRIGGER, false},
                                              {SQLITE_DBCONFIG_ENABLE_VIEW, false}};

int HasRunOut(void* stepsLeft) { return (*static_cast<int64_t*>(stepsLeft) -= kStepsPerLook) < 0 || IsPastDeadline(); }

// A log is never read, since it can name any file for SQLite to delete; without it rows would be missing.
void RefuseLogs(const String& file) {
  for (const char* suffix : {"-wal", "-journal"}) {
    std::error_code absent;
    if (std::filesystem::file_size(file + suffix, absent) == 0 || absent) continue;
    Fail(E_DATABASE, "The geodatabase was copied while it was in use. Close it, then copy it again.");
  }
}

// SQLite sees that whole pages are missing, but reads the rest of a last one as zeros.
void RefusePartOfPage(SqliteConnection& connection, uint64_t fileSize) {
  const auto pageSize = connection.QueryValue<uint64_t>("PRAGMA page_size").value_or(1);
  if (fileSize % pageSize != 0) Fail(E_DATABASE, "The file is cut off, or no database.");
}

// SQLite unfolds a view before it refuses to run it, and that alone can take all memory. That of a replica file nobody
// reads here.
void RefuseViewsInCatalogue(SqliteConnection& connection) {
  const auto found = connection.QueryValue<int>(
      R"(SELECT 1 FROM sqlite_master WHERE lower(type) = 'view'
         AND (lower(name) GLOB 'gpkg_*' OR lower(name) GLOB 'kelvo_*') AND lower(name) <> 'kelvo_delta')");
  if (found) Fail(E_DATABASE, "The file has a view where a GeoPackage has a table.");
}

}  // namespace

void Confine(SqliteConnection& connection, const String& file, int64_t* stepsLeft) {
  RefuseLogs(file);
  const uint64_t size = FileSize(file);
  *stepsLeft = kStepsAlways + kStepsPerByte * static_cast<int64_t>(size);

  sqlite3* const handle = connection.Handle();
  sqlite3_progress_handler(handle, kStepsPerLook, HasRunOut, stepsLeft);
  for (const auto& [option, on] : kSwitches) {
    CheckSqlite(sqlite3_db_config(handle, option, int{on}, nullptr), handle);
  }
  CheckSqlite(sqlite3_drop_modules(handle, nullptr), handle);
  connection.Execute("PRAGMA cell_size_check = ON");
  RefuseViewsInCatalogue(connection);
  RefusePartOfPage(connection, size);
}

}  // namespace kelvo
