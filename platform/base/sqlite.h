#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

#include "base/quoting.h"
#include "com/hresult.h"

struct sqlite3;
struct sqlite3_stmt;

// A thin layer over SQLite: connections, statements and transactions.
namespace kelvo {

// Throws SQLite's failures, with its words: E_DATA_LOCKED (busy, locked), E_FIELD_VALUE (a constraint), E_ABORT
// (interrupted), E_OUTOFMEMORY, E_INVALID_SQL (SQLITE_FORMAT) or E_DATABASE. `database` may be null.
void CheckSqlite(int result, sqlite3* database);

// By its first bytes. Never open a database as a plain file to find out: closing that would drop the locks of every
// connection that this process has to it.
bool IsSqliteFile(std::string_view file);

// How many bytes must stay free on the disk so that the log beside a database can be emptied into it. That may take as
// many as the log has, after one more edit.
uint64_t RoomForLog(std::string_view file);

// Bytes to be bound as a blob; a plain text is bound as text.
struct SqliteBlob {
  std::string_view bytes;
};

// As SQLite numbers them.
enum class SqliteType { integer = 1, number = 2, text = 3, blob = 4, null = 5 };

class SqliteConnection;

class SqliteStatement {
 public:
  SqliteStatement() = default;
  // Compiled, with the values bound.
  template <class... Values>
  SqliteStatement(SqliteConnection& connection, std::string_view sql, const Values&... values);
  // Takes the handle over.
  explicit SqliteStatement(sqlite3_stmt* handle) noexcept : m_handle(handle) {}
  SqliteStatement(SqliteStatement&& other) noexcept : m_handle(std::exchange(other.m_handle, nullptr)) {}
  SqliteStatement& operator=(SqliteStatement&& other) noexcept {
    std::swap(m_handle, other.m_handle);
    return *this;
  }
  ~SqliteStatement();

  sqlite3_stmt* Handle() const noexcept { return m_handle; }
  explicit operator bool() const noexcept { return m_handle != nullptr; }

  // Resets the statement and binds copies of the values to the parameters from 1 on.
  template <class... Values>
  void Bind(const Values&... values) {
    Reset();
    [[maybe_unused]] int parameter = 0;
    (BindAt(++parameter, values), ...);
  }

  // Integers, enums, doubles, texts, SqliteBlob, nullptr, and optionals of these.
  template <class T>
    requires std::integral<T> || std::is_enum_v<T>
  void BindAt(int parameter, T value) {
    BindInteger(parameter, static_cast<int64_t>(value));
  }
  void BindAt(int parameter, double value);
  void BindAt(int parameter, std::string_view text);
  void BindAt(int parameter, SqliteBlob blob);
  void BindAt(int parameter, std::nullptr_t);
  template <class T>
  void BindAt(int parameter, const std::optional<T>& value) {
    value ? BindAt(parameter, *value) : BindAt(parameter, nullptr);
  }

  // The next row; false at the end.
  bool Next();
  // Binds, steps to the end and resets: for statements that give no rows. Without values the bindings stay.
  template <class... Values>
  void Run(const Values&... values) {
    Bind(values...);
    StepToEnd();
  }
  // Ends the reading, and with it the statement's hold on the file; bindings stay.
  void Reset() noexcept;

  // Columns count from 0; NULL reads as 0 or empty. Views last until the next step.
  int ColumnCount() const noexcept;
  SqliteType Type(int column) const noexcept;
  bool IsNull(int column) const noexcept { return Type(column) == SqliteType::null; }
  int64_t Integer(int column) const noexcept;
  int32_t Integer32(int column) const noexcept { return static_cast<int32_t>(Integer(column)); }
  double Number(int column) const noexcept;
  std::string_view Text(int column) const noexcept;
  std::string_view Blob(int column) const noexcept;

 private:
  void BindInteger(int parameter, int64_t value);
  void StepToEnd();
  void Check(int result) const;

  sqlite3_stmt* m_handle = nullptr;
};

enum class SqliteOpen { readOnly, readWrite, create };

// For one thread at a time: it has no mutex. A name in double quotes is always a name, never a text. One that is opened
// while the log has everything writes its statements there.
class SqliteConnection {
 public:
  SqliteConnection() = default;
  SqliteConnection(SqliteConnection&& other) noexcept { *this = std::move(other); }
  SqliteConnection& operator=(SqliteConnection&& other) noexcept {
    std::swap(m_handle, other.m_handle);
    std::swap(m_busyMilliseconds, other.m_busyMilliseconds);
    return *this;
  }
  ~SqliteConnection() { Close(); }

  // `file` is a path or ":memory:". A locked file is waited for up to `busyMilliseconds`.
  void Open(std::string_view file, SqliteOpen mode, int32_t busyMilliseconds = 5000);
  void Close() noexcept;

  sqlite3* Handle() const noexcept { return m_handle; }
  explicit operator bool() const noexcept { return m_handle != nullptr; }

  // Without values any number of statements, with values one.
  void Execute(std::string_view sql);
  template <class First, class... Rest>
  void Execute(std::string_view sql, const First& first, const Rest&... rest) {
    SqliteStatement(*this, sql).Run(first, rest...);
  }
  // The first column of the first row: an integer, a double or a String. Nothing without a row, or for NULL.
  template <class T, class... Values>
  std::optional<T> QueryValue(std::string_view sql, const Values&... values) {
    SqliteStatement row(*this, sql, values...);
    if (!row.Next() || row.IsNull(0)) return std::nullopt;
    if constexpr (std::is_same_v<T, String>) {
      return String(row.Blob(0));
    } else if constexpr (std::is_floating_point_v<T>) {
      return row.Number(0);
    } else {
      return static_cast<T>(row.Integer(0));
    }
  }

  int64_t LastInsertId() const noexcept;
  // The rows that the last statement itself changed.
  int64_t Changes() const noexcept;
  bool InTransaction() const noexcept;

 private:
  friend class SqliteLockWait;
  friend class SqliteStatement;

  SqliteStatement Compile(std::string_view sql);
  // The first statement of a text, which then begins behind it. Null where only blanks and comments are left.
  SqliteStatement CompileNext(const char** sql, int size);

  sqlite3* m_handle = nullptr;
  int32_t m_busyMilliseconds = 0;
};

template <class... Values>
SqliteStatement::SqliteStatement(SqliteConnection& connection, std::string_view sql, const Values&... values)
    : SqliteStatement(connection.Compile(sql)) {
  Bind(values...);
}

// The first column of the first row; 0 for NULL and for no row.
template <class... Values>
int64_t QueryNumber(SqliteConnection& connection, std::string_view sql, const Values&... values) {
  return connection.QueryValue<int64_t>(sql, values...).value_or(0);
}

// Another time for which the connection waits for a locked file, while this lives.
class SqliteLockWait {
 public:
  SqliteLockWait(SqliteConnection& connection, int32_t milliseconds) noexcept;
  SqliteLockWait(const SqliteLockWait&) = delete;
  SqliteLockWait& operator=(const SqliteLockWait&) = delete;
  ~SqliteLockWait();

 private:
  SqliteConnection& m_connection;
};

// Rolls back on every way out but Commit. Inside another transaction it is a savepoint.
class SqliteTransaction {
 public:
  // Takes the write lock at once, so that no later statement finds the file busy.
  explicit SqliteTransaction(SqliteConnection& connection);
  SqliteTransaction(const SqliteTransaction&) = delete;
  SqliteTransaction& operator=(const SqliteTransaction&) = delete;
  ~SqliteTransaction() { Rollback(); }

  void Commit();
  void Rollback() noexcept;

 private:
  SqliteConnection& m_connection;
  const bool m_isNested;
  bool m_isOpen = true;
};

}  // namespace kelvo
