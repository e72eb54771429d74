#pragma once

#include <span>

#include "base/sqlite.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/table_info.h"

// Groups of fields whose values depend on each other, as the catalogue stores them.
namespace kelvo::schema {

// Of the class `info->id`.
void ReadFieldGroups(FileReader& file, TableInfo* info);
// Replaces those that the class had.
void WriteFieldGroups(SqliteConnection& connection, const TableInfo& info);
void DeleteFieldGroups(SqliteConnection& connection, int32_t dataset);

// Whether a row of that subtype may take these values, one for each field of the group. A subtype for which the group
// lists nothing may take any.
bool AllowsCombination(const TableInfo& info, const FieldGroup& group, int32_t subtype,
                       std::span<const Variant> values);

}  // namespace kelvo::schema
