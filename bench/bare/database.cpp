/*
 * Opens the connection for the bare loops, registers the functions that a spatial index's triggers
 * call, and turns SQLite's error codes into exceptions. The functions read the header of a
 * GeoPackage shape directly and expect one that is not null. Statements from Prepare must be gone
 * before their Database closes.
 */
#include "bare/database.h"

#include <cstring>
#include <stdexcept>

namespace bare {
namespace {

const unsigned char* Bytes(sqlite3_value* shape) {
  return static_cast<const unsigned char*>(sqlite3_value_blob(shape));
}

void IsEmpty(sqlite3_context* context, int, sqlite3_value** shape) {
  // Byte 3 holds the header's flags; this bit marks an empty shape.
  sqlite3_result_int(context, (Bytes(*shape)[3] & 0x10) != 0);
}

// An envelope runs least x, greatest x, least y, greatest y.
template <size_t kSide>
void Bound(sqlite3_context* context, int, sqlite3_value** shape) {
  const unsigned char* bytes = Bytes(*shape);
  const bool hasEnvelope = bytes[3] & 0x0E;
  double value = 0;
  // Without an envelope the shape is taken as a point, whose least and greatest values are the
  // same: sides 0 and 1 read x at 13, sides 2 and 3 read y at 21. With one, side 3 is at 8 + 24 =
  // 32.
  std::memcpy(&value, bytes + (hasEnvelope ? kEnvelopeAt + 8 * kSide : kPointAt + 8 * (kSide / 2)), sizeof value);
  sqlite3_result_double(context, value);
}

constexpr std::pair<const char*, void (*)(sqlite3_context*, int, sqlite3_value**)> kFunctions[] = {
    {"ST_IsEmpty", IsEmpty},
    {"ST_MinX", Bound<0>},
    {"ST_MaxX", Bound<1>},
    {"ST_MinY", Bound<2>},
    {"ST_MaxY", Bound<3>}};

}  // namespace

Database::Database(const std::string& file) {
  sqlite3* opened = nullptr;
  const int result = sqlite3_open_v2(file.c_str(), &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  // Taken over before the check, because SQLite usually hands out a connection even on failure; it
  // holds the message and has to be closed.
  m_connection.reset(opened);
  Check(result);
  for (const auto& [name, function] : kFunctions) {
    Check(sqlite3_create_function(opened, name, 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, nullptr, function, nullptr,
                                  nullptr));
  }
  Execute("PRAGMA synchronous = FULL; PRAGMA mmap_size = 2147418112; PRAGMA cache_size = -16000");
  // Or the triggers' journal would go to a file, which the store avoids too.
  Execute("PRAGMA temp_store = MEMORY");
}

void Database::Execute(const std::string& sql) {
  Check(sqlite3_exec(m_connection.get(), sql.c_str(), nullptr, nullptr, nullptr));
}

Statement Database::Prepare(const std::string& sql) {
  sqlite3_stmt* statement = nullptr;
  Check(sqlite3_prepare_v2(m_connection.get(), sql.c_str(), -1, &statement, nullptr));
  return {statement, sqlite3_finalize};
}

int Database::Check(int result) const {
  if (result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE) return result;
  throw std::runtime_error(sqlite3_errmsg(m_connection.get()));
}

}  // namespace bare
