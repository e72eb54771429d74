#include "geodatabase/schema/shape_columns.h"

#include <algorithm>
#include <span>

#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_definition.h"

namespace kelvo::schema {
namespace {

using Widening = std::pair<std::string_view, std::string_view>;
// With the first shape of several parts.
constexpr Widening kOfSeveral[] = {{"LINESTRING", "MULTILINESTRING"}, {"CIRCULARSTRING", "MULTICURVE"},
                                   {"COMPOUNDCURVE", "MULTICURVE"},   {"CURVE", "MULTICURVE"},
                                   {"POLYGON", "MULTIPOLYGON"},       {"CURVEPOLYGON", "MULTISURFACE"},
                                   {"SURFACE", "MULTISURFACE"}};
// With the first arc. The columns of our classes begin as the former, which every program reads.
constexpr Widening kOfCurves[] = {{"MULTILINESTRING", "MULTICURVE"}, {"MULTIPOLYGON", "MULTISURFACE"}};

std::string_view Widen(std::string_view type, std::span<const Widening> widenings) {
  const auto found = std::ranges::find(widenings, type, &Widening::first);
  return found == widenings.end() ? type : found->second;
}

void Announce(SqliteConnection& connection, std::string_view table, std::string_view column, std::string_view type) {
  connection.Execute(
      "CREATE TABLE IF NOT EXISTS gpkg_extensions(table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, "
      "definition TEXT NOT NULL, scope TEXT NOT NULL, CONSTRAINT ge_tce UNIQUE(table_name, column_name, "
      "extension_name))");
  connection.Execute(
      "INSERT INTO gpkg_extensions(table_name, column_name, extension_name, definition, scope) "
      "SELECT ?1, ?2, ?3, 'http://www.geopackage.org/spec/#extension_geometry_types', 'read-write' "
      "WHERE NOT EXISTS (SELECT 1 FROM gpkg_extensions WHERE table_name = ?1 AND extension_name = ?3)",
      table, column, Format("gpkg_geom_%s", type));
}

// SQLite has no statement for it. Where the table says BLOB, the record of GeoPackage is enough.
void Redeclare(SqliteConnection& connection, std::string_view table, std::string_view column, std::string_view former,
               std::string_view type) {
  const String before =
      connection.QueryValue<String>("SELECT sql FROM sqlite_master WHERE name = ? COLLATE NOCASE", table).value_or("");
  const String sql = RetypeInSql(before, column, former, type);
  if (sql == before) return;
  const int64_t version = QueryNumber(connection, "PRAGMA schema_version");
  WriteSchema(connection, [&] {
    connection.Execute("UPDATE sqlite_master SET sql = ? WHERE name = ? COLLATE NOCASE", sql, table);
    // Whoever adds a column puts it where the statement ended when it was read.
    connection.Execute(Format("PRAGMA schema_version = %d", version + 1));
  });
}

}  // namespace

// A table that was never prepared stays as its program declared it.
bool TakesCurves(const DatasetEntry& entry) {
  const std::string_view type = entry.geometryType;
  if (Widen(type, kOfCurves) != type) return entry.table->registered;
  return type != "LINESTRING" && type != "POLYGON";
}

void AdmitShape(SqliteConnection& connection, std::string_view table, std::string_view column,
                std::string_view columnType, const StoredHeader& shape) {
  std::string_view type = columnType;
  if (std::string_view(shape.typeName).starts_with("MULTI")) type = Widen(type, kOfSeveral);
  if (shape.needsExtension) {
    Announce(connection, table, column, shape.typeName);
    type = Widen(type, kOfCurves);
  }
  if (type == columnType) return;
  connection.Execute(
      "UPDATE gpkg_geometry_columns SET geometry_type_name = ? "
      "WHERE table_name = ? COLLATE NOCASE AND upper(geometry_type_name) = ?",
      type, table, columnType);
  if (connection.Changes() == 0) return;
  if (type == "MULTICURVE" || type == "MULTISURFACE") Announce(connection, table, column, type);
  Redeclare(connection, table, column, columnType, type);
}

}  // namespace kelvo::schema
