/*
 * Gathers changes to the schema and writes them into sqlite_master in one go, instead of having
 * SQLite read its schema anew after each. The free functions look for an open SchemaBatch of their
 * connection, through a chain of batches kept per thread, and leave their notes there. Without
 * one, AddColumn and CreateTriggers run plain SQL, while ExchangePages and RewriteSchema open a
 * batch for themselves, as no SQL does their work. Flush has to be called before the batch ends,
 * since the destructor drops what is still noted.
 */
#include "geodatabase/schema/schema_batch.h"

#include <sqlite3.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>

#include "base/text.h"

namespace kelvo::schema {
namespace {

thread_local SchemaBatch* t_innermost = nullptr;

// `row` is the rowid in sqlite_master by which Flush writes back; `rootPage` is where the rows of
// the table begin.
struct StoredTable {
  int64_t row = 0, rootPage = 0;
  String sql;
};

using StoredTables = std::map<String, StoredTable, NoCaseLess>;

StoredTables ReadTables(SqliteConnection& connection) {
  StoredTables tables;
  for (SqliteStatement row(connection, "SELECT rowid, name, rootpage, sql FROM sqlite_master WHERE type = 'table'");
       row.Next();) {
    tables.emplace(row.Text(1), StoredTable{row.Integer(0), row.Integer(2), String(row.Text(3))});
  }
  return tables;
}

void AddColumnNow(SqliteConnection& connection, const String& table, const String& definition) {
  connection.Execute(Format("ALTER TABLE %s ADD COLUMN %s", QuoteName(table), definition));
}

// SQLite writes the new definition itself, in a database that has no other table.
String Redefine(SqliteConnection& scratch, const String& name, const std::vector<String>& columns, const String& sql) {
  // No commit follows: only the text is wanted. Adding b TEXT to a table with one column a gives
  // the old text with ", b TEXT" before the closing bracket, and stored rows may stay shorter, as
  // SQLite reads the missing values as the default.
  SqliteTransaction transaction(scratch);
  scratch.Execute(sql);
  for (const String& column : columns) AddColumnNow(scratch, name, column);
  std::optional<String> defined = scratch.QueryValue<String>(
      "SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE", name);
  if (!defined) Fail(E_DATABASE, "SQLite does not say how it has defined a table.");
  return *std::move(defined);
}

// Expects the text to begin with exactly these words, with no TEMP or IF NOT EXISTS, and a quoted
// name to be closed.
String NameOfTrigger(std::string_view sql) {
  constexpr std::string_view kBegin = "CREATE TRIGGER ";
  const std::string_view rest = sql.substr(kBegin.size());
  if (!rest.starts_with('"')) return String(rest.substr(0, rest.find_first_of(" \n")));
  // Steps over doubled quotes in pairs: in "a""b" it goes from 1 to 2, 4 and 5, where a lone quote
  // ends the name a"b.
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
    // At the semicolon after DELETE FROM x within a trigger this says no, and the text grows until
    // the one after END.
    if (!sqlite3_complete(statement.c_str())) continue;
    // SQLite keeps definitions without the last semicolon. Text after the last one in the input is
    // not returned.
    statement.pop_back();
    statements.emplace_back(Trim(statement));
    statement.clear();
  }
  return statements;
}

// In the open batch, or at once.
template <class F>
void NoteOrMake(SqliteConnection& connection, F&& note) {
  if (SchemaBatch* const open = SchemaBatch::On(connection)) return note(*open);
  SchemaBatch own(connection);
  note(own);
  own.Flush();
}

}  // namespace

// Batches must end in the reverse order of their making, as each puts back the one it found.
SchemaBatch::SchemaBatch(SqliteConnection& connection)
    : m_connection(connection), m_outer(std::exchange(t_innermost, this)) {}

SchemaBatch::~SchemaBatch() { t_innermost = m_outer; }

SchemaBatch* SchemaBatch::On(SqliteConnection& connection) {
  SchemaBatch* batch = t_innermost;
  while (batch && &batch->m_connection != &connection) batch = batch->m_outer;
  return batch;
}

void SchemaBatch::Flush() {
  // Notes are taken out before any work, so a Flush that fails does not leave them to be written
  // by the next one.
  const auto columns = std::exchange(m_columns, {});
  const auto exchanges = std::exchange(m_exchanges, {});
  auto triggers = std::exchange(m_triggers, {});
  m_triggerPlaces.clear();
  // A dropped trigger has left an empty text in its place, so that the places of the others still
  // held.
  std::erase_if(triggers, [](const Trigger& trigger) { return trigger.sql.empty(); });
  const auto rows = std::exchange(m_rows, {});
  if (columns.empty() && exchanges.empty() && triggers.empty() && rows.empty()) return;

  StoredTables tables;
  if (!columns.empty() || !exchanges.empty()) tables = ReadTables(m_connection);
  SqliteConnection scratch;
  if (!columns.empty()) scratch.Open(":memory:", SqliteOpen::create);
  // Pointers into the map stay good while tables[name] adds entries. A table noted twice is listed
  // twice, but both write its final state.
  std::vector<const StoredTable*> changed;
  for (const auto& [name, definitions] : columns) {
    StoredTable& table = tables[name];
    try {
      table.sql = Redefine(scratch, name, definitions, table.sql);
      changed.push_back(&table);
    } catch (const HResultError&) {
      // It needs something of its file, such as a collation.
      for (const String& definition : definitions) AddColumnNow(m_connection, name, definition);
    }
  }
  for (const auto& [one, other] : exchanges) {
    StoredTable &first = tables[one], &second = tables[other];
    // Zero means a virtual table or a name that the file does not have.
    if (!first.rootPage || !second.rootPage) {
      Fail(E_DATABASE, Format("The file does not say where the rows of %s are.", one));
    }
    // Names and definitions stay: with `one` at page 5 and `other` at 9, each name afterwards
    // finds the rows of the other.
    std::swap(first.rootPage, second.rootPage);
    changed.insert(changed.end(), {&first, &second});
  }

  // Read only now, because an ALTER TABLE above raises the number by itself.
  const int64_t version = QueryNumber(m_connection, "PRAGMA schema_version");
  WriteSchema(m_connection, [&] {
    SqliteStatement rewrite(m_connection, "UPDATE sqlite_master SET name = ?, sql = ? WHERE rowid = ?");
    for (const SchemaRow& row : rows) rewrite.Run(row.name, row.sql, row.row);
    SqliteStatement update(m_connection, "UPDATE sqlite_master SET rootpage = ?, sql = ? WHERE rowid = ?");
    for (const StoredTable* table : changed) update.Run(table->rootPage, table->sql, table->row);
    // The root page is 0, as a trigger has no pages of its own.
    SqliteStatement insert(m_connection, "INSERT INTO sqlite_master VALUES('trigger', ?, ?, 0, ?)");
    for (const Trigger& trigger : triggers) insert.Run(trigger.name, trigger.table, trigger.sql);
    // Other connections read the schema again when this number has changed.
    m_connection.Execute(Format("PRAGMA schema_version = %d", version + 1));
  });
}

void AddColumn(SqliteConnection& connection, const String& table, const String& definition) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (!batch) return AddColumnNow(connection, table, definition);
  // Only neighbours share an entry, which keeps the order: a, a, b, a for tables makes three
  // entries, and the last builds on the definition left by the first.
  if (batch->m_columns.empty() || batch->m_columns.back().first != table) batch->m_columns.push_back({table, {}});
  batch->m_columns.back().second.push_back(definition);
}

void CreateTriggers(SqliteConnection& connection, std::string_view table, std::string_view sql) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (!batch) return connection.Execute(sql);
  // In a batch the trigger neither exists nor is checked by SQLite until Flush, so rows written
  // before that do not fire it.
  for (String& statement : SplitStatements(sql)) {
    String name = NameOfTrigger(statement);
    batch->m_triggerPlaces[name] = batch->m_triggers.size();
    batch->m_triggers.push_back({std::move(name), String(table), std::move(statement)});
  }
}

void DropTrigger(SqliteConnection& connection, const String& name) {
  SchemaBatch* const batch = SchemaBatch::On(connection);
  if (batch) {
    // Only the text is cleared, since removing the entry would shift the places noted for later
    // triggers.
    if (const auto noted = batch->m_triggerPlaces.extract(name)) batch->m_triggers[noted.mapped()].sql.clear();
  }
  // Needed in both cases: an older trigger of that name may stand in the file beside the noted
  // one.
  connection.Execute("DROP TRIGGER IF EXISTS " + QuoteName(name));
}

void ExchangePages(SqliteConnection& connection, const String& one, const String& other) {
  NoteOrMake(connection, [&](SchemaBatch& batch) { batch.m_exchanges.emplace_back(one, other); });
}

void RewriteSchema(SqliteConnection& connection, std::vector<SchemaRow> rows) {
  NoteOrMake(connection, [&](SchemaBatch& batch) { std::ranges::move(rows, std::back_inserter(batch.m_rows)); });
}

}  // namespace kelvo::schema
