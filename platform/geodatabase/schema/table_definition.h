#pragma once

#include "base/sqlite.h"
#include "sql/fields.h"

// Changes to the words with which a table was made, which leave its rows as they are. They can wait in a SchemaBatch.
namespace kelvo::schema {

// Our unique indexes on one column become constraints of that column. Some programs read a table's words, take one for
// the other, and write the definition anew by that: the file would be malformed afterwards. This also mends such a
// file. And where the type of a column is too narrow for its field, it gets the field's: other programs go by it when
// they read a value, and would cut off what we store.
HRESULT MendDefinition(SqliteConnection& connection, std::string_view table, const Fields& fields);

// For a column without a default: SQL that is computed for each new row.
HRESULT AddComputedDefault(SqliteConnection& connection, std::string_view table, std::string_view column,
                           std::string_view expression);

// Makes an INTEGER PRIMARY KEY one that never gives an id twice, at once. S_FALSE when the table has no such key.
HRESULT MakeKeyRising(SqliteConnection& connection, std::string_view table);

// SQL with a name in place of another, wherever it stands for itself.
String RenameInSql(std::string_view sql, std::string_view before, std::string_view after);

}  // namespace kelvo::schema
