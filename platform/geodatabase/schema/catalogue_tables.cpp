/*
 * Builds the tables of a geodatabase file: those GeoPackage prescribes, those of the catalogue
 * beside them, and the entries in gpkg_extensions that tell other programs of the latter. The SQL
 * stands in constants, and the functions run these in an order that matters, since later steps
 * read or update what earlier ones have made. CreateGeodatabase does it all for an empty database
 * in one transaction. The other functions open none themselves, so a caller that needs all or
 * nothing has to bring its own. The catalogue's state lies in the single row of kelvo_geodatabase,
 * which is why the updates of it have no WHERE.
 */
#include "geodatabase/schema/catalogue_tables.h"

#include <sqlite3.h>

#include "base/time.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/global_ids.h"

namespace kelvo::schema {
namespace {

// GeoPackage 1.3. Checkers compare these definitions letter by letter with those of the standard.
constexpr std::string_view kGeoPackageCore = R"sql(
PRAGMA application_id = 0x47504B47;
PRAGMA user_version = 10300;
CREATE TABLE gpkg_spatial_ref_sys (
  srs_name TEXT NOT NULL, srs_id INTEGER NOT NULL PRIMARY KEY, organization TEXT NOT NULL,
  organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
INSERT INTO gpkg_spatial_ref_sys VALUES
  ('Undefined Cartesian SRS', -1, 'NONE', -1, 'undefined', 'undefined Cartesian coordinate reference system'),
  ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', 'undefined geographic coordinate reference system'),
  ('WGS 84', 4326, 'EPSG', 4326,
   'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,AUTHORITY["EPSG","7030"]],' ||
   'AUTHORITY["EPSG","6326"]],PRIMEM["Greenwich",0,AUTHORITY["EPSG","8901"]],' ||
   'UNIT["degree",0.0174532925199433,AUTHORITY["EPSG","9122"]],AUTHORITY["EPSG","4326"]]',
   'longitude and latitude in decimal degrees on the WGS 84 spheroid');
CREATE TABLE gpkg_contents (
  table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE, description TEXT DEFAULT '',
  last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')),
  min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE, srs_id INTEGER,
  CONSTRAINT fk_gc_r_srs_id FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys(srs_id));
)sql";

// Those that a GeoPackage may do without.
constexpr std::string_view kGeoPackageOptions = R"sql(
CREATE TABLE IF NOT EXISTS gpkg_geometry_columns (
  table_name TEXT NOT NULL, column_name TEXT NOT NULL, geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL,
  z TINYINT NOT NULL, m TINYINT NOT NULL,
  CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name),
  CONSTRAINT uk_gc_table_name UNIQUE (table_name),
  CONSTRAINT fk_gc_tn FOREIGN KEY (table_name) REFERENCES gpkg_contents(table_name),
  CONSTRAINT fk_gc_srs FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys (srs_id));
CREATE TABLE IF NOT EXISTS gpkg_extensions (
  table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, definition TEXT NOT NULL, scope TEXT NOT NULL,
  CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name));
CREATE TABLE IF NOT EXISTS gpkg_data_columns (
  table_name TEXT NOT NULL, column_name TEXT NOT NULL, name TEXT, title TEXT, description TEXT, mime_type TEXT,
  constraint_name TEXT,
  CONSTRAINT pk_gdc PRIMARY KEY (table_name, column_name),
  CONSTRAINT gdc_tn UNIQUE (table_name, name));
CREATE TABLE IF NOT EXISTS gpkg_data_column_constraints (
  constraint_name TEXT NOT NULL, constraint_type TEXT NOT NULL, value TEXT, min NUMERIC, min_is_inclusive BOOLEAN,
  max NUMERIC, max_is_inclusive BOOLEAN, description TEXT,
  CONSTRAINT gdcc_ntv UNIQUE (constraint_name, constraint_type, value));
INSERT INTO gpkg_extensions(table_name, extension_name, definition, scope)
  SELECT column1, 'gpkg_schema', 'http://www.geopackage.org/spec130/#extension_schema', 'read-write'
  FROM (VALUES ('gpkg_data_columns'), ('gpkg_data_column_constraints'))
  WHERE NOT EXISTS (SELECT 1 FROM gpkg_extensions WHERE table_name = column1);
)sql";

// Columns without a type hold values of any field type. Fields are named, never counted: other programs add columns.
constexpr std::string_view kOurTables = R"sql(
CREATE TABLE kelvo_geodatabase(
  guid TEXT NOT NULL, format INTEGER NOT NULL, version INTEGER NOT NULL, time_zone TEXT NOT NULL,
  last_moment INTEGER NOT NULL DEFAULT 0, busy INTEGER NOT NULL DEFAULT 0, seen INTEGER NOT NULL DEFAULT 0,
  tables_seen INTEGER NOT NULL DEFAULT 0, kept_ids INTEGER NOT NULL DEFAULT 0);
CREATE TABLE kelvo_dataset(
  id INTEGER PRIMARY KEY AUTOINCREMENT, guid TEXT NOT NULL UNIQUE, name TEXT NOT NULL COLLATE NOCASE UNIQUE,
  table_name TEXT, type INTEGER NOT NULL, parent INTEGER NOT NULL DEFAULT 0, spatial_reference TEXT, definition TEXT,
  alias TEXT, model_name TEXT, feature_type INTEGER, class_id TEXT, extension_id TEXT, global_id_field TEXT,
  length_field TEXT, area_field TEXT, subtype_field TEXT, default_subtype INTEGER, creator_field TEXT,
  created_field TEXT, editor_field TEXT, edited_field TEXT, tracking_utc INTEGER,
  registration INTEGER NOT NULL DEFAULT 0, history_since INTEGER NOT NULL DEFAULT -1, cogo INTEGER, editable INTEGER,
  source TEXT);
CREATE TABLE kelvo_field(
  dataset INTEGER NOT NULL, name TEXT NOT NULL COLLATE NOCASE, position INTEGER, type INTEGER, alias TEXT,
  model_name TEXT, length INTEGER, precision INTEGER, scale INTEGER, nullable INTEGER, editable INTEGER,
  required INTEGER, geometry_type INTEGER, domain TEXT COLLATE NOCASE, default_value, PRIMARY KEY(dataset, name));
CREATE TABLE kelvo_domain(
  name TEXT COLLATE NOCASE PRIMARY KEY, type INTEGER, field_type INTEGER, description TEXT, split_policy INTEGER,
  merge_policy INTEGER, low, high);
CREATE TABLE kelvo_domain_code(
  domain TEXT NOT NULL COLLATE NOCASE, position INTEGER, name TEXT, code, PRIMARY KEY(domain, position));
CREATE TABLE kelvo_subtype(
  dataset INTEGER NOT NULL, position INTEGER, code INTEGER, name TEXT, PRIMARY KEY(dataset, code));
CREATE TABLE kelvo_subtype_field(
  dataset INTEGER NOT NULL, code INTEGER, field TEXT COLLATE NOCASE, domain TEXT COLLATE NOCASE, default_value,
  PRIMARY KEY(dataset, code, field));
CREATE TABLE kelvo_relationship(
  dataset INTEGER PRIMARY KEY, origin INTEGER, destination INTEGER, cardinality INTEGER, composite INTEGER,
  attachment INTEGER, by_global_id INTEGER, origin_key TEXT, origin_foreign_key TEXT, destination_key TEXT,
  destination_foreign_key TEXT, forward_label TEXT, backward_label TEXT);
CREATE TABLE kelvo_rule(
  id INTEGER PRIMARY KEY AUTOINCREMENT, dataset INTEGER NOT NULL, position INTEGER, guid TEXT, name TEXT, kind INTEGER,
  events INTEGER, field TEXT, subtype INTEGER, expression TEXT, message TEXT, severity INTEGER, enabled INTEGER);
CREATE TABLE kelvo_field_group(
  id INTEGER PRIMARY KEY, dataset INTEGER NOT NULL, name TEXT, fields TEXT, restrictive INTEGER);
CREATE TABLE kelvo_contingent_value(field_group INTEGER NOT NULL, subtype INTEGER, contents TEXT, retired INTEGER);
CREATE INDEX kelvo_contingent_value_group ON kelvo_contingent_value(field_group);
CREATE TABLE kelvo_class_state(dataset INTEGER PRIMARY KEY, row_count INTEGER, last_edit INTEGER);
CREATE TABLE kelvo_reserved_ids(
  dataset INTEGER NOT NULL, first INTEGER NOT NULL, count INTEGER, session TEXT, PRIMARY KEY(dataset, first));
)sql";

// What other programs have written in tables without a history, until it is followed; `field` and `value` are the keys
// of a deleted row.
constexpr std::string_view kOtherEdits = R"sql(
CREATE TABLE kelvo_other_edit(dataset INTEGER NOT NULL, fid INTEGER NOT NULL, field TEXT, value);
CREATE INDEX kelvo_other_edit_row ON kelvo_other_edit(dataset, fid);
)sql";

// A row for the whole file or for a user's table would make other programs warn against editing.
constexpr std::string_view kListOurTables = R"sql(
DELETE FROM gpkg_extensions WHERE extension_name = 'kelvo_geodatabase';
INSERT INTO gpkg_extensions(table_name, extension_name, definition, scope)
  SELECT name, 'kelvo_geodatabase', 'Catalogue and history of a Kelvo geodatabase', 'read-write'
  FROM sqlite_master WHERE type = 'table' AND name GLOB 'kelvo_*';
)sql";

// In a file without a plain table GDAL would offer each of ours as a layer, unless it finds this.
constexpr std::string_view kHideOurTables = R"sql(
INSERT INTO gpkg_extensions(extension_name, definition, scope)
  SELECT 'gdal_aspatial', 'http://gdal.org/geopackage_aspatial.html', 'read-write'
  WHERE NOT EXISTS (SELECT 1 FROM gpkg_extensions WHERE extension_name = 'gdal_aspatial' AND table_name IS NULL)
    AND NOT EXISTS (SELECT 1 FROM gpkg_contents WHERE data_type = 'attributes');
)sql";

}  // namespace

// The core is made by plain CREATE TABLE, so this fails on a database that already has these
// tables. The options come second, because their foreign keys point to gpkg_contents and
// gpkg_spatial_ref_sys.
void CreateGeoPackage(SqliteConnection& connection) {
  connection.Execute(kGeoPackageCore);
  connection.Execute(SpellRangeEnds(connection, kGeoPackageOptions));
}

// The tables of GeoPackage are added only where they are missing, but those of the catalogue by
// plain CREATE TABLE: a second call on the same file fails instead of mixing two catalogues.
void CreateCatalogueTables(SqliteConnection& connection) {
  // The INSERT at the end of this SQL looks for itself whether the two schema tables are listed.
  // The UNIQUE constraint of gpkg_extensions would let a second row through, since column_name is
  // NULL there and SQLite takes no two NULLs as equal.
  connection.Execute(SpellRangeEnds(connection, kGeoPackageOptions));
  connection.Execute(kOurTables);
  // Kept apart from the other tables because UpdateCatalogueTables runs the same SQL for older
  // files.
  connection.Execute(kOtherEdits);
  CreateCopiedIds(connection);
  CreateRowCounts(connection);
  // The single row. It has to be there before KeepIds, whose UPDATE would otherwise change
  // nothing. The columns that are not named here start at 0 by their defaults.
  connection.Execute("INSERT INTO kelvo_geodatabase(guid, format, version, time_zone) VALUES(?, ?, 0, 'UTC')",
                     GuidText(NewGuid()), kCatalogueFormat);
  // The key of gpkg_contents is a text, so SQLite numbers its rows apart from it, and these
  // numbers are the ids that the tables had until now. With rows 1, 2 and 7 the highest is 7, and
  // the next id that kelvo_dataset gives out by itself is at least 8.
  KeepIds(connection, static_cast<int32_t>(QueryNumber(connection, "SELECT max(rowid) FROM gpkg_contents")));
}

// Notes the highest id in the catalogue and moves the counter of kelvo_dataset up to it, so that
// ids given out later lie above those of the tables listed until now. The row of kelvo_geodatabase
// must exist.
void KeepIds(SqliteConnection& connection, int32_t highest) {
  // ADD COLUMN fails if the column is there, as it is in a new catalogue. The test is for a
  // missing value and not for 0, which is a valid answer.
  if (!ReadKeptIds(connection)) {
    connection.Execute("ALTER TABLE kelvo_geodatabase ADD COLUMN kept_ids INTEGER NOT NULL DEFAULT 0");
  }
  connection.Execute("UPDATE kelvo_geodatabase SET kept_ids = ?", highest);
  // SQLite writes a table's row in sqlite_sequence at the first insert into that table. In a fresh
  // catalogue the UPDATE below would find none. No constraint forbids a second row, hence the NOT
  // EXISTS.
  connection.Execute(R"(
      INSERT INTO sqlite_sequence SELECT 'kelvo_dataset', 0
        WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = 'kelvo_dataset'))");
  // The counter is only raised: at 12, with a highest id of 7, it stays at 12, so the ids of
  // deleted datasets do not come back.
  connection.Execute("UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = 'kelvo_dataset'", highest);
}

std::optional<int32_t> ReadKeptIds(SqliteConnection& connection) {
  // Asks SQLite for the column rather than selecting it, so that an older file gives an answer and
  // not an error. Naming "main" keeps a temporary table of the same name out of it.
  if (sqlite3_table_column_metadata(connection.Handle(), "main", "kelvo_geodatabase", "kept_ids", nullptr, nullptr,
                                    nullptr, nullptr, nullptr) != SQLITE_OK) {
    return {};
  }
  return connection.QueryValue<int32_t>("SELECT kept_ids FROM kelvo_geodatabase");
}

// GDAL may have made the table already. Then it stays as it is, with its counts.
void CreateRowCounts(SqliteConnection& connection) {
  connection.Execute(
      "CREATE TABLE IF NOT EXISTS gpkg_ogr_contents(table_name TEXT NOT NULL PRIMARY KEY, feature_count INTEGER "
      "DEFAULT NULL)");
}

// Neither the new columns nor the table for other programs' edits may exist yet, so this runs once
// for a file, and the raised format at the end records that it has. The steps belong in one
// transaction of the caller. The column kept_ids is left out on purpose: its absence is what
// ReadKeptIds reports for such files.
void UpdateCatalogueTables(SqliteConnection& connection) {
  connection.Execute(R"(
      ALTER TABLE kelvo_geodatabase ADD COLUMN seen INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE kelvo_geodatabase ADD COLUMN tables_seen INTEGER NOT NULL DEFAULT 0;)");
  connection.Execute(kOtherEdits);
  // Nobody knows any more which of the rows until now are other programs'.
  connection.Execute("UPDATE kelvo_geodatabase SET seen = last_moment, format = ?", kCatalogueFormat);
}

// Can be run again after each change: the old entries are deleted and written anew from
// sqlite_master, so that tables which have gone lose theirs.
void ListOurTables(SqliteConnection& connection) {
  // The names are matched by GLOB, where the underscore stands for itself. In LIKE it would match
  // any character.
  connection.Execute(kListOurTables);
  // The entry is for the whole file, so its table_name is NULL and has to be looked for with IS
  // NULL. It is written once, and only while no table is listed as 'attributes'.
  connection.Execute(kHideOurTables);
}

// The version grows by at least one even if the clock stands still or is behind: 500 becomes 501
// at moment 480, and 900 at moment 900.
void RaiseCatalogueVersion(SqliteConnection& connection) {
  // By the clock, so that the next change does not repeat the version of one that was undone.
  connection.Execute("UPDATE kelvo_geodatabase SET version = max(version + 1, ?)", NowMoment());
}

void CreateGeodatabase(SqliteConnection& connection) {
  SqliteTransaction transaction(connection);
  // The core alone, since CreateCatalogueTables adds the optional tables itself.
  connection.Execute(kGeoPackageCore);
  CreateCatalogueTables(connection);
  // After all tables are made, because it lists those that it finds in sqlite_master.
  ListOurTables(connection);
  RaiseCatalogueVersion(connection);
  transaction.Commit();
}

}  // namespace kelvo::schema
