#pragma once

#include <string_view>

#include "base/sqlite.h"
#include "sql/fields.h"

// What the readers and writers of the catalogue share.
namespace kelvo::schema {

// Calls `visit(statement)` on each row; its failure ends the walk.
template <class Visit, class... Values>
HRESULT ForEachRow(SqliteConnection& connection, std::string_view sql, Visit&& visit, const Values&... values) {
  SqliteStatement statement;
  RETURN_IF_FAILED(connection.Prepare(sql, &statement, values...));
  HRESULT stepped;
  while ((stepped = statement.Step()) == S_OK) RETURN_IF_FAILED(visit(statement));
  return Failed(stepped) ? stepped : S_OK;
}

// A table or a view, case ignored. Throws when the file cannot be read.
bool HasTable(SqliteConnection& connection, std::string_view name);

// True where views and virtual tables are switched off, as they are for a file that a client sent.
bool ReadsOnlyStoredTables(SqliteConnection& connection);

// Defaults, codes and ends of ranges lie in the catalogue as they would in a column of that type. What does not fit
// the type is E_FIELD_VALUE on the way in and VT_EMPTY, like no value, on the way out.
HRESULT BindValue(SqliteStatement& statement, int parameter, const Variant& value, FieldType type);
Variant ValueAt(const SqliteStatement& statement, int column, FieldType type);
// The same value as an SQL literal.
HRESULT StoredLiteral(const Variant& value, FieldType type, String* literal);

}  // namespace kelvo::schema
