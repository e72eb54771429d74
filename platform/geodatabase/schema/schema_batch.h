#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/sqlite.h"

// SQLite reads the whole schema of a file when a table gets a column, and searches it for each table, index and trigger
// that is made. So that preparing many tables does not take the square of their number, such changes can wait for each
// other.
namespace kelvo::schema {

// What a row of sqlite_master is to say. An index that belongs to a constraint has no SQL.
struct SchemaRow {
  int64_t row = 0;
  String name;
  std::optional<String> sql;
};

// While one is open on a connection, the functions below only note what they are asked for.
class SchemaBatch {
 public:
  explicit SchemaBatch(SqliteConnection& connection);
  SchemaBatch(const SchemaBatch&) = delete;
  SchemaBatch& operator=(const SchemaBatch&) = delete;
  // Forgets what was not flushed.
  ~SchemaBatch();

  // Makes all that was noted; until then its tables are as they were.
  void Flush();

  // Null when none is open.
  static SchemaBatch* On(SqliteConnection& connection);

 private:
  friend void AddColumn(SqliteConnection&, const String&, const String&);
  friend void CreateTriggers(SqliteConnection&, std::string_view, std::string_view);
  friend void DropTrigger(SqliteConnection&, const String&);
  friend void ExchangePages(SqliteConnection&, const String&, const String&);
  friend void RewriteSchema(SqliteConnection&, std::vector<SchemaRow>);

  struct Trigger {
    String name, table, sql;
  };

  SqliteConnection& m_connection;
  SchemaBatch* const m_outer;
  std::vector<std::pair<String, std::vector<String>>> m_columns;  // the definitions by table
  std::vector<std::pair<String, String>> m_exchanges;
  std::vector<Trigger> m_triggers;           // a dropped one has no SQL any more
  std::map<String, size_t> m_triggerPlaces;  // by name
  std::vector<SchemaRow> m_rows;
};

// Lets `work` write to sqlite_master. After it the connection reads its schema again.
template <class F>
void WriteSchema(SqliteConnection& connection, F&& work) {
  connection.Execute("PRAGMA writable_schema = ON");
  const HRESULT written = Guarded(work);
  connection.Execute("PRAGMA writable_schema = RESET");
  ThrowIfFailed(written);
}

// `definition` is what follows ADD COLUMN. Names of tables are not quoted.
void AddColumn(SqliteConnection& connection, const String& table, const String& definition);
// `sql` is nothing but CREATE TRIGGER statements for that table.
void CreateTriggers(SqliteConnection& connection, std::string_view table, std::string_view sql);
// If there is one.
void DropTrigger(SqliteConnection& connection, const String& name);
// Each of two tables gets the other's rows. Indexes, triggers and views stay with the names.
void ExchangePages(SqliteConnection& connection, const String& one, const String& other);
// Not together with new columns of the same table.
void RewriteSchema(SqliteConnection& connection, std::vector<SchemaRow> rows);

}  // namespace kelvo::schema
