#pragma once

#include <sqlite3.h>

#include <memory>
#include <string>

// The bare loops: what a program would do that knows its one table. They use the same libraries, and nothing of
// ours.
namespace bare {

using Statement = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)>;

// A connection with the settings of the store's own, and the functions that the triggers of a spatial index call.
class Database {
 public:
  explicit Database(const std::string& file);

  void Execute(const std::string& sql);
  Statement Prepare(const std::string& sql);
  // Throws unless SQLite's result is a success; gives it back.
  int Check(int result) const;

 private:
  std::unique_ptr<sqlite3, int (*)(sqlite3*)> m_connection{nullptr, sqlite3_close};
};

// Places in GeoPackage binary. A point has no envelope in its header, a polygon has one.
inline constexpr size_t kEnvelopeAt = 8, kPointAt = 13, kRingAt = 62;

}  // namespace bare
