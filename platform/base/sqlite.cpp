#include "base/sqlite.h"

#include <sqlite3.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "base/deadline.h"
#include "base/log.h"
#include "base/sqlite_file_system.h"
#include "base/sqlite_mapping.h"
#include "base/text.h"

namespace kelvo {

namespace {

// Counting allocations takes one lock for the whole process, on which all workers would queue. SQLite takes the
// setting only before its first use, and PROJ opens a database too: hence at load time.
[[maybe_unused]] const int kMemoryStatusResult = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

HRESULT CodeOfFailure(int result, std::string_view words) {
  switch (result & 0xFF) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return E_DATA_LOCKED;
    case SQLITE_CONSTRAINT:
      return E_FIELD_VALUE;
    case SQLITE_INTERRUPT:
      return E_ABORT;
    case SQLITE_NOMEM:
      return E_OUTOFMEMORY;
    case SQLITE_FORMAT:  // SQLite no longer uses it: a function of ours has met an expression without a value.
      return E_INVALID_SQL;
    default:
      // So ends a sum of whole numbers that is none itself: another expression would do.
      return words == "integer overflow" ? E_INVALID_SQL : E_DATABASE;
  }
}

// SQLite takes a null pointer for NULL.
const char* DataOf(std::string_view bytes) { return bytes.data() ? bytes.data() : ""; }

constexpr char kLogMethod[] = "SQLite";

// As it is about to run. Values are bound, so its text has none; what begins like a comment runs inside another.
int LogStatement(unsigned, void*, void*, void* text) {
  const std::string_view sql = static_cast<const char*>(text);
  if (!sql.starts_with("--")) ServerLogger::LogMessage(kLogEverything, kLogMethod, S_OK, sql);
  return 0;
}

// Locks, constraints and the deadline are for the caller to judge; any other failure is a fault of ours or of the file.
void LogFailedStatement(int result, const std::exception& failure, std::string_view sql) {
  const HRESULT code = CodeOfFailure(result, failure.what());
  const int32_t level = code == E_DATABASE ? kLogDegraded : kLogEverything;
  if (ServerLogger::WillLog(level))
    ServerLogger::LogMessage(level, kLogMethod, code, Format("%s -- %s", Trim(sql), failure.what()));
}

}  // namespace

void CheckSqlite(int result, sqlite3* database) {
  const int reason = errno;
  if (HasReadLostPage()) Fail(E_DATABASE, "The file of the database was shortened while it was being read.");
  if (result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE) return;
  const bool connectionKnows = database && (sqlite3_errcode(database) & 0xFF) == (result & 0xFF);
  String words = connectionKnows ? sqlite3_errmsg(database) : sqlite3_errstr(result);
  // "disk I/O error" may be a limit or a broken disk, and a file that cannot be opened one too many. SQLite itself
  // keeps the reason of some statements only, and not of a COMMIT. What it looked for or waited for before is none.
  const bool failed = (result & 0xFF) == SQLITE_IOERR && reason != ENOENT && reason != EAGAIN;
  if ((failed || (result & 0xFF) == SQLITE_CANTOPEN) && reason != 0) words += Format(": %s", std::strerror(reason));
  Fail(CodeOfFailure(result, words), words);
}

SqliteStatement::~SqliteStatement() { sqlite3_finalize(m_handle); }

void SqliteStatement::Check(int result) const {
  if (result != SQLITE_OK) CheckSqlite(result, sqlite3_db_handle(m_handle));
}

void SqliteStatement::BindInteger(int parameter, int64_t value) {
  Check(sqlite3_bind_int64(m_handle, parameter, value));
}

void SqliteStatement::BindAt(int parameter, double value) { Check(sqlite3_bind_double(m_handle, parameter, value)); }

void SqliteStatement::BindAt(int parameter, std::string_view text) {
  Check(sqlite3_bind_text64(m_handle, parameter, DataOf(text), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

void SqliteStatement::BindAt(int parameter, SqliteBlob blob) {
  Check(sqlite3_bind_blob64(m_handle, parameter, DataOf(blob.bytes), blob.bytes.size(), SQLITE_TRANSIENT));
}

void SqliteStatement::BindAt(int parameter, std::nullptr_t) { Check(sqlite3_bind_null(m_handle, parameter)); }

bool SqliteStatement::Next() {
  const int result = sqlite3_step(m_handle);
  try {
    CheckSqlite(result, sqlite3_db_handle(m_handle));
  } catch (const std::exception& failure) {
    LogFailedStatement(result, failure, sqlite3_sql(m_handle));
    // A statement that met a lock stays active, and would keep its transaction from ending.
    Reset();
    throw;
  }
  return result == SQLITE_ROW;
}

void SqliteStatement::StepToEnd() {
  while (Next()) {
  }
  Reset();
}

void SqliteStatement::Reset() noexcept { sqlite3_reset(m_handle); }

int SqliteStatement::ColumnCount() const noexcept { return sqlite3_column_count(m_handle); }

SqliteType SqliteStatement::Type(int column) const noexcept {
  return static_cast<SqliteType>(sqlite3_column_type(m_handle, column));
}

int64_t SqliteStatement::Integer(int column) const noexcept { return sqlite3_column_int64(m_handle, column); }

double SqliteStatement::Number(int column) const noexcept { return sqlite3_column_double(m_handle, column); }

std::string_view SqliteStatement::Text(int column) const noexcept {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(m_handle, column));
  return {text, static_cast<size_t>(sqlite3_column_bytes(m_handle, column))};
}

std::string_view SqliteStatement::Blob(int column) const noexcept {
  // Asked for as a blob, a text of a UTF-16 file would come in that encoding.
  if (Type(column) != SqliteType::blob) return Text(column);
  const auto* bytes = static_cast<const char*>(sqlite3_column_blob(m_handle, column));
  return {bytes ? bytes : "", static_cast<size_t>(sqlite3_column_bytes(m_handle, column))};
}

void SqliteConnection::Open(std::string_view file, SqliteOpen mode, int32_t busyMilliseconds) {
  Close();
  const int access = mode == SqliteOpen::readOnly    ? SQLITE_OPEN_READONLY
                     : mode == SqliteOpen::readWrite ? SQLITE_OPEN_READWRITE
                                                     : SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
  SqliteConnection opened;
  const int result =
      sqlite3_open_v2(String(file).c_str(), &opened.m_handle, access | SQLITE_OPEN_NOMUTEX, SqliteFileSystem());
  CheckSqlite(result, opened.m_handle);
  opened.m_busyMilliseconds = busyMilliseconds;
  sqlite3_busy_timeout(opened.m_handle, busyMilliseconds);
  // Else a quoted column that does not exist reads as a text.
  sqlite3_db_config(opened.m_handle, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  if (ServerLogger::WillLog(kLogEverything))
    sqlite3_trace_v2(opened.m_handle, SQLITE_TRACE_STMT, LogStatement, nullptr);
  *this = std::move(opened);
}

bool IsSqliteFile(std::string_view file) {
  constexpr std::string_view kMark = "SQLite format 3";
  sqlite3* handle = nullptr;
  sqlite3_file* bytes = nullptr;
  char start[kMark.size()];
  const bool read = sqlite3_open_v2(String(file).c_str(), &handle, SQLITE_OPEN_READONLY, nullptr) == SQLITE_OK &&
                    sqlite3_file_control(handle, "main", SQLITE_FCNTL_FILE_POINTER, &bytes) == SQLITE_OK &&
                    bytes->pMethods && bytes->pMethods->xRead(bytes, start, sizeof start, 0) == SQLITE_OK;
  sqlite3_close_v2(handle);
  return read && std::string_view(start, sizeof start) == kMark;
}

uint64_t RoomForLog(std::string_view file) {
  std::error_code missing;
  const uintmax_t size = std::filesystem::file_size(String(file) + "-wal", missing);
  return missing ? 0 : 2 * size;
}

// The last connection takes the log into the file. Of two that close at once each may think that the other will.
void SqliteConnection::Close() noexcept {
  if (!m_handle) return;
  static std::mutex closing[64];
  const char* file = sqlite3_db_filename(m_handle, "main");
  const std::lock_guard turn(closing[std::hash<std::string_view>()(file ? file : "") % std::size(closing)]);
  sqlite3_close_v2(std::exchange(m_handle, nullptr));
}

SqliteStatement SqliteConnection::CompileNext(const char** sql, int size) {
  if (!m_handle) Fail(E_POINTER);
  const char* const start = *sql;
  sqlite3_stmt* handle = nullptr;
  const int result = sqlite3_prepare_v2(m_handle, start, size, &handle, sql);
  SqliteStatement compiled(handle);
  try {
    CheckSqlite(result, m_handle);
  } catch (const std::exception& failure) {
    LogFailedStatement(result, failure, {start, *sql});
    throw;
  }
  return compiled;
}

SqliteStatement SqliteConnection::Compile(std::string_view sql) {
  const char* rest = DataOf(sql);
  SqliteStatement compiled = CompileNext(&rest, static_cast<int>(sql.size()));
  if (!compiled || !Trim(sql.substr(rest - DataOf(sql))).empty()) {
    Fail(E_DATABASE, "Exactly one SQL statement is expected.");
  }
  return compiled;
}

void SqliteConnection::Execute(std::string_view sql) {
  const String script(sql);
  for (const char* rest = script.c_str(); *rest;) {
    if (SqliteStatement statement = CompileNext(&rest, -1)) statement.Run();
  }
}

int64_t SqliteConnection::LastInsertId() const noexcept { return m_handle ? sqlite3_last_insert_rowid(m_handle) : 0; }

int64_t SqliteConnection::Changes() const noexcept { return m_handle ? sqlite3_changes64(m_handle) : 0; }

bool SqliteConnection::InTransaction() const noexcept { return m_handle && !sqlite3_get_autocommit(m_handle); }

SqliteLockWait::SqliteLockWait(SqliteConnection& connection, int32_t milliseconds) noexcept : m_connection(connection) {
  sqlite3_busy_timeout(connection.m_handle, milliseconds);
}

SqliteLockWait::~SqliteLockWait() { sqlite3_busy_timeout(m_connection.m_handle, m_connection.m_busyMilliseconds); }

SqliteTransaction::SqliteTransaction(SqliteConnection& connection)
    : m_connection(connection), m_isNested(connection.InTransaction()) {
  connection.Execute(m_isNested ? "SAVEPOINT kelvo_guard" : "BEGIN IMMEDIATE");
}

void SqliteTransaction::Commit() {
  if (!m_isOpen) Fail(E_UNEXPECTED, "There is no transaction to commit.");
  m_connection.Execute(m_isNested ? "RELEASE kelvo_guard" : "COMMIT");
  m_isOpen = false;
}

void SqliteTransaction::Rollback() noexcept {
  // After some failures SQLite has rolled back by itself.
  if (!std::exchange(m_isOpen, false) || !m_connection.InTransaction()) return;
  const char* sql = m_isNested ? "ROLLBACK TO kelvo_guard; RELEASE kelvo_guard" : "ROLLBACK";
  const DeadlineScope unhurried({});
  sqlite3_exec(m_connection.Handle(), sql, nullptr, nullptr, nullptr);
}

}  // namespace kelvo
