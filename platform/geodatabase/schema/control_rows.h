#pragma once

#include "base/sqlite.h"
#include "geodatabase/controllers.h"

// The rows of the catalogue that belong to a controller. Their tables come with the first one.
namespace kelvo::schema {

bool HasControlTables(SqliteConnection& connection);
// `definition` is that of the controller's own row. The classes come without their names.
Control ReadControl(SqliteConnection& connection, int32_t id, std::string_view definition);
void WriteControl(SqliteConnection& connection, int32_t id, const Control& control);
void DeleteControl(SqliteConnection& connection, int32_t id);

}  // namespace kelvo::schema
