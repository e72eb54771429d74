#pragma once

#include <span>

#include "base/sqlite.h"
#include "sql/fields.h"

// The types of columns that declare none: computed ones of a view, and those of CREATE TABLE AS. They are names for
// clients, since the cells may hold anything. All connections to a file go by what one has read, so that every request
// meets the same names, and a slow view is read once.
namespace kelvo::schema {

// CREATE TABLE AS writes NUM for dates and decimal numbers alike.
inline bool DeclaresNoType(std::string_view declared) { return declared.empty() || declared == "NUM"; }

// Names the types of these loose columns after the first cells that they hold. One without any stays as it is for now.
// The CAST of a view has a type of its own, and is no longer loose.
void NameTypesByCells(SqliteConnection& connection, const String& table, std::span<const int> columns, Fields* fields);
// Looks again for cells in columns that had none. Counts what was found since the program began.
int64_t CountNamedTypes(SqliteConnection& connection);

}  // namespace kelvo::schema
