#pragma once

#include "base/sqlite.h"
#include "geodatabase/delta.h"

// The tables of a delta as SQL, for our own writer and for the script by which a replica file makes its upload.
namespace kelvo::replicas {

// In these `schema` is "main" or "delta".
String HeadTablesSql(std::string_view schema);
String ResultTableSql(std::string_view schema);
// The table and its rows in GeoPackage's own tables. No constraint refuses a row: that is the receiver's business.
String ChangeTableSql(std::string_view schema, std::string_view name, const Fields& fields, int32_t srsId);

String ChangeTableName(std::string_view table, Change kind);
const Fields& FieldsOfDeletes();

void WriteHead(SqliteConnection& connection, const DeltaHeader& header, std::string_view script);
void WriteTableRecord(SqliteConnection& connection, const DeltaTable& table);

}  // namespace kelvo::replicas
