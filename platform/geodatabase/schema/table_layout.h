#pragma once

#include "geodatabase/schema/catalogue.h"

// The real table of a class, with its indexes and its rows in GeoPackage's own tables.
namespace kelvo::schema {

String FullTextIndexName(int32_t dataset);
// The R-tree that GeoPackage gives a column of shapes.
String SpatialIndexName(std::string_view table, std::string_view shape);

struct TableOptions {
  // Its triggers call functions that plain SQLite lacks.
  bool hasSpatialIndex = true;
  // False for a table that is filled next: IndexField is quicker behind many rows.
  bool indexesGlobalIds = true;
  // False for a copy, which has the measures of its original: a field named so may hold values of its owner.
  bool findsMeasures = true;
};

// Named as the class.
void CreateRealTable(SqliteConnection& connection, const TableInfo& plan, ISpatialReference* reference,
                     const TableOptions& options);
// The steps that give a table what it lacks. Between them, what waits in a SchemaBatch must be flushed.
void AddMissingColumns(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
// Gives new global ids, and present values the form that the type of their column has from now on.
void FormValues(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
// Also brings the full-text index up to date. MendDefinition comes next.
void AddMissingIndexes(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan);
// If there is one.
void FillSpatialIndex(SqliteConnection& connection, const DatasetEntry& entry);
// When another program has made the table anew, and its R-tree no longer follows it.
void MendSpatialIndex(SqliteConnection& connection, const DatasetEntry& entry);
void DropRealTable(SqliteConnection& connection, const DatasetEntry& entry);
// For a table that is about to have its shapes in a column of that name: GeoPackage's tables say so, and the spatial
// index is an empty one, for MendSpatialIndex.
void MoveShapeColumn(SqliteConnection& connection, const DatasetEntry& entry, const String& name);

// A table that another program has made anew is copied into one beside it, which then takes its name and its place.
String CopyOf(int32_t dataset);
// With its spatial index, if there is one.
void DropCopy(SqliteConnection& connection, int32_t dataset);
// If the table has a spatial index, which may take that of the copy afterwards.
void IndexCopy(SqliteConnection& connection, const DatasetEntry& entry, const String& key, const String& shape);
void TakeIndexOfCopy(SqliteConnection& connection, const DatasetEntry& entry, const String& key, const String& shape);

// An index on this field alone, unless there is one.
void IndexField(SqliteConnection& connection, const DatasetEntry& entry, int field, bool unique);

}  // namespace kelvo::schema
