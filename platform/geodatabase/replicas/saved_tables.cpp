#include "geodatabase/replicas/saved_tables.h"

#include "geodatabase/replicas/sent_rows.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/global_ids.h"

namespace kelvo::replicas {
namespace {

// kelvo_need has what each table needs, in this order. Where it `lacks` a column, it gets that, or its column of shapes
// that name. SQLite checks every trigger when a column is renamed, and knows no function of those that keep a spatial
// index. A view that read a pragma would keep our own service from changing any table of the file; so the definition is
// searched for the names, with quotes and without. There a type that ends its column or has a length is none. Where
// the triggers are kept, the table or its column was `renamed`, and holds what was entered since.
constexpr std::string_view kViews = R"(
ALTER TABLE kelvo_delta RENAME TO kelvo_client;
CREATE TABLE kelvo_delta_whole(table_id INTEGER, lacked TEXT);
CREATE TABLE kelvo_need(table_id INTEGER, name TEXT COLLATE NOCASE, lacks TEXT, sql TEXT, renaming TEXT,
  renamed TEXT);
CREATE VIEW kelvo_delta AS SELECT replica, server_gen, sibling_gen, direction, target, ifnull((
  WITH mending(place, sql) AS (
    SELECT n.rowid, iif(kept.name NOT NULL, n.renamed,
      coalesce(replace(n.renaming, '<shape>', replace(g.column_name, '"', '""')), n.sql))
    FROM kelvo_need n
    LEFT JOIN sqlite_master t ON t.type = 'table' AND n.name = t.name
    LEFT JOIN sqlite_master kept ON kept.type = 'trigger' AND kept.name = 'kelvo_log_' || n.table_id || '_update'
      AND (t.name IS NULL OR n.name = kept.tbl_name)
    LEFT JOIN gpkg_geometry_columns g ON n.name = g.table_name
    WHERE iif(n.lacks IS NULL, kept.name IS NULL OR t.name IS NULL, instr(lower(t.sql), lower(n.lacks)) = 0 AND instr(
      replace(replace(replace(lower(t.sql), char(10), ' '), '(', '( '), ',', ', '),
      ' ' || trim(lower(n.lacks), '"') || ' ') = 0))
  SELECT 'BEGIN IMMEDIATE;' || char(10) || group_concat(sql, '') || 'COMMIT;' || char(10) FROM (
    SELECT 0 AS place, printf('DROP %s "%w";%s', type, name, char(10)) AS sql FROM sqlite_master
      WHERE name LIKE 'rtree@_%' ESCAPE '@' AND (type = 'trigger' OR sql LIKE 'CREATE VIRTUAL%')
      AND EXISTS (SELECT 1 FROM mending)
    UNION ALL SELECT place, sql FROM mending ORDER BY place)), '') || script AS script FROM kelvo_client;
CREATE TRIGGER kelvo_delta_update INSTEAD OF UPDATE ON kelvo_delta BEGIN UPDATE kelvo_client
  SET replica = NEW.replica, server_gen = NEW.server_gen, sibling_gen = NEW.sibling_gen, direction = NEW.direction,
    target = NEW.target; END;
)";

constexpr std::string_view kTable = R"($definition;
DELETE FROM gpkg_extensions WHERE extension_name = 'gpkg_rtree_index';
INSERT INTO gpkg_contents(table_name, data_type) SELECT $name, 'attributes'
  WHERE NOT EXISTS (SELECT 1 FROM gpkg_contents WHERE table_name = $name COLLATE NOCASE);
)";

constexpr std::string_view kColumn = R"(ALTER TABLE $T ADD COLUMN $column $type;
INSERT INTO kelvo_delta_whole VALUES($id, $field);
DELETE FROM kelvo_change WHERE table_id = $id AND field = $field;
)";

constexpr std::string_view kStop = R"(CREATE TEMP TABLE kelvo_check(has CONSTRAINT $words CHECK (has));
INSERT INTO kelvo_check VALUES(0);
)";

constexpr std::string_view kShapes = R"(UPDATE gpkg_geometry_columns SET column_name = $shape
  WHERE table_name = $name COLLATE NOCASE;
INSERT INTO gpkg_geometry_columns SELECT $registered
  WHERE NOT EXISTS (SELECT 1 FROM gpkg_geometry_columns WHERE table_name = $name COLLATE NOCASE);
UPDATE gpkg_contents AS c SET data_type = 'features', srs_id = g.srs_id FROM gpkg_geometry_columns g
  WHERE c.table_name = $name COLLATE NOCASE AND g.table_name = $name COLLATE NOCASE;
)";

// A row that was copied may have the id of the first. Other programs give the next copy an id of its own only where the
// column is unique.
constexpr std::string_view kRows = R"(UPDATE $T SET $g = NULL
  WHERE rowid NOT IN (SELECT min(rowid) FROM $T GROUP BY upper(trim($g, '{}')));
$ids;
CREATE UNIQUE INDEX IF NOT EXISTS $index ON $T($g);
$triggers
INSERT INTO kelvo_delta_whole VALUES($id, NULL);
INSERT INTO kelvo_change SELECT NULL, $id, $g, '*' FROM $T;
)";

// What one table needs. Its key may have another name by now.
struct Needs {
  String Fill(std::string_view sql, history::Placeholders values = {}) const {
    return history::Fill(sql, values,
                         {{"T", QuoteName(share.name)},
                          {"name", QuoteText(share.name)},
                          {"g", QuoteName(share.GlobalIdName())},
                          {"id", std::to_string(id)}});
  }

  void Add(std::string_view sql, std::optional<std::string_view> lacks = {},
           std::optional<std::string_view> renaming = {}, std::optional<std::string_view> renamed = {}) const {
    connection.Execute("INSERT INTO kelvo_need VALUES(?, ?, ?, ?, ?, ?)", id, share.name, lacks, sql, renaming,
                       renamed);
  }

  String StopWith(std::string_view words) const { return Fill(kStop, {{"words", QuoteName(words)}}); }

  void AddTable() const {
    const String definition = *connection.QueryValue<String>(
        "SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE", share.name);
    Add(Fill(kTable, {{"definition", Replace(definition, "CREATE TABLE ", "CREATE TABLE IF NOT EXISTS ")}}), {}, {},
        StopWith(Format("The table %s has another name. Give it that name again; or drop it, and it comes back.",
                        share.name)));
  }

  void AddColumn(const Field& field) const {
    const String column = QuoteName(field.name);
    // SQLite lets nobody drop a column whose edits are noted.
    const String renamed =
        StopWith(Format("%s has no column %s any more. Give it that name again.", share.name, field.name));
    if (field.type == FieldType::GlobalID) {
      // Without its ids the server would take all rows for new ones.
      const String lost = StopWith(
          Format("%s lacks its column %s, by which the server knows its rows. Save it with that column; or drop it, "
                 "and it comes back.",
                 share.name, field.name));
      return Add(lost, column, {}, renamed);
    }
    std::optional<String> renaming;
    if (field.type == FieldType::Geometry)
      renaming = Fill("ALTER TABLE $T RENAME COLUMN \"<shape>\" TO $column;\n", {{"column", column}});
    const String anew =
        Fill(kColumn, {{"column", column}, {"type", schema::ColumnType(field)}, {"field", QuoteText(field.name)}});
    const bool isEntered = TakesValues(share, share.Info().fields.Find(field.name));
    Add(anew, column, renaming, isEntered ? renamed : anew);
  }

  void AddRows() const {
    const std::optional<String> registered = connection.QueryValue<String>(
        R"(SELECT printf('%Q, %Q, %Q, %d, %d, %d', table_name, column_name, geometry_type_name, srs_id, z, m)
           FROM gpkg_geometry_columns WHERE table_name = ? COLLATE NOCASE)",
        share.name);
    const int shape = share.fields.FindType(FieldType::Geometry);
    if (registered && shape >= 0)
      Add(Fill(kShapes, {{"shape", QuoteText(share.fields[shape].name)}, {"registered", *registered}}));

    const String key = QuoteName(share.Info().fields[share.Info().objectId].name);
    String triggers;
    SqliteStatement own(connection,
                        "SELECT name, sql FROM sqlite_master WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE",
                        share.name);
    while (own.Next()) {
      triggers +=
          Format("DROP TRIGGER IF EXISTS %s;\n%s;\n", QuoteName(own.Text(0)), Replace(own.Text(1), key, "rowid"));
    }
    Add(Fill(kRows, {{"ids", schema::FormGlobalIdsSql(share.name, share.GlobalIdName())},
                     {"index", QuoteName(Format("kelvo_need_%d", id))},
                     {"triggers", triggers}}));
  }

  SqliteConnection& connection;
  const Share& share;
  int id;
};

}  // namespace

void MendSavedTables(SqliteConnection& connection, const std::deque<Share>& shares) {
  connection.Execute(kViews);
  std::vector<Needs> needs;
  for (const Share& share : shares) needs.push_back({connection, share, static_cast<int>(needs.size()) + 1});
  // Triggers name other tables, and SQLite checks them all when one is changed.
  for (const Needs& table : needs) table.AddTable();
  for (const Needs& table : needs) {
    for (const Field& field : table.share.fields) {
      if (field.type != FieldType::OID) table.AddColumn(field);
    }
  }
  for (const Needs& table : needs) table.AddRows();
}

}  // namespace kelvo::replicas
