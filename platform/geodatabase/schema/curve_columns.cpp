#include "geodatabase/schema/curve_columns.h"

#include "geodatabase/schema/schema_batch.h"

namespace kelvo::schema {
namespace {

// The columns of our classes begin as the first, which every program reads, and become the second with their first arc.
constexpr std::pair<std::string_view, std::string_view> kWiderTypes[] = {{"MULTILINESTRING", "MULTICURVE"},
                                                                         {"MULTIPOLYGON", "MULTISURFACE"}};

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

// Where the type of the column stands in a CREATE TABLE statement, however its name is quoted.
size_t FindDeclaredType(std::string_view sql, std::string_view column, std::string_view type) {
  for (size_t at = 1; at < sql.size(); ++at) {
    if (!StartsWithNoCase(sql.substr(at), type)) continue;
    const std::string_view before = sql.substr(0, sql.find_last_not_of(" \t\r\n\"'`]", at - 1) + 1);
    if (before.size() < at && EndsWithNoCase(before, Replace(column, "\"", "\"\""))) return at;
  }
  return sql.npos;
}

// SQLite has no statement for it. Both types have the same affinity, so no connection needs to read the schema again.
void Redeclare(SqliteConnection& connection, std::string_view table, std::string_view column, std::string_view straight,
               std::string_view curved) {
  String sql =
      connection.QueryValue<String>("SELECT sql FROM sqlite_master WHERE name = ? COLLATE NOCASE", table).value_or("");
  const size_t at = FindDeclaredType(sql, column, straight);
  if (at == sql.npos) Fail(E_INVALID_GEOMETRY, Format("%s takes no curves.", table));
  sql.replace(at, straight.size(), curved);
  WriteSchema(
      connection,
      [&] { connection.Execute("UPDATE sqlite_master SET sql = ? WHERE name = ? COLLATE NOCASE", sql, table); }, "OFF");
}

}  // namespace

// A table that was never prepared stays as its program declared it.
bool TakesCurves(const DatasetEntry& entry) {
  for (const auto& [straight, curved] : kWiderTypes) {
    if (entry.geometryType == straight) return entry.table->registered;
  }
  return entry.geometryType != "LINESTRING" && entry.geometryType != "POLYGON";
}

void RegisterShapeType(SqliteConnection& connection, std::string_view table, std::string_view column,
                       std::string_view type) {
  Announce(connection, table, column, type);
  for (const auto& [straight, curved] : kWiderTypes) {
    if (type != curved) continue;
    connection.Execute(
        "UPDATE gpkg_geometry_columns SET geometry_type_name = ? "
        "WHERE table_name = ? COLLATE NOCASE AND upper(geometry_type_name) = ?",
        curved, table, straight);
    if (connection.Changes() > 0) return Redeclare(connection, table, column, straight, curved);
  }
}

}  // namespace kelvo::schema
