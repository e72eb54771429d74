#include "geodatabase/schema/schema_batch.h"

#include <sqlite3.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>

#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/schema/catalogue_sql.h"

namespace kelvo::schema {
namespace {

thread_local SchemaBatch* t_innermost = nullptr;

struct StoredTable {
  int64_t row = 0, rootPage = 0;
  String sql;
};

using StoredTables = std::map<String, StoredTable, NoCaseLess>;

HRESULT ReadTables(SqliteConnection& connection, StoredTables* tables) {
  const auto add = [&](const SqliteStatement& row) {
    tables->emplace(row.Text(1), StoredTable{row.Integer(0), row.Integer(2), String(row.Text(3))});
    return S_OK;
  };
  return ForEachRow(connection, "SELECT rowid, name, rootpage, sql FROM sqlite_master WHERE type = 'table'", add);
}

HRESULT AddColumnNow(SqliteConnection& connection, const String& table, const String& definition) {
  return connection.Execute(Format("ALTER TABLE %s ADD COLUMN %s", QuoteName(table), definition));
}

// SQLite writes the new definition itself, in a database that has no other table.
HRESULT Redefine(SqliteConnection& scratch, const String& name, const std::vector<String>& columns, String* sql) {
  SqliteTransaction transaction(scratch);
  RETURN_IF_FAILED(transaction.Begin());
  RETURN_IF_FAILED(scratch.Execute(*sql));
  for (const String& column : columns) RETURN_IF_FAILED(AddColumnNow(scratch, name, column));
  const HRESULT read =
      scratch.QueryValue("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE", sql, name);
  return read == S_OK ? S_OK : E_FAIL;
}

String NameOfTrigger(std::string_view sql) {
  constexpr std::string_view kBegin = "CREATE TRIGGER ";
  const std::string_view rest = sql.substr(kBegin.size());
  if (!rest.starts_with('"')) return String(rest.substr(0, rest.find_first_of(" \n")));
  size_t end = 1;
  while (rest[end] != '"' || rest.substr(end + 1).starts_with('"')) end += rest[end] == '"' ? 2 : 1;
  return Replace(rest.substr(1, end - 1), "\"\"", "\"");
}

// A trigger has semicolons within.
std::vector<String> SplitStatements(std::string_view sql) {
  std::vector<String> statements;
  String statement;
  for (size_t end; (end = sql.find(';')) != sql.npos; sql.remove_prefix(end + 1)) {
    statement += sql.substr(0, end + 1);
    if (!sqlite3_complete(statement.c_str())) continue;
    statement.pop_back();
    statements.emplace_back(Trim(statement));
    statement.clear();
  }
  return statements;
}

}  // namespace

SchemaBatch::SchemaBatch(SqliteConnection& connection)
    : m_connection(connection), m_outer(std::exchange(t_innermost, this)) {}

SchemaBatch::~SchemaBatch() { t_innermost = m_outer; }

SchemaBatch* SchemaBatch::On(SqliteConnection& connection) {
  SchemaBatch* batch = t_innermost;
  while (batch && &batch->m_connection != &connection) batch = batch->m_outer;
  return batch;
}

// Meanwhile SQLite goes by what it has read of the other tables, and finds in its schema only those that are new.
HRESULT SchemaBatch::MakeTables() {
  constexpr std::string_view kPutAside = R"(
      INSERT INTO temp.kelvo_schema SELECT type, name, tbl_name, rootpage, sql FROM main.sqlite_master ORDER BY rowid;
      DELETE FROM main.sqlite_master WHERE rowid > 0;)";
  SqliteTransaction whole(m_connection);
  RETURN_IF_FAILED(whole.Begin());
  RETURN_IF_FAILED(m_connection.Execute(R"(
      PRAGMA writable_schema = ON;
      CREATE TEMP TABLE kelvo_schema(type, name, tbl_name, rootpage, sql);
      INSERT INTO temp.kelvo_schema(rowid, type, name, tbl_name, rootpage, sql)
        SELECT rowid, type, name, tbl_name, rootpage, sql FROM main.sqlite_master;
      DELETE FROM main.sqlite_master WHERE rowid > 0;)"));
  for (const String& tables : std::exchange(m_tables, {})) {
    RETURN_IF_FAILED(m_connection.Execute(tables));
    RETURN_IF_FAILED(m_connection.Execute(kPutAside));
  }
  RETURN_IF_FAILED(m_connection.Execute(R"(
      INSERT INTO main.sqlite_master(rowid, type, name, tbl_name, rootpage, sql)
        SELECT rowid, type, name, tbl_name, rootpage, sql FROM temp.kelvo_schema;
      DROP TABLE temp.kelvo_schema;)"));
  return whole.Commit();
}

HRESULT SchemaBatch::Flush() {
  if (!m_tables.empty()) {
    const HRESULT made = MakeTables();
    RETURN_IF_FAILED(m_connection.Execute("PRAGMA writable_schema = RESET"));
    RETURN_IF_FAILED(made);
  }
  const auto columns = std::exchange(m_columns, {});
  const auto exchanges = std::exchange(m_exchanges, {});
  auto triggers = std::exchange(m_triggers, {});
  m_triggerPlaces.clear();
  std::erase_if(triggers, [](const Trigger& trigger) { return trigger.sql.empty(); });
  const auto rows = std::exchange(m_rows, {});
  if (columns.empty() && exchanges.empty() && triggers.empty() && rows.empty()) return S_OK;

  StoredTables tables;
  if (!columns.empty() || !exchanges.empty()) RETURN_IF_FAILED(ReadTables(m_connection, &tables));
  SqliteConnection scratch;
  if (!columns.empty()) RETURN_IF_FAILED(scratch.Open(":memory:", SqliteOpen::create));
  std::vector<const StoredTable*> changed;
  for (const auto& [name, definitions] : columns) {
    StoredTable& table = tables[name];
    if (Succeeded(Redefine(scratch, name, definitions, &table.sql))) {
      changed.push_back(&table);
      continue;
    }
    // It needs something of its file, such as a collation.
    ClearErrorInfo();
    for (const String& definition : definitions) RETURN_IF_FAILED(AddColumnNow(m_connection, name, definition));
  }
  for (const auto& [one, other] : exchanges) {
    StoredTable &first = tables[one], &second = tables[other];
    if (!first.rootPage || !second.rootPage) {
      return Refuse(E_DATABASE, Format("The file does not say where the rows of %s are.", one));
    }
    std::swap(first.rootPage, second.rootPage);
    changed.insert(changed.end(), {&first, &second});
  }

  int64_t version = 0;
  RETURN_IF_FAILED(m_connection.QueryValue("PRAGMA schema_version", &version));
  RETURN_IF_FAILED(m_connection.Execute("PRAGMA writable_schema = ON"));
  const auto write = [&] {
    SqliteStatement update, insert, rewrite;
    RETURN_IF_FAILED(m_connection.Prepare("UPDATE sqlite_master SET name = ?, sql = ? WHERE rowid = ?", &rewrite));
    for (const SchemaRow& row : rows) RETURN_IF_FAILED(rewrite.Run(row.name, row.sql, row.row));
    RETURN_IF_FAILED(m_connection.Prepare("UPDATE sqlite_master SET rootpage = ?, sql = ? WHERE rowid = ?", &update));
    for (const StoredTable* table : changed) RETURN_IF_FAILED(update.Run(table->rootPage, table->sql, table->row));
    RETURN_IF_FAILED(m_connection.Prepare("INSERT INTO sqlite_master VALUES('trigger', ?, ?, 0, ?)", &insert));
    for (const Trigger& trigger : triggers) {
      RETURN_IF_FAILED(insert.Run(trigger.name, trigger.table, trigger.sql));
    }
    // Other connections read the schema again when this number has changed.
    return m_connection.Execute(Format("PRAGMA schema_version = %d", version + 1));
  };
  const HRESULT written = write();
  RETURN_IF_FAILED(m_connection.Execute("PRAGMA writable_schema = RESET"));
  return written;
}

HRESULT CreateTables(SqliteConnection& connection, std::string_view sql) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (!batch) return connection.Execute(sql);
  batch->m_tables.emplace_back(sql);
  return S_OK;
}

HRESULT AddColumn(SqliteConnection& connection, const String& table, const String& definition) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (!batch) return AddColumnNow(connection, table, definition);
  if (batch->m_columns.empty() || batch->m_columns.back().first != table) batch->m_columns.push_back({table, {}});
  batch->m_columns.back().second.push_back(definition);
  return S_OK;
}

HRESULT CreateTriggers(SqliteConnection& connection, std::string_view table, std::string_view sql) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (!batch) return connection.Execute(sql);
  for (String& statement : SplitStatements(sql)) {
    String name = NameOfTrigger(statement);
    batch->m_triggerPlaces[name] = batch->m_triggers.size();
    batch->m_triggers.push_back({std::move(name), String(table), std::move(statement)});
  }
  return S_OK;
}

HRESULT DropTrigger(SqliteConnection& connection, const String& name) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (batch) {
    if (const auto noted = batch->m_triggerPlaces.extract(name)) batch->m_triggers[noted.mapped()].sql.clear();
  }
  return connection.Execute("DROP TRIGGER IF EXISTS " + QuoteName(name));
}

HRESULT ExchangePages(SqliteConnection& connection, const String& one, const String& other) {
  std::optional<SchemaBatch> own;
  SchemaBatch* const batch = SchemaBatch::On(connection);
  (batch ? *batch : own.emplace(connection)).m_exchanges.emplace_back(one, other);
  return own ? own->Flush() : S_OK;
}

HRESULT RewriteSchema(SqliteConnection& connection, std::vector<SchemaRow> rows) {
  std::optional<SchemaBatch> own;
  SchemaBatch* const batch = SchemaBatch::On(connection);
  std::vector<SchemaRow>& noted = (batch ? *batch : own.emplace(connection)).m_rows;
  std::ranges::move(rows, std::back_inserter(noted));
  return own ? own->Flush() : S_OK;
}

}  // namespace kelvo::schema
