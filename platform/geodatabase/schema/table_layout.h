#pragma once

#include "geodatabase/schema/catalogue.h"

// The real table of a class, with its indexes and its rows in GeoPackage's own tables.
namespace kelvo::schema {

String FullTextIndexName(int32_t dataset);

// The triggers of a spatial index call functions that plain SQLite lacks.
enum class SpatialIndex { forShapes, none };

// Named as the class.
void CreateRealTable(SqliteConnection& connection, const TableInfo& plan, ISpatialReference* reference,
                     SpatialIndex spatialIndex);
// The steps that give a table what it lacks. Between them, what waits in a SchemaBatch must be flushed.
void AddMissingColumns(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
// For the columns that are new or have just been declared to hold GUIDs or global ids.
void FormIds(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
// Also brings the full-text index up to date. MendDefinition comes next.
void AddMissingIndexes(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
void DropRealTable(SqliteConnection& connection, const DatasetEntry& entry);
// With its spatial index and its rows in GeoPackage's tables.
void RenameShapeColumn(SqliteConnection& connection, const DatasetEntry& entry, const String& name);
// An index on this field alone, unless there is one.
void IndexField(SqliteConnection& connection, const DatasetEntry& entry, int field, bool unique);

}  // namespace kelvo::schema
