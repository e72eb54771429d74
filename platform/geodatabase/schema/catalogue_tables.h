#pragma once

#include <optional>

#include "base/sqlite.h"

// Makes the tables of a GeoPackage and those of our catalogue.
namespace kelvo::schema {

// Of our tables and triggers. A file with a higher one is refused, one with a lower one is brought up to date by the
// first unit of work.
//   2: `seen`, and other programs' rows share moments
inline constexpr int32_t kCatalogueFormat = 2;

// A table has one id from its first day on, since layers are numbered by these. Those that are listed when a file gets
// its catalogue are registered under the ids that they had until then, and all others get higher ones. A table that is
// listed later is shown above kLaterIds until it is registered.
inline constexpr int32_t kLaterIds = 200000;
void KeepIds(SqliteConnection& connection, int32_t highest);
// Up to which id that holds. Nothing for a file that was prepared before there was such a number: all its tables were
// shown above kLaterIds, and they stay there.
std::optional<int32_t> ReadKeptIds(SqliteConnection& connection);

// Makes an empty database a GeoPackage with our catalogue.
void CreateGeodatabase(SqliteConnection& connection);
// The same without tables of ours.
void CreateGeoPackage(SqliteConnection& connection);
// Adds our tables, and those of GeoPackage that they rely on, to a GeoPackage that has none of ours.
void CreateCatalogueTables(SqliteConnection& connection);
// Where GDAL counts the rows of layers, and so tells that it has finished one. It makes the table only in files of its
// own, and uses it in all.
void CreateRowCounts(SqliteConnection& connection);
// Gives the tables of an older file what they lack.
void UpdateCatalogueTables(SqliteConnection& connection);
// After every change of the schema.
void RaiseCatalogueVersion(SqliteConnection& connection);
// In gpkg_extensions, for other programs: before a changed schema is saved.
void ListOurTables(SqliteConnection& connection);

}  // namespace kelvo::schema
