#pragma once

#include "geodatabase/schema/catalogue.h"
#include "geodatabase/schema/catalogue_sql.h"

// The rows of our catalogue that describe the class `info.id`; its row in kelvo_dataset exists.
namespace kelvo::schema {

// Adds to what the real table has told. Descriptions of columns that are gone are passed over. Where another program
// has described a column since, that counts, and the catalogue gets its domain.
void ReadClassRows(FileReader& file, std::string_view table, Catalogue* catalogue, TableInfo* info);
// Replaces them, and what gpkg_data_columns tells other programs. Domains and history are not written here.
void WriteClassRows(SqliteConnection& connection, std::string_view table, const TableInfo& info);
// Those of fields, subtypes, rules and field groups.
void DeleteClassRows(SqliteConnection& connection, int32_t dataset);
// All that the catalogue has of a dataset.
void DeleteCatalogueRows(SqliteConnection& connection, int32_t id);

}  // namespace kelvo::schema
