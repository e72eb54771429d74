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

// A thin layer over SQLite: connections, statements and transactions that answer with HRESULTs.
namespace kelvo {

// S_OK for SQLite's successes. A failure sets the error text and is E_DATA_LOCKED (busy, locked), E_FIELD_VALUE (a
// constraint), E_ABORT (interrupted), E_OUTOFMEMORY or E_DATABASE. `database` may be null.
HRESULT SqliteResult(int result, sqlite3* database) noexcept;

// By its first bytes. Never open a database as a plain file to find out: closing that would drop the locks of every
// connection that this process has to it.
bool IsSqliteFile(std::string_view file);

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
  // Compiled, with the values bound. Throws.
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
  HRESULT Bind(const Values&... values) noexcept {
    Reset();
    HRESULT result = S_OK;
    [[maybe_unused]] int parameter = 0;
    ((result = Failed(result) ? result : BindAt(++parameter, values)), ...);
    return result;
  }

  // Integers, enums, doubles, texts, SqliteBlob, nullptr, and optionals of these.
  template <class T>
  requires std::integral<T> || std::is_enum_v<T> HRESULT BindAt(int parameter, T value)
  noexcept { return BindInteger(parameter, static_cast<int64_t>(value)); }
  HRESULT BindAt(int parameter, double value) noexcept;
  HRESULT BindAt(int parameter, std::string_view text) noexcept;
  HRESULT BindAt(int parameter, SqliteBlob blob) noexcept;
  HRESULT BindAt(int parameter, std::nullptr_t) noexcept;
  template <class T>
  HRESULT BindAt(int parameter, const std::optional<T>& value) noexcept {
    return value ? BindAt(parameter, *value) : BindAt(parameter, nullptr);
  }

  // False at the end. Throws.
  bool Next() {
    const HRESULT stepped = Step();
    ThrowIfFailed(stepped);
    return stepped == S_OK;
  }
  // S_OK: a row. S_FALSE: the end.
  HRESULT Step() noexcept;
  // Binds, steps to the end and resets: for statements that give no rows. Without values the bindings stay.
  template <class... Values>
  HRESULT Run(const Values&... values) noexcept {
    RETURN_IF_FAILED(Bind(values...));
    return StepToEnd();
  }
  // Ends the reading, and with it the statement's hold on the file; bindings stay.
  void Reset() noexcept;

  // Columns count from 0; NULL reads as 0 or empty. Views last until the next step.
  int ColumnCount() const noexcept;
  SqliteType Type(int column) const noexcept;
  bool IsNull(int column) const noexcept { return Type(column) == SqliteType::null; }
  int64_t Integer(int column) const noexcept;
  double Number(int column) const noexcept;
  std::string_view Text(int column) const noexcept;
  std::string_view Blob(int column) const noexcept;

 private:
  HRESULT BindInteger(int parameter, int64_t value) noexcept;
  HRESULT StepToEnd() noexcept;
  HRESULT Checked(int result) const noexcept;

  sqlite3_stmt* m_handle = nullptr;
};

enum class SqliteOpen { readOnly, readWrite, create };

// For one thread at a time: it has no mutex. A name in double quotes is always a name, never a text.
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
  HRESULT Open(std::string_view file, SqliteOpen mode, int32_t busyMilliseconds = 5000) noexcept;
  void Close() noexcept;

  sqlite3* Handle() const noexcept { return m_handle; }
  explicit operator bool() const noexcept { return m_handle != nullptr; }

  // One statement, with the values bound.
  template <class... Values>
  HRESULT Prepare(std::string_view sql, SqliteStatement* statement, const Values&... values) noexcept {
    RETURN_IF_FAILED(Compile(sql, statement));
    return statement->Bind(values...);
  }
  // Without values any number of statements, with values one.
  HRESULT Execute(std::string_view sql) noexcept;
  template <class First, class... Rest>
  HRESULT Execute(std::string_view sql, const First& first, const Rest&... rest) noexcept {
    SqliteStatement statement;
    RETURN_IF_FAILED(Compile(sql, &statement));
    return statement.Run(first, rest...);
  }
  // The first column of the first row: an integer, a double or a String. Nothing without a row, or for NULL. Throws.
  template <class T, class... Values>
  std::optional<T> QueryValue(std::string_view sql, const Values&... values) {
    T value{};
    const HRESULT found = QueryValue(sql, &value, values...);
    ThrowIfFailed(found);
    return found == S_OK ? std::optional(std::move(value)) : std::nullopt;
  }
  // The same with S_FALSE for nothing.
  template <class T, class... Values>
  HRESULT QueryValue(std::string_view sql, T* value, const Values&... values) {
    SqliteStatement statement;
    RETURN_IF_FAILED(Prepare(sql, &statement, values...));
    if (const HRESULT stepped = statement.Step(); stepped != S_OK) return stepped;
    if (statement.IsNull(0)) return S_FALSE;
    if constexpr (std::is_same_v<T, String>) {
      *value = statement.Blob(0);
    } else if constexpr (std::is_floating_point_v<T>) {
      *value = statement.Number(0);
    } else {
      *value = static_cast<T>(statement.Integer(0));
    }
    return S_OK;
  }

  int64_t LastInsertId() const noexcept;
  // The rows that the last statement itself changed.
  int64_t Changes() const noexcept;
  bool InTransaction() const noexcept;

 private:
  friend class SqliteLockWait;

  HRESULT Compile(std::string_view sql, SqliteStatement* statement) noexcept;

  sqlite3* m_handle = nullptr;
  int32_t m_busyMilliseconds = 0;
};

template <class... Values>
SqliteStatement::SqliteStatement(SqliteConnection& connection, std::string_view sql, const Values&... values)
    : SqliteStatement() {
  ThrowIfFailed(connection.Prepare(sql, this, values...));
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

// Rolls back on every way out but Commit, and leaves the error information alone. Inside another transaction it is a
// savepoint.
class SqliteTransaction {
 public:
  explicit SqliteTransaction(SqliteConnection& connection) noexcept : m_connection(connection) {}
  SqliteTransaction(const SqliteTransaction&) = delete;
  SqliteTransaction& operator=(const SqliteTransaction&) = delete;
  ~SqliteTransaction() { Rollback(); }

  // Takes the write lock at once, so that no later statement finds the file busy.
  HRESULT Begin() noexcept;
  HRESULT Commit() noexcept;
  void Rollback() noexcept;

 private:
  enum class State { idle, outermost, nested };

  SqliteConnection& m_connection;
  State m_state = State::idle;
};

}  // namespace kelvo
