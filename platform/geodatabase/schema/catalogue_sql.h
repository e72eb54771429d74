#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/store/statement_cache.h"
#include "sql/fields.h"

// What the readers and writers of the catalogue share.
namespace kelvo::schema {

// Reads about one table after another: the few statements are compiled once.
class FileReader {
 public:
  explicit FileReader(SqliteConnection& connection) : m_connection(connection) {}
  // Worth it for whoever asks about all tables: sqlite_master has no index, and each question searches it whole.
  void ReadNames();

  SqliteConnection& Connection() const { return m_connection; }
  template <class... Values>
  CachedStatement Query(std::string_view sql, const Values&... values) {
    CachedStatement statement = m_statements.Lend(m_connection, sql);
    statement->Bind(values...);
    return statement;
  }
  // A table or a view, case ignored.
  bool HasTable(std::string_view name) const;
  bool IsView(std::string_view name) const;
  // The names of our triggers on a table.
  std::vector<String> OurTriggers(std::string_view table) const;
  // Asks for the rows of one of GeoPackage's constraints, in any order. Empty for a file without them, or with others
  // than it has.
  const String& QueryOfConstraints();
  // Whether triggers on the table keep the R-tree up to date. Those of one that another program has made anew are gone,
  // or on the former one.
  bool FollowsTable(std::string_view tree, std::string_view table) const;

 private:
  SqliteConnection& m_connection;
  StatementCache m_statements;
  std::optional<String> m_queryOfConstraints;
  bool m_knowsNames = false;
  std::map<String, bool, NoCaseLess> m_tables;  // true: a view
  std::map<String, std::vector<String>, NoCaseLess> m_triggers;
  std::map<String, String, NoCaseLess> m_treeTriggers;  // the table of each
};

// A table or a view, case ignored.
bool HasTable(SqliteConnection& connection, std::string_view name);
// No view. SQLite itself is asked, which takes no search, and the rows of sqlite_master can be forged.
bool IsTable(SqliteConnection& connection, const String& name);
// The names of our triggers on a table. Searches all that the file has.
std::vector<String> FindOurTriggers(SqliteConnection& connection, std::string_view table);

// Whether rows are related by that field: by whole numbers and texts alone.
bool IsKey(SqliteConnection& connection, int32_t dataset, std::string_view field);

// For changes that only give values another form.
void ExecuteWithoutTriggers(SqliteConnection& connection, std::string_view sql);

// True where views and virtual tables are switched off, as they are for a file that a client sent.
bool ReadsOnlyStoredTables(SqliteConnection& connection);

// `sql` with the names that this file has for min_is_inclusive and max_is_inclusive, which GeoPackage 1.0 spelt
// differently.
String SpellRangeEnds(SqliteConnection& connection, std::string_view sql);

// Defaults, codes and ends of ranges lie in the catalogue as they would in a column of that type. What does not fit
// the type is E_FIELD_VALUE on the way in and VT_EMPTY, like no value, on the way out.
void BindValue(SqliteStatement& statement, int parameter, const Variant& value, FieldType type);
Variant ValueAt(const SqliteStatement& statement, int column, FieldType type);
// The same value as an SQL literal.
String StoredLiteral(const Variant& value, FieldType type);

}  // namespace kelvo::schema
