#pragma once

#include "base/sqlite.h"

// Makes the tables of a GeoPackage and those of our catalogue.
namespace kelvo::schema {

// Of our tables and triggers. A file with a higher one is refused, one with a lower one is brought up to date by the
// first unit of work.
//   2: `seen`, and other programs' rows share moments
inline constexpr int32_t kCatalogueFormat = 2;

// Makes an empty database a GeoPackage with our catalogue.
void CreateGeodatabase(SqliteConnection& connection);
// The same without tables of ours.
void CreateGeoPackage(SqliteConnection& connection);
// Adds our tables, and those of GeoPackage that they rely on, to a GeoPackage that has none of ours.
void CreateCatalogueTables(SqliteConnection& connection);
// Gives the tables of an older file what they lack.
void UpdateCatalogueTables(SqliteConnection& connection);
// After every change of the schema.
void RaiseCatalogueVersion(SqliteConnection& connection);
// In gpkg_extensions, for other programs: before a changed schema is saved.
void ListOurTables(SqliteConnection& connection);

}  // namespace kelvo::schema
