#pragma once

#include "geodatabase/schema/catalogue.h"
#include "geodatabase/schema/catalogue_sql.h"

namespace kelvo::schema {

// What SQLite and GeoPackage's own tables say of `entry->tableName`: columns, key, shape, indexes. False when there
// is no such table, or it is a view that does not work.
bool ReadRealTable(FileReader& file, DatasetEntry* entry, TableInfo* info);
// Aliases and domains from gpkg_data_columns, where it has any; `domains` takes those that are new to it.
void ReadDataColumns(FileReader& file, std::string_view table, TableInfo* info, Domains* domains);

}  // namespace kelvo::schema
