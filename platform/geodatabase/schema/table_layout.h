#pragma once

#include "geodatabase/schema/catalogue.h"

// The real table of a class, with its indexes and its rows in GeoPackage's own tables.
namespace kelvo::schema {

String FullTextIndexName(int32_t dataset);

// Named as the class; with a spatial index when it has shapes.
HRESULT CreateRealTable(SqliteConnection& connection, const TableInfo& plan, ISpatialReference* reference);
// Adds the columns and indexes that it lacks, and brings the full-text index up to date.
HRESULT ExtendRealTable(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
HRESULT DropRealTable(SqliteConnection& connection, const DatasetEntry& entry);
// Its triggers call functions that plain SQLite lacks.
HRESULT DropSpatialIndex(SqliteConnection& connection, const DatasetEntry& entry);
// An index on this field alone, unless there is one.
HRESULT IndexField(SqliteConnection& connection, const DatasetEntry& entry, int field, bool unique);

}  // namespace kelvo::schema
