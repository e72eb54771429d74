#pragma once

#include <map>

#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/schema/schema_batch.h"
#include "sql/fields.h"

// Changes to the words with which a table was made, which leave its rows as they are. They can wait in a SchemaBatch.
namespace kelvo::schema {

// The rows of all tables and indexes in sqlite_master, by name: to look for one of them takes as long as to read all.
using StoredDefinitions = std::map<String, SchemaRow, NoCaseLess>;
StoredDefinitions ReadDefinitions(SqliteConnection& connection);

// Our unique indexes on one column become constraints of that column. Some programs read a table's words, take one for
// the other, and write the definition anew by that: the file would be malformed afterwards. This also mends such a
// file. And where the type of a column is too narrow for its field, it gets the field's: other programs go by it when
// they read a value, and would cut off what we store. Once a plan has changed the table, whose fields were `before`,
// its numbers are declared just as the fields have them, and new defaults too.
void MendDefinition(SqliteConnection& connection, const StoredDefinitions& definitions, const String& table,
                    const Fields& fields, const Fields* before = nullptr);
void MendDefinition(SqliteConnection& connection, const String& table, const Fields& fields);

// The values stay as they are until they are written again.
void ChangeColumnType(SqliteConnection& connection, std::string_view table, std::string_view column,
                      std::string_view type);

// For a column without a default: SQL that is computed for each new row.
void AddComputedDefault(SqliteConnection& connection, std::string_view table, std::string_view column,
                        std::string_view expression);

// Makes an INTEGER PRIMARY KEY one that never gives an id twice, at once. False when the table has no such key.
bool MakeKeyRising(SqliteConnection& connection, std::string_view table, std::string_view key);

// " DEFAULT …" for what SQLite tells as a column's default; empty for none.
String DefaultClause(const String& sql);

// What a name or text in SQL says, with or without quotes.
String Unquoted(std::string_view word);

// The SQL of a table with another type for a column, if that is declared as `former`.
String RetypeInSql(String sql, std::string_view column, std::string_view former, std::string_view type);

// SQL with a name in place of another, wherever it stands for itself.
String RenameInSql(std::string_view sql, std::string_view before, std::string_view after);

}  // namespace kelvo::schema
