/*
 * Writes the SQL by which a copy records its own edits and takes in those of the server.
 * MakeClient numbers the tables, gives them triggers that fill the log kelvo_change, and hands the
 * upload script to WriteHead. DownloadScript builds one transaction that checks the generation,
 * drops log entries that are settled, and writes the delta's rows around the edits that still
 * wait. Both scripts expect the other file attached as `delta`. The log ties them together: the
 * upload reads from it what to send, and the download must neither lose open entries nor leave its
 * own writes there.
 */
#include "geodatabase/replicas/client_file.h"

#include <algorithm>

#include "geodatabase/attachments.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/replicas/delta_layout.h"
#include "geodatabase/replicas/saved_tables.h"
#include "geodatabase/replicas/sent_rows.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/schema/table_layout.h"

namespace kelvo::replicas {
namespace {

// The field tells the kind of entry: '*' is an insert, an empty text a delete, and otherwise it is
// the name of a changed field. AUTOINCREMENT does not give a number again after the log was
// emptied, so "up to n" keeps its meaning between an upload and its answer.
constexpr std::string_view kLog = R"(
CREATE TABLE kelvo_change(n INTEGER PRIMARY KEY AUTOINCREMENT, table_id INTEGER, global_id TEXT, field TEXT);
CREATE INDEX kelvo_change_row ON kelvo_change(table_id, global_id);)";

// A row that comes without a proper global id gets it by an update, which then stands for the insert. A REPLACE takes
// a row away without running the trigger of deletes.
constexpr std::string_view kLogTriggers = R"(
CREATE TRIGGER kelvo_log_$id_insert AFTER INSERT ON $T WHEN NOT $newLacks BEGIN $log (NULL, $id, NEW.$g, '*'); END;
CREATE TRIGGER kelvo_log_$id_named AFTER UPDATE OF $g ON $T WHEN $oldLacks BEGIN $log (NULL, $id, NEW.$g, '*'); END;
CREATE TRIGGER kelvo_log_$id_delete AFTER DELETE ON $T BEGIN $log (NULL, $id, OLD.$g, ''); END;
CREATE TRIGGER kelvo_log_$id_replace BEFORE INSERT ON $T BEGIN
  INSERT INTO kelvo_change SELECT NULL, $id, $g, '' FROM $T WHERE $key = NEW.$key AND $g IS NOT NEW.$g; END;
CREATE TRIGGER kelvo_log_$id_update AFTER UPDATE ON $T WHEN NOT $oldLacks BEGIN
  SELECT RAISE(ABORT, 'A row keeps its global id.') WHERE NEW.$g IS NOT OLD.$g;$fields
END;)";

// Attachments that were added or changed with SQL.
constexpr std::string_view kSizeTriggers = R"(
CREATE TRIGGER kelvo_size_$id_insert AFTER INSERT ON $T WHEN NEW.$size IS NOT length(NEW.$data) BEGIN
  UPDATE $T SET $size = length(NEW.$data) WHERE $key = NEW.$key; END;
CREATE TRIGGER kelvo_size_$id_update AFTER UPDATE OF $data ON $T WHEN NEW.$size IS NOT length(NEW.$data) BEGIN
  UPDATE $T SET $size = length(NEW.$data) WHERE $key = NEW.$key; END;)";

// WHERE 0 copies the columns of a table without its rows. Each table's record takes along the
// highest log number at this moment, or 0, which marks how far the upload reaches. The transaction
// that begins here is closed by the COMMIT that MakeClient appends.
constexpr std::string_view kUploadHead = R"(BEGIN;
PRAGMA delta.application_id = 0x47504B47;
PRAGMA delta.user_version = 10300;
CREATE TABLE delta.gpkg_spatial_ref_sys AS SELECT * FROM main.gpkg_spatial_ref_sys;
CREATE TABLE delta.gpkg_contents AS SELECT * FROM main.gpkg_contents WHERE 0;
CREATE TABLE delta.gpkg_geometry_columns AS SELECT * FROM main.gpkg_geometry_columns WHERE 0;
$tables INSERT INTO delta.kelvo_delta SELECT replica, server_gen, sibling_gen, direction, target, NULL FROM main.kelvo_delta;
INSERT INTO delta.kelvo_delta_table SELECT id, name, dataset_type, layer_id, is_attachment, parent, server_gen,
  sibling_gen, (SELECT coalesce(max(n), 0) FROM main.kelvo_change WHERE table_id = t.id) FROM main.kelvo_delta_table t;
CREATE TABLE delta.kelvo_delta_whole AS SELECT * FROM main.kelvo_delta_whole;
)";

// A new row that was changed afterwards is an update too: the server may have its insert from an answer that was lost.
// A row that is missing was not deleted, unless the log says so: another program may have saved a part of the table.
constexpr std::string_view kUploadRows = R"(INSERT INTO delta.$inserts SELECT $columns FROM main.$T r
  WHERE r.$g IN (SELECT global_id FROM main.kelvo_change WHERE table_id = $id AND field = '*');
INSERT INTO delta.$updates SELECT $columns, c.fields FROM main.$T r JOIN (
  SELECT global_id, json_group_array(DISTINCT field) AS fields FROM main.kelvo_change
  WHERE table_id = $id AND field NOT IN ('*', '') GROUP BY global_id) c ON c.global_id = r.$g;
INSERT INTO delta.$deletes SELECT DISTINCT NULL, c.global_id FROM main.kelvo_change c
  WHERE c.table_id = $id AND c.field = '' AND NOT EXISTS (SELECT 1 FROM main.$T r WHERE r.$g = c.global_id);
)";

// Outside of a trigger only a constraint can fail with words of our own.
constexpr std::string_view kDownloadHead = R"(BEGIN IMMEDIATE;
CREATE TEMP TABLE kelvo_check(mine CONSTRAINT "This download is for another replica." CHECK (mine),
  fits CONSTRAINT "This download does not follow on what the replica has. Synchronise again." CHECK (fits),
  known CONSTRAINT "The server's data was replaced by a backup that is older than this replica. Take a new one."
    CHECK (known));
INSERT INTO kelvo_check(mine) VALUES(EXISTS (SELECT 1 FROM main.kelvo_delta WHERE replica = $replica));
)";

// Older copies would take a row under the id of another once a layer was saved over itself; the oldest have no such
// table.
constexpr std::string_view kMakeIdsUnique = R"(CREATE TABLE IF NOT EXISTS main.kelvo_need(sql TEXT);
UPDATE main.kelvo_need SET sql = replace(sql, 'CREATE INDEX', 'CREATE UNIQUE INDEX')
  WHERE instr(sql, 'CREATE INDEX');
)";

// With $last = 40, entry 41 stays, since it was made after what is being answered. Entries of rows
// that the delta's results list with a negative object id stay too. The tables are matched by
// name, because the result's number is one of the delta file.
constexpr std::string_view kForget = R"(DELETE FROM main.kelvo_change WHERE table_id = $id AND n <= $last
  AND global_id NOT IN (SELECT r.global_id FROM delta.kelvo_delta_result r JOIN delta.kelvo_delta_table t
    ON t.id = r.table_id WHERE t.name = $name AND r.object_id < 0)$waiting;
)";

// Of a new row the server has all but the hidden fields.
constexpr std::string_view kKeepHiddenValues = R"(INSERT INTO main.kelvo_change SELECT NULL, $id, r.$g, $field
  FROM main.$T r WHERE r.$column NOT NULL
  AND r.$g IN (SELECT global_id FROM main.kelvo_change WHERE table_id = $id AND field = '*')
  AND r.$g NOT IN (SELECT global_id FROM main.kelvo_change WHERE table_id = $id AND field = $field);
)";

// A program may have made one in the copy, whose triggers call functions that plain SQLite lacks.
constexpr std::string_view kSpatialTriggerNames[] = {"insert",  "update1", "update2", "update3", "update4",
                                                     "update5", "update6", "update7", "delete"};

// Gives no SQL for a table without shapes. The triggers must be gone before the download writes
// rows, or they would run with each of them.
String DropSpatialIndexOf(const Share& share) {
  if (share.Info().shape < 0) return {};
  const String index = schema::SpatialIndexName(share.name, share.Info().fields[share.Info().shape].name);
  String script;
  for (const std::string_view name : kSpatialTriggerNames) {
    script += Format("DROP TRIGGER IF EXISTS main.%s;\n", QuoteName(index + "_" + String(name)));
  }
  // Index and registration go together; an entry left in gpkg_extensions would announce an index
  // that is no longer there.
  return script + Format(
                      "DROP TABLE IF EXISTS main.%s;\nDELETE FROM main.gpkg_extensions WHERE table_name = %s "
                      "COLLATE NOCASE AND extension_name = 'gpkg_rtree_index';\n",
                      QuoteName(index), QuoteText(share.name));
}

// The server has or had this row of ours, though its answer never came: from here on only changed fields go up.
constexpr std::string_view kForgetInserts = R"(DELETE FROM main.kelvo_change AS c WHERE table_id = $id AND field = '*'
  AND global_id IN (SELECT $column FROM delta.$rows) AND NOT EXISTS (SELECT 1 FROM main.kelvo_change d
    WHERE d.table_id = c.table_id AND d.global_id = c.global_id AND d.field = '');
)";

// But it may have come while a field was hidden.
constexpr std::string_view kKeepMissingValues = R"(INSERT INTO main.kelvo_change SELECT NULL, $id, r.$g, $field
  FROM main.$T r JOIN delta.$rows d ON d.$g = r.$g WHERE d.$column IS NULL AND r.$column NOT NULL
  AND r.$g IN (SELECT global_id FROM main.kelvo_change WHERE table_id = $id AND field = '*');
)";

// Must run after the settled entries are gone and before any row is written. The download's own
// writes fire the log triggers, so from then on kelvo_change mixes both; kelvo_held keeps what was
// open before, and kelvo_mark the number after which entries are the download's own. The key folds
// repeated changes of one field into one entry.
constexpr std::string_view kHoldLog =
    R"(CREATE TEMP TABLE kelvo_mark AS SELECT coalesce(max(n), 0) AS n FROM main.kelvo_change;
CREATE TEMP TABLE kelvo_held(table_id INTEGER, global_id TEXT, field TEXT, PRIMARY KEY(table_id, global_id, field));
INSERT OR IGNORE INTO kelvo_held SELECT table_id, global_id, field FROM main.kelvo_change;
)";

// A row with an edit that still waits is kept although the server has deleted it.
constexpr std::string_view kDeleteRows = R"(DELETE FROM main.$T WHERE $g IN (SELECT "GlobalID" FROM delta.$rows)
  AND $g NOT IN (SELECT global_id FROM kelvo_held WHERE table_id = $id);
)";

// New rows take the server's object ids where these are free.
constexpr std::string_view kWriteRows = R"(UPDATE main.$T AS r SET $g = r.$g$assignments
  FROM delta.$rows d WHERE d.$g = r.$g;
INSERT INTO main.$T($names) SELECT $withId FROM delta.$rows d WHERE $isNew
  AND NOT EXISTS (SELECT 1 FROM main.$T r WHERE r.rowid = d.$key);
INSERT INTO main.$T($names) SELECT $withoutId FROM delta.$rows d WHERE $isNew;
)";

// Where other programs zoom to. One that is not known stays so.
constexpr std::string_view kWidenExtent = R"(UPDATE main.gpkg_contents AS c SET min_x = min(c.min_x, d.min_x),
  min_y = min(c.min_y, d.min_y), max_x = max(c.max_x, d.max_x), max_y = max(c.max_y, d.max_y)
  FROM delta.gpkg_contents d WHERE d.table_name = $rows AND d.min_x NOT NULL AND c.table_name = $table COLLATE NOCASE;
)";

// Entries above the mark come from the download's own writes; left in place, they would go up as
// edits of the client. Dropping the temporary tables lets the next download on the same connection
// create them again.
constexpr std::string_view kDownloadTail = R"(DELETE FROM main.kelvo_change WHERE n > (SELECT n FROM kelvo_mark);
DROP TABLE kelvo_check;
DROP TABLE kelvo_mark;
DROP TABLE kelvo_held;
DROP TABLE IF EXISTS kelvo_named;
COMMIT;
)";

// Programs write all columns of a row back, dates and the heads of shapes in a form of their own. That is no change.
String Essence(const Field& field, std::string_view row) {
  const String value = String(row) + QuoteName(field.name);
  // Two spellings of one moment give the same Julian day. Text that julianday cannot read is
  // compared as it stands.
  if (field.type == FieldType::Date) return Format("coalesce(julianday(%1), %1)", value);
  if (field.type != FieldType::Geometry) return value;
  // Skips the head of a GeoPackage shape, 8 bytes and an envelope whose length follows from the
  // flags in byte 4. Flags of hex 03 end in 3, which picks the fourth character, 2, so the
  // comparison starts at byte 9 + 16 * 2 = 41, behind an envelope of 32 bytes.
  return Format("substr(%1, 9 + 16 * substr('0022333344', instr('0123456789', substr(hex(substr(%1, 4, 1)), 2)), 1))",
                value);
}

// SQL about the table of one share in the replica file; `id` is SQL for its number there.
struct TableSql {
  String operator()(std::string_view sql, history::Placeholders values = {}) const {
    const TableInfo& info = share.Info();
    // $name is in upper case, the form in which the table records are searched, while $T keeps the
    // name as it is.
    return Fill(sql, values,
                {{"T", QuoteName(share.name)},
                 {"name", QuoteText(ToUpper(share.name))},
                 {"g", QuoteName(share.GlobalIdName())},
                 {"key", QuoteName(info.fields[info.objectId].name)},
                 {"id", id}});
  }
  String Changes(Change kind) const { return QuoteName(ChangeTableName(share.name, kind)); }

  // Held by reference, so the share must outlive this.
  const Share& share;
  String id;
};

// Of the copy, whose key may have another name by now.
String ColumnsOfCopy(const Fields& fields, std::string_view prefix = "") {
  std::vector<String> columns;
  for (const Field& field : fields) {
    columns.push_back(String(prefix) + (field.type == FieldType::OID ? "rowid" : QuoteName(field.name)));
  }
  return Join(columns, ", ");
}

// An update logs one entry for each field that really changed. Attachment tables get the size
// triggers as well.
String LogTriggers(const TableSql& sql) {
  const TableInfo& info = sql.share.Info();
  String fields;
  for (const Field& field : sql.share.fields) {
    // A change of a field that is passed over here leaves no entry, and so does not go up by
    // itself.
    if (!TakesValues(sql.share, info.fields.Find(field.name))) continue;
    // IS NOT treats two nulls as equal, where <> would give null and miss a change from or to
    // null.
    fields += sql("\n  INSERT INTO kelvo_change SELECT NULL, $id, NEW.$g, $field WHERE $new IS NOT $old;",
                  {{"field", QuoteText(field.name)}, {"new", Essence(field, "NEW.")}, {"old", Essence(field, "OLD.")}});
  }
  return sql(kLogTriggers, {{"log", "INSERT INTO kelvo_change VALUES"},
                            {"newLacks", schema::LacksGlobalId(sql("NEW.$g"))},
                            {"oldLacks", schema::LacksGlobalId(sql("OLD.$g"))},
                            {"fields", fields}}) +
         (sql.share.kind == Share::Kind::Attachments
              ? sql(kSizeTriggers, {{"size", QuoteName(info.fields[RoleOf(info.fields, AttachmentRole::Size)].name)},
                                    {"data", QuoteName(info.fields[RoleOf(info.fields, AttachmentRole::Data)].name)}})
              : "");
}

// Makes the part of the upload script for one table: first the three tables of inserts, updates
// and deletes in the delta, then the statements that fill them from the log.
String UploadOf(const TableSql& sql, int32_t srsId) {
  const Share& share = sql.share;
  Fields ofUpdates = share.fields;
  // Has to be the last column, because kUploadRows inserts by position and selects the list of
  // changed fields behind the row's own columns.
  ofUpdates.Add({.name = String(kChangedFields), .type = FieldType::String});
  const auto table = [&](Change kind, const Fields& fields) {
    return ChangeTableSql("delta", ChangeTableName(share.name, kind), fields, srsId);
  };
  return table(Change::Insert, share.fields) + table(Change::Update, ofUpdates) +
         table(Change::Delete, FieldsOfDeletes()) +
         sql(kUploadRows, {{"inserts", sql.Changes(Change::Insert)},
                           {"updates", sql.Changes(Change::Update)},
                           {"deletes", sql.Changes(Change::Delete)},
                           {"columns", ColumnsOfCopy(share.fields, "r.")}});
}

// A column of the delta's row `d` as the copy is to have it. Object ids are each file's own, also those of parents.
String ValueInCopy(const Share& share, const Field& field, const NamedRows& named) {
  const Fields& fields = share.Info().fields;
  // Only the parent's object id of an attachment needs a lookup; NamedRows answers for all other
  // columns.
  const bool isOfParent = share.kind == Share::Kind::Attachments &&
                          fields.Find(field.name) == RoleOf(fields, AttachmentRole::ParentObjectId);
  if (!isOfParent) return named.ValueOf(share, field);
  const Share::Link& link = share.links[0];
  const TableInfo& parent = link.other->Info();
  // Finds the parent by the linked field and takes its number in the copy: a parent that is row 12
  // on the server may be row 7 here. The parent's row must be there when this runs, or the result
  // is null.
  return Format("(SELECT p.rowid FROM main.%s p WHERE p.%s = d.%s)", QuoteName(link.other->name),
                QuoteName(parent.fields[link.others].name), QuoteName(fields[link.own].name));
}

// What the log still holds stays as it is, and goes up next time.
String WriteRows(const TableSql& sql, Change kind, const NamedRows& named) {
  // The bracket stays open: the assignments add a condition on the field before closing it, and
  // isNew closes it at once.
  const String held = sql("EXISTS (SELECT 1 FROM kelvo_held h WHERE h.table_id = $id AND h.global_id = d.$g");
  String assignments;
  std::vector<String> withId, withoutId;
  for (const Field& field : sql.share.fields) {
    const String name = QuoteName(field.name), value = ValueInCopy(sql.share, field, named);
    withId.push_back(value);
    // With NULL SQLite chooses a free id. The second insert of kWriteRows uses this for the rows
    // whose id was taken; those that the first has written are no longer new by then.
    withoutId.push_back(field.type == FieldType::OID ? "NULL" : value);
    // The global id is the key of the match, and kWriteRows sets it to itself. That is why each
    // further assignment can begin with a comma, and the list is never empty.
    if (field.type == FieldType::OID || field.type == FieldType::GlobalID) continue;
    // If the client has changed only the name, and the server sends a name and a size, the
    // client's name stays and the server's size is taken. An entry '*' protects the whole row.
    assignments += Format(",\n  %1 = CASE WHEN %2 AND h.field IN ('*', %3)) THEN r.%1 ELSE %4 END", name, held,
                          QuoteText(field.name), value);
  }
  // A row that the copy lacks is not new while the log still holds something about it. Otherwise a
  // row that the client has just deleted would come back before its delete has gone up.
  const String isNew = sql("NOT EXISTS (SELECT 1 FROM main.$T r WHERE r.$g = d.$g) AND NOT ") + held + ")";
  return sql(kWriteRows, {{"rows", sql.Changes(kind)},
                          {"assignments", assignments},
                          {"names", ColumnsOfCopy(sql.share.fields)},
                          {"withId", Join(withId, ", ")},
                          {"withoutId", Join(withoutId, ", ")},
                          {"isNew", isNew}});
}

// The download script does not know the table's number in the copy, so it looks it up by name when
// it runs. MakeClient, which gives the numbers out, writes them as literals.
TableSql SqlOf(const ScriptTable& table) {
  return {*table.share,
          Format("(SELECT id FROM main.kelvo_delta_table WHERE name = %s)", QuoteText(ToUpper(table.share->name)))};
}

bool Has(const ScriptTable& table, Change kind) { return std::ranges::count(table.kinds, kind) > 0; }

// Those of hidden fields, while their rows are there.
String EditsThatWait(const TableSql& sql, const ScriptTable& table, const std::vector<String>& hidden) {
  // Gives a further condition for kForget, or nothing when no field is hidden. The names in
  // `hidden` are already quoted as SQL text.
  if (hidden.empty()) return {};
  String rows = sql("SELECT $g FROM main.$T");
  if (Has(table, Change::Delete)) {
    // The rows still stand in the copy at this point, since Apply comes later, so those about to
    // be deleted are taken off here.
    rows += Format(" EXCEPT SELECT %s FROM delta.%s", QuoteName(kDeletedGlobalId), sql.Changes(Change::Delete));
  }
  return Format("\n  AND NOT (field IN (%s) AND global_id IN (%s))", Join(hidden, ", "), rows);
}

// Refuses a download that does not fit, then removes from the log what the server has settled. The
// statements build on each other: whatever searches for '*' entries must run before the statement
// that deletes them.
String CheckAndForget(const Replica& replica, const ScriptTable& table) {
  const TableSql sql = SqlOf(table);
  String script;
  if (table.from > 0 && table.share->kind != Share::Kind::Attachments) {
    const String holder =
        replica.model == SyncModel::PerLayer ? sql("kelvo_delta_table WHERE name = $name") : "kelvo_delta";
    // Both ends are allowed. With 100 to 120 a copy at 110 passes and one at 90 fails, as it would
    // miss what happened in between; one at 120 may take the same download again.
    script += Format("INSERT INTO kelvo_check(fits) SELECT server_gen BETWEEN %d AND %d FROM main.%s;\n", table.from,
                     table.to, holder);
  }
  std::vector<String> hidden;
  for (const String& field : table.hidden) {
    hidden.push_back(QuoteText(field));
    // Must precede kForget, which may remove the '*' entries by which the new rows are found. The
    // entries added here get numbers above all earlier ones.
    script += sql(kKeepHiddenValues, {{"field", hidden.back()}, {"column", QuoteName(field)}});
  }
  if (table.lastChange > 0) {
    script +=
        sql(kForget, {{"last", std::to_string(table.lastChange)}, {"waiting", EditsThatWait(sql, table, hidden)}});
  }
  if (table.isWhole) script += sql("DELETE FROM main.kelvo_delta_whole WHERE table_id = $id;\n");
  for (const Field& field : table.share->fields) {
    // The condition does not depend on the field: either the loop runs for all of them or it ends
    // at once.
    if (!table.hasMissedSome || !Has(table, Change::Insert)) break;
    if (table.share->Info().IsMaintained(table.share->Info().fields.Find(field.name))) continue;
    // Also needs the '*' entries, so it has to stand before kForgetInserts.
    script += sql(
        kKeepMissingValues,
        {{"field", QuoteText(field.name)}, {"column", QuoteName(field.name)}, {"rows", sql.Changes(Change::Insert)}});
  }
  // An insert and a delete from the server both show that it knows the row. Once '*' is gone, a
  // row without other entries is free to be overwritten or deleted by Apply.
  for (const Change kind : {Change::Insert, Change::Delete}) {
    const String column = kind == Change::Delete ? QuoteName(kDeletedGlobalId) : sql("$g");
    if (Has(table, kind)) script += sql(kForgetInserts, {{"column", column}, {"rows", sql.Changes(kind)}});
  }
  return script;
}

// Deletes come first, which frees their object ids for new rows.
String Apply(const ScriptTable& table, const NamedRows& named) {
  const TableSql sql = SqlOf(table);
  String script;
  if (Has(table, Change::Delete)) script += sql(kDeleteRows, {{"rows", sql.Changes(Change::Delete)}});
  // Inserts and updates go through the same statements, so an update of a row that the copy lacks
  // adds it, and an insert of one that it has changes it.
  for (const Change kind : {Change::Insert, Change::Update}) {
    if (!Has(table, kind)) continue;
    script += WriteRows(sql, kind, named);
    if (table.share->Info().shape < 0) continue;
    script += sql(kWidenExtent, {{"rows", QuoteText(ChangeTableName(table.share->name, kind))},
                                 {"table", QuoteText(table.share->name)}});
  }
  // Without a step forward the table keeps its generation, though rows may have been written.
  if (table.to <= table.from) return script;
  return script + sql("UPDATE main.kelvo_delta_table SET server_gen = $to WHERE name = $name;\n",
                      {{"to", std::to_string(table.to)}});
}

// Programs that save a whole table may number its rows anew.
String FollowNumbers(std::span<const ScriptTable> tables, const NamedRows& named) {
  // Sets the parent ids of all attachments anew when the parent's table came as a whole.
  String script;
  for (const ScriptTable& table : tables) {
    const Share& share = *table.share;
    const auto isNumberedAnew = [&](const ScriptTable& other) {
      return other.isWhole && other.share == share.links[0].other;
    };
    // The kind has to be asked first: isNumberedAnew uses links[0], which for attachments leads to
    // the parent.
    if (share.kind != Share::Kind::Attachments || std::ranges::none_of(tables, isNumberedAnew)) continue;
    const Field& parent = share.Info().fields[RoleOf(share.Info().fields, AttachmentRole::ParentObjectId)];
    // The alias d matters: ValueInCopy reads the linked field from `d`, which is the delta's row
    // elsewhere and the copy's own row here.
    script += SqlOf(table)("UPDATE main.$T AS d SET $parent = $row;\n",
                           {{"parent", QuoteName(parent.name)}, {"row", ValueInCopy(share, parent, named)}});
  }
  return script;
}

// Leaves out columns that are maintained for the user and those that the replica does not take.
void AddComputedDefaults(SqliteConnection& connection, const Share& share) {
  for (const auto& [field, expression] : share.entry->computedDefaults) {
    const String& column = share.Info().fields[field].name;
    if (share.Info().IsMaintained(field) || share.fields.Find(column) < 0) continue;
    schema::AddComputedDefault(connection, share.name, column, expression);
  }
}

}  // namespace

// An attachment table has the layer and generations of its parent's dataset. Its parent is named,
// while that of a layer is empty; DownloadScript relies on this when it asks for the lowest
// generation of the layers.
DeltaTable RecordOf(const Share& share, const Replica& replica) {
  const bool isLayer = share.kind != Share::Kind::Attachments;
  const Share& owner = isLayer ? share : *share.links[0].other;
  const ReplicaDataset& dataset = replica.description.datasets[owner.dataset];
  return {.name = share.name,
          .parent = isLayer ? "" : owner.name,
          .datasetType = share.entry->type,
          .layerId = dataset.layerId,
          .isAttachment = !isLayer,
          .serverGen = dataset.serverGen,
          .siblingGen = dataset.siblingGen};
}

// Turns a file whose tables exist into a copy that can synchronise. Everything happens inside one
// schema change that is committed at the end. Rows already in the file leave no log entries, as
// the triggers are made only here.
void MakeClient(IWorkspace& file, Scope& scope, const Replica& replica) {
  schema::SchemaChange change(file);
  change.Start();
  SqliteConnection& connection = change.Connection();
  // Comes first because the table records and the triggers below refer to these tables.
  connection.Execute(HeadTablesSql("main") + String(kLog));
  String rows;
  std::optional<schema::SchemaBatch> batch(connection);
  int32_t id = 0;
  for (const Share& share : scope.Shares()) {
    DeltaTable record = RecordOf(share, replica);
    // Numbers run from 1 in the order of the shares. They are fixed in the triggers and the upload
    // script, so a record must not be renumbered later.
    record.id = ++id;
    WriteTableRecord(connection, record);
    const TableSql sql{share, std::to_string(id)};
    // A relationship that came later has given them back to its classes.
    history::DropNoteTriggers(connection, FindEntry(*file.GetStore().GetCatalogue(), share.name)->id);
    schema::CreateTriggers(connection, share.name, LogTriggers(sql));
    rows += UploadOf(sql, FindEntry(*file.GetStore().GetCatalogue(), share.name)->srsId);
  }
  batch->Flush();
  // They change a table's words one after the other, and must not wait for each other.
  batch.reset();
  for (const Share& share : scope.Shares()) AddComputedDefaults(connection, share);
  // The upload is complete text by now: the head opens the transaction, the parts of the tables
  // follow, and COMMIT ends it.
  WriteHead(connection, {replica.id, replica.serverGen, replica.siblingGen, replica.direction, replica.target},
            Fill(kUploadHead, {{"tables", HeadTablesSql("delta")}}) + rows + "COMMIT;\n");
  MendSavedTables(connection, scope.Shares());
  change.Commit();
}

// Strings the steps together in the order they need: checks and clearing of the log for all
// tables, the snapshot of what is left, the rows, then the generations. BEGIN IMMEDIATE in the
// head and COMMIT in the tail make it one transaction.
String DownloadScript(const Replica& replica, std::span<const ScriptTable> tables, const NamedRows& named,
                      Moment moment) {
  String script = Fill(kDownloadHead, {{"replica", QuoteText(replica.id)}});
  if (replica.target == SyncTarget::Client && replica.handedOut > 0) {
    std::vector<String> answers;
    for (const Moment answer : replica.answers) answers.push_back(std::to_string(answer));
    // With 50 handed out, an open answer 60 and the moment 80, a copy at 40, 60 or 90 passes and
    // one at 70 fails. Without answers the list is empty, which SQLite accepts and finds nothing
    // in.
    script += Format(
        "INSERT INTO kelvo_check(known) SELECT sibling_gen <= %d OR sibling_gen IN (%s) OR sibling_gen > %d FROM "
        "main.kelvo_delta;\n",
        replica.handedOut, Join(answers, ", "), moment);
  }
  for (const ScriptTable& table : tables) {
    script += CheckAndForget(replica, table);
    // A table that gets no rows keeps its spatial index.
    if (!table.kinds.empty()) script += DropSpatialIndexOf(*table.share);
  }
  // The snapshot must follow the loop above, or settled edits would still count as held and block
  // the server's values.
  script += String(kMakeIdsUnique) + String(kHoldLog) + named.Script(moment);
  // The rows that errors name are there before them.
  for (const bool isError : {false, true}) {
    for (const ScriptTable& table : tables) {
      if (named.HoldsErrors(*table.share) == isError) script += Apply(table, named);
    }
  }
  // Parents must have their final numbers before the attachments are pointed at them.
  script += FollowNumbers(tables, named) + named.RenewIds();
  if (replica.model == SyncModel::PerLayer) {
    // The head follows the layer that is furthest behind: with layers at 120 and 100 it becomes
    // 100.
    script +=
        "UPDATE main.kelvo_delta SET server_gen = (SELECT min(server_gen) FROM main.kelvo_delta_table WHERE parent = "
        "'');\n";
  } else if (std::ranges::any_of(tables, [](const ScriptTable& table) { return table.to > table.from; })) {
    // When no table moves forward the copy keeps its generation.
    script += Format("UPDATE main.kelvo_delta SET server_gen = %d;\n", replica.serverGen);
  }
  // An upload's answer moves no other number, and yet the copy then relies on what the server has stored. A client has
  // no sibling, so its next upload can name the answer here.
  if (replica.target == SyncTarget::Client) {
    // The larger number wins, so a download that is taken late does not set the copy back.
    script += Format("UPDATE main.kelvo_delta SET sibling_gen = max(sibling_gen, %d);\n", moment);
  }
  return script + String(kDownloadTail);
}

}  // namespace kelvo::replicas
