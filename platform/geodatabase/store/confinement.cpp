#include "geodatabase/store/confinement.h"

#include <sqlite3.h>

#include "base/deadline.h"
#include "base/files.h"
#include "com/error_info.h"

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
HRESULT RefuseLogs(const String& file) {
  for (const char* suffix : {"-wal", "-journal"}) {
    std::error_code absent;
    if (std::filesystem::file_size(file + suffix, absent) == 0 || absent) continue;
    return Refuse(E_DATABASE, "The geodatabase was copied while it was in use. Close it, then copy it again.");
  }
  return S_OK;
}

// SQLite sees that whole pages are missing, but reads the rest of a last one as zeros.
HRESULT RefusePartOfPage(SqliteConnection& connection, uint64_t fileSize) {
  uint64_t pageSize = 1;
  RETURN_IF_FAILED(connection.QueryValue("PRAGMA page_size", &pageSize));
  return fileSize % pageSize == 0 ? S_OK : Refuse(E_DATABASE, "The file is cut off, or no database.");
}

// SQLite unfolds a view before it refuses to run it, and that alone can take all memory.
HRESULT RefuseViewsInCatalogue(SqliteConnection& connection) {
  int found = 0;
  RETURN_IF_FAILED(connection.QueryValue(
      R"(SELECT 1 FROM sqlite_master WHERE lower(type) = 'view'
         AND (lower(name) GLOB 'gpkg_*' OR lower(name) GLOB 'kelvo_*'))",
      &found));
  return found ? Refuse(E_DATABASE, "The file has a view where a GeoPackage has a table.") : S_OK;
}

}  // namespace

HRESULT Confine(SqliteConnection& connection, const String& file, int64_t* stepsLeft) {
  RETURN_IF_FAILED(RefuseLogs(file));
  const uint64_t size = FileSize(file);
  *stepsLeft = kStepsAlways + kStepsPerByte * static_cast<int64_t>(size);

  sqlite3* const handle = connection.Handle();
  sqlite3_progress_handler(handle, kStepsPerLook, HasRunOut, stepsLeft);
  for (const auto& [option, on] : kSwitches) {
    RETURN_IF_FAILED(SqliteResult(sqlite3_db_config(handle, option, int{on}, nullptr), handle));
  }
  RETURN_IF_FAILED(SqliteResult(sqlite3_drop_modules(handle, nullptr), handle));
  RETURN_IF_FAILED(connection.Execute("PRAGMA cell_size_check = ON"));
  RETURN_IF_FAILED(RefuseViewsInCatalogue(connection));
  return RefusePartOfPage(connection, size);
}

}  // namespace kelvo
