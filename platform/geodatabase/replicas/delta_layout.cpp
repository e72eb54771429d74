/*
 * Keeps the layout of a delta in one place: head, table list, results and a change table for each
 * table and kind that has rows. The functions that create tables return text, so that the same SQL
 * can run at once or become part of a script, while the two Write functions fill head and list
 * over a connection.
 */
#include "geodatabase/replicas/delta_layout.h"

#include "geodatabase/replicas/registry.h"
#include "geodatabase/schema/column_types.h"

namespace kelvo::replicas {

// WriteHead and WriteTableRecord insert by position, so a column added or moved here must be added
// or moved there too. The reader selects by name.
String HeadTablesSql(std::string_view schema) {
  return Fill(R"(CREATE TABLE $schema.kelvo_delta(replica TEXT, server_gen INTEGER, sibling_gen INTEGER,
  direction INTEGER, target INTEGER, script TEXT);
CREATE TABLE $schema.kelvo_delta_table(id INTEGER PRIMARY KEY, name TEXT UNIQUE, dataset_type INTEGER, layer_id INTEGER,
  is_attachment INTEGER, parent TEXT, server_gen INTEGER, sibling_gen INTEGER, last_change INTEGER);
)",
              {{"schema", schema}});
}

// DeltaWriter fills these six columns by position, in this order.
String ResultTableSql(std::string_view schema) {
  return Fill(R"(CREATE TABLE $schema.kelvo_delta_result(table_id INTEGER, kind INTEGER, global_id TEXT,
  object_id INTEGER, code INTEGER, description TEXT);
)",
              {{"schema", schema}});
}

String ChangeTableSql(std::string_view schema, std::string_view name, const Fields& fields, int32_t srsId) {
  std::vector<String> columns;
  for (const Field& field : fields) {
    const char* key = field.type == FieldType::OID ? " PRIMARY KEY" : "";
    columns.push_back(QuoteName(field.name) + " " + schema::ColumnType(field) + key);
  }
  String sql = Format("CREATE TABLE %s.%s(%s);\n", schema, QuoteName(name), Join(columns, ", "));
  // With a geometry field the table is registered as features under `srsId` and described in
  // gpkg_geometry_columns as well. Without one it counts as attributes, and `srsId` goes unused.
  const int position = fields.FindType(FieldType::Geometry);
  sql += Format("INSERT INTO %s.gpkg_contents(table_name, data_type, srs_id) VALUES(%s, %s);\n", schema,
                QuoteText(name), position < 0 ? "'attributes', NULL" : Format("'features', %d", srsId));
  if (position < 0) return sql;
  const Field& shape = fields[position];
  return sql + Format("INSERT INTO %s.gpkg_geometry_columns VALUES(%s, %s, '%s', %d, %d, %d);\n", schema,
                      QuoteText(name), QuoteText(shape.name), schema::ColumnType(shape), srsId, int{shape.hasZ},
                      int{shape.hasM});
}

// An update of roads gives T_ROADS_Updates. Writer and reader both build the name here, which is
// how they find the same table.
String ChangeTableName(std::string_view table, Change kind) {
  const char* suffix = kind == Change::Insert ? "Inserts" : kind == Change::Update ? "Updates" : "Deletes";
  return Format("T_%s_%s", ToUpper(table), suffix);
}

// The download leaves the OID empty: the global id is what names the row to delete.
const Fields& FieldsOfDeletes() {
  static const Fields fields = {{.name = "OID", .type = FieldType::OID},
                                {.name = String(kDeletedGlobalId), .type = FieldType::GlobalID}};
  return fields;
}

void WriteHead(SqliteConnection& connection, const DeltaHeader& header, std::string_view script) {
  connection.Execute("INSERT INTO kelvo_delta VALUES(?, ?, ?, ?, ?, ?)", header.replica, header.serverGen,
                     header.siblingGen, header.direction, header.target, script);
}

// `table.id` must be set already, since results refer to it. Names go in upper case, as in
// ChangeTableName.
void WriteTableRecord(SqliteConnection& connection, const DeltaTable& table) {
  connection.Execute("INSERT INTO kelvo_delta_table VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?)", table.id, ToUpper(table.name),
                     table.datasetType, table.layerId, table.isAttachment, ToUpper(table.parent), table.serverGen,
                     table.siblingGen, table.lastChange);
}

}  // namespace kelvo::replicas
