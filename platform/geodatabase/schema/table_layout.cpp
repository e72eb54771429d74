/*
 * Builds, extends and drops the real tables of a geodatabase together with what hangs on them:
 * indexes, R-tree, full-text index, triggers and rows in the GeoPackage lists. A new table is made
 * in one go by CreateRealTable. A present one is compared with a plan by column names, and gets
 * its missing columns, then their values, then its missing indexes. A spatial index is a tree plus
 * triggers on the table that keep it up to date, and a tree starts out empty, so it must be filled
 * where rows are already there. Tables rewritten through a copy carry a second tree, which later
 * takes the place of the first.
 */
#include "geodatabase/schema/table_layout.h"

#include <algorithm>

#include "geodatabase/history/first_rows.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/column_types.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/packed_tree.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/stored_reference.h"
#include "geodatabase/schema/table_definition.h"

namespace kelvo::schema {
namespace {

// The suffix follows the index's name and an underscore to make the trigger's name, by which the
// trigger is found again when it is dropped. The body is a pattern for Format with numbered
// places.
struct TriggerRow {
  const char* suffix;
  const char* body;
};

// GeoPackage's own triggers. %1 table, %2 shape column, %3 key, %4 R-tree, %5 the statement that enters the new row.
constexpr TriggerRow kSpatialTriggers[] = {
    {"insert", "AFTER INSERT ON %1 WHEN (NEW.%2 NOT NULL AND NOT ST_IsEmpty(NEW.%2)) BEGIN %5; END"},
    {"update1",
     "AFTER UPDATE OF %2 ON %1 WHEN OLD.%3 = NEW.%3 AND (NEW.%2 NOTNULL AND NOT ST_IsEmpty(NEW.%2)) BEGIN %5; END"},
    {"update2",
     "AFTER UPDATE OF %2 ON %1 WHEN OLD.%3 = NEW.%3 AND (NEW.%2 ISNULL OR ST_IsEmpty(NEW.%2)) "
     "BEGIN DELETE FROM %4 WHERE id = OLD.%3; END"},
    {"update3",
     "AFTER UPDATE ON %1 WHEN OLD.%3 != NEW.%3 AND (NEW.%2 NOTNULL AND NOT ST_IsEmpty(NEW.%2)) "
     "BEGIN DELETE FROM %4 WHERE id = OLD.%3; %5; END"},
    {"update4",
     "AFTER UPDATE ON %1 WHEN OLD.%3 != NEW.%3 AND (NEW.%2 ISNULL OR ST_IsEmpty(NEW.%2)) "
     "BEGIN DELETE FROM %4 WHERE id IN (OLD.%3, NEW.%3); END"},
    {"delete", "AFTER DELETE ON %1 WHEN OLD.%2 NOT NULL BEGIN DELETE FROM %4 WHERE id = OLD.%3; END"},
};

// %1 table, %2 indexed columns and key, %3 enters the new row, %4 takes the old one out.
constexpr TriggerRow kFullTextTriggers[] = {
    {"insert", "AFTER INSERT ON %1 BEGIN %3; END"},
    {"update", "AFTER UPDATE OF %2 ON %1 BEGIN %4; %3; END"},
    {"delete", "AFTER DELETE ON %1 BEGIN %4; END"},
};

// Those of GeoPackage and its common extensions that name a table, each before the one that it refers to.
constexpr const char* kListsOfTables[] = {"gpkg_data_columns", "gpkg_metadata_reference", "gpkg_extensions",
                                          "gpkg_ogr_contents", "gpkg_geometry_columns",   "gpkg_contents"};

// The R-tree, also one that does not follow the table. Empty for none.
String TreeOf(SqliteConnection& connection, const DatasetEntry& entry) {
  const TableInfo& info = *entry.table;
  // The tree's ids are the values of the key, so a shape without a key cannot have one.
  if (info.shape < 0 || info.objectId < 0) return {};
  String name = SpatialIndexName(entry.tableName, info.fields[info.shape].name);
  return IsTable(connection, name) ? name : String();
}

// The set goes to CreateTriggers as one script. Bodies pick their names by number, so a pattern
// may leave some out. With the prefix rtree_roads_shape, the first spatial trigger is called
// rtree_roads_shape_insert.
template <class... Names>
void CreateListedTriggers(SqliteConnection& connection, const String& table, const String& prefix,
                          std::span<const TriggerRow> triggers, const Names&... names) {
  String sql;
  for (const TriggerRow& trigger : triggers) {
    sql += "CREATE TRIGGER " + QuoteName(prefix + "_" + trigger.suffix) + " " + Format(trigger.body, names...) + ";";
  }
  CreateTriggers(connection, table, sql);
}

std::vector<String> NamesOf(const Fields& fields, std::span<const int> positions) {
  std::vector<String> names;
  for (int position : positions) names.push_back(fields[position].name);
  return names;
}

// The prefix stays outside the quotes: the names a and b with "NEW." become NEW.a, NEW.b, with a
// and b quoted one by one.
String ColumnList(std::span<const String> names, std::string_view prefix = "", std::string_view suffix = "") {
  std::vector<String> columns;
  for (const String& name : names) columns.push_back(String(prefix) + QuoteName(name) + String(suffix));
  return Join(columns, ", ");
}

// A column that is added to rows needs some default when it may not be null.
String ColumnDefinition(const Field& field, bool isAdded) {
  String sql = QuoteName(field.name) + " " + ColumnType(field);
  // Key and global id return before any default is considered. Where a global id must be unique,
  // CreateRealTable appends that to this text.
  if (field.type == FieldType::OID) return sql + " PRIMARY KEY AUTOINCREMENT NOT NULL";
  if (field.type == FieldType::GlobalID) return sql;
  // In a new table, a required field without a default gets NOT NULL alone, so an insert that
  // leaves it out fails. Only when the column is added to a present table does BasicDefault step
  // in, because SQLite refuses a NOT NULL column there whose default is null.
  const bool needsDefault = isAdded && !field.nullable && field.defaultValue.IsNothing();
  const String literal = StoredLiteral(needsDefault ? BasicDefault(field.type) : field.defaultValue, field.type);
  if (!field.nullable) sql += " NOT NULL";
  if (literal != "NULL") sql += " DEFAULT " + literal;
  return sql;
}

void CreateSpatialTriggers(SqliteConnection& connection, const String& table, const String& index,
                           const String& shapeName, const String& keyName) {
  const String tree = QuoteName(index), shape = QuoteName(shapeName), key = QuoteName(keyName);
  // The values stand in the order of the tree's columns in CreateTree: id, minx, maxx, miny, maxy.
  // OR REPLACE overwrites an entry with the same id, which is why the trigger update1 needs no
  // DELETE first.
  const String enter = Format(
      "INSERT OR REPLACE INTO %1 VALUES (NEW.%2, ST_MinX(NEW.%3), ST_MaxX(NEW.%3), ST_MinY(NEW.%3), ST_MaxY(NEW.%3))",
      tree, key, shape);
  CreateListedTriggers(connection, table, index, kSpatialTriggers, QuoteName(table), shape, key, tree, enter);
}

// Other programs' versions of them may have other names than ours, and may be on another table by now.
void DropTriggersOf(SqliteConnection& connection, const String& tree) {
  // The names are gathered before the first drop, since dropping a trigger changes the
  // sqlite_master that the statement is reading. A search with instr takes the tree's name
  // literally, whereas LIKE would let its underscores match any character.
  std::vector<String> triggers;
  for (SqliteStatement row(connection, "SELECT name FROM sqlite_master WHERE type = 'trigger' AND instr(name, ?) = 1",
                           tree + "_");
       row.Next();) {
    triggers.emplace_back(row.Text(0));
  }
  for (const String& trigger : triggers) DropTrigger(connection, trigger);
}

void CreateTree(SqliteConnection& connection, const String& name) {
  connection.Execute("CREATE VIRTUAL TABLE " + QuoteName(name) + " USING rtree(id, minx, maxx, miny, maxy)");
}

// A name of its own lets the copy's tree stand beside the table's until TakeIndexOfCopy renames
// it.
String TreeOfCopy(int32_t dataset) { return CopyOf(dataset) + "_tree"; }

// The tree is left empty. That is right for a table without rows; for any other, FillSpatialIndex
// must follow, or the rows already there are missing from the tree.
void CreateSpatialIndex(SqliteConnection& connection, const String& table, const TableInfo& info) {
  const String& column = info.fields[info.shape].name;
  const String name = SpatialIndexName(table, column);
  CreateTree(connection, name);
  CreateSpatialTriggers(connection, table, name, column, info.fields[info.objectId].name);
  // Who drops an index by hand leaves its row.
  connection.Execute(
      "INSERT OR IGNORE INTO gpkg_extensions(table_name, column_name, extension_name, definition, scope) "
      "VALUES(?, ?, 'gpkg_rtree_index', 'http://www.geopackage.org/spec130/#extension_rtree', 'write-only')",
      table, column);
}

void ListInGeoPackage(SqliteConnection& connection, const TableInfo& plan, ISpatialReference* reference) {
  // Without a shape this stays empty, which lists the table as "attributes" and ends the work
  // after gpkg_contents. With one, the row in gpkg_contents must still come first, because the row
  // in gpkg_geometry_columns refers to it.
  std::optional<int32_t> srsId;
  if (plan.shape >= 0) srsId = WriteSrs(connection, reference);
  // Identifiers are unique, aliases need not be.
  connection.Execute(
      "INSERT INTO gpkg_contents(table_name, data_type, identifier, srs_id) VALUES(?1, ?2, "
      "(SELECT ?3 WHERE NOT EXISTS (SELECT 1 FROM gpkg_contents WHERE identifier = ?3)), ?4)",
      plan.name, srsId ? "features" : "attributes", plan.alias, srsId);
  if (!srsId) return;
  const Field& shape = plan.fields[plan.shape];
  connection.Execute(
      "INSERT INTO gpkg_geometry_columns(table_name, column_name, geometry_type_name, srs_id, z, m) "
      "VALUES(?, ?, ?, ?, ?, ?)",
      plan.name, shape.name, ColumnType(shape), srsId, shape.hasZ, shape.hasM);
}

// See MendDefinition.
bool IsConstraint(const Index& index) { return index.unique && index.ascending && index.fields.size() == 1; }

// Indexes and tables share one space of names in the file; a name that is taken gets a number.
void CreateIndex(SqliteConnection& connection, const String& table, const Fields& fields, const Index& index) {
  const std::vector<String> columns = NamesOf(fields, index.fields);
  // SQLite keeps names that begin with sqlite_ for itself and refuses to create them, so such an
  // index gets a made-up name, like one without a name: index_roads_code for the column code of
  // roads.
  const bool isNamed = !index.name.empty() && !StartsWithNoCase(index.name, "sqlite_");
  const String wanted = isNamed ? index.name : "index_" + table + "_" + Join(columns, "_");
  String name = wanted;
  const auto isTaken = [&] {
    return QueryNumber(connection, "SELECT 1 FROM pragma_index_info(?1) UNION ALL SELECT 1 FROM pragma_table_info(?1)",
                       name) != 0;
  };
  // The number is put after the wanted name, not after the last try: index_roads_code, then
  // index_roads_code_2, then index_roads_code_3.
  for (int number = 2; isTaken(); ++number) name = Format("%s_%d", wanted, number);
  connection.Execute(Format("CREATE %sINDEX %s ON %s(%s)", index.unique ? "UNIQUE " : "", QuoteName(name),
                            QuoteName(table), ColumnList(columns, "", index.ascending ? "" : " DESC")));
}

// A unique index will do where a plain one is wanted, but not the other way round. The order of
// the columns counts, their direction does not.
bool HasIndex(const TableInfo& info, const std::vector<String>& columns, bool unique) {
  return std::any_of(info.indexes.begin(), info.indexes.end(), [&](const Index& index) {
    return (index.unique || !unique) && NamesOf(info.fields, index.fields) == columns;
  });
}

void CreateFullTextIndex(SqliteConnection& connection, const String& table, const TableInfo& plan) {
  if (plan.fullText.empty()) return;
  const String index = FullTextIndexName(plan.id);
  std::vector<String> names = NamesOf(plan.fields, plan.fullText);
  const String columns = ColumnList(names);
  // The key joins the names only after the column list is made. So the lists with NEW. and OLD.
  // below end with the key, which falls in the place of rowid, while the index itself has no
  // column for it.
  names.push_back(plan.fields[plan.objectId].name);
  // With content= the index keeps no text of its own but reads it from the table. It therefore
  // knows nothing of present rows until 'rebuild' has gone through them.
  connection.Execute(
      Format("CREATE VIRTUAL TABLE %1 USING fts5(%2, content=%3, content_rowid=%4, "
             "tokenize='unicode61 remove_diacritics 2'); INSERT INTO %1(%1) VALUES('rebuild')",
             index, columns, QuoteText(table), QuoteText(names.back())));
  const String enter = Format("INSERT INTO %1(%2, rowid) VALUES(%3)", index, columns, ColumnList(names, "NEW."));
  // Having no copy of the text, the index must be told the old values to find the words to take
  // out. That is why the update trigger removes with OLD. before it enters with NEW.
  const String remove =
      Format("INSERT INTO %1(%1, %2, rowid) VALUES('delete', %3)", index, columns, ColumnList(names, "OLD."));
  CreateListedTriggers(connection, table, index, kFullTextTriggers, QuoteName(table), ColumnList(names), enter, remove);
}

void DropFullTextIndex(SqliteConnection& connection, const DatasetEntry& entry) {
  const String index = FullTextIndexName(entry.id);
  // These triggers belong to the table, not to the index, so they would outlive it and make each
  // later write to the table fail.
  for (const TriggerRow& trigger : kFullTextTriggers) {
    DropTrigger(connection, index + "_" + trigger.suffix);
  }
  connection.Execute("DROP TABLE IF EXISTS " + index);
}

void GiveGlobalIds(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan) {
  const Field& field = plan.fields[plan.globalId];
  const bool isNew = present.table->fields.Find(field.name) < 0;
  const bool beginsHistory =
      present.table->registration == Registration::NotVersioned && plan.registration != Registration::NotVersioned;
  // The history is asked to form the ids only if the column is new and versioning begins with this
  // plan. In all other cases, and when it answers false, the ids are formed directly.
  if (!isNew || !beginsHistory || !history::GiveGlobalIdsKeepingFirstRows(connection, plan.id, field.name)) {
    FormGuids(connection, present.tableName, field);
  }
  if (plan.objectId >= 0) CreateGlobalIdTriggers(connection, plan, present.tableName);
}

void LeaveLists(SqliteConnection& connection, std::string_view table) {
  // The order of the lists matters: rows that refer to others go first, so that foreign keys hold
  // after each step.
  for (const char* list : kListsOfTables) {
    if (!HasTable(connection, list)) continue;
    connection.Execute(Format("DELETE FROM %s WHERE table_name = ? COLLATE NOCASE", list), table);
  }
}

// What a plain DROP TABLE leaves behind.
void ClearTraces(SqliteConnection& connection, const String& table) {
  if (!QueryNumber(connection, "SELECT 1 FROM gpkg_contents WHERE table_name = ? COLLATE NOCASE", table)) return;
  if (HasTable(connection, "gpkg_geometry_columns")) {
    const auto index = connection.QueryValue<String>(
        "SELECT name FROM sqlite_master WHERE type = 'table' AND name IN (SELECT 'rtree_' || table_name || '_' || "
        "column_name FROM gpkg_geometry_columns WHERE table_name = ? COLLATE NOCASE)",
        table);
    if (index) connection.Execute("DROP TABLE " + QuoteName(*index));
  }
  // This comes last because the name of the tree was put together from the row in
  // gpkg_geometry_columns that is deleted here.
  LeaveLists(connection, table);
}

}  // namespace

// ClearTraces builds the same name in SQL, so the two must change together.
String SpatialIndexName(std::string_view table, std::string_view shape) { return Format("rtree_%s_%s", table, shape); }

// Made from the id, as in kelvo_text_12, it needs no quotes in SQL.
String FullTextIndexName(int32_t dataset) { return Format("kelvo_text_%d", dataset); }

void CreateRealTable(SqliteConnection& connection, const TableInfo& plan, ISpatialReference* reference,
                     const TableOptions& options) {
  // Leftovers under this name must go first: an old row in gpkg_contents or an old tree would
  // clash with the new ones.
  ClearTraces(connection, plan.name);
  std::vector<String> columns;
  for (const Field& field : plan.fields) columns.push_back(ColumnDefinition(field, false));
  for (const Index& index : plan.indexes) {
    // A unique index on the global id that is held back here is not made further down either,
    // since the second loop skips whatever could be a constraint.
    const bool isLate = !options.indexesGlobalIds && index.fields[0] == plan.globalId;
    // The definitions run parallel to the plan's fields, so a field's position also finds its
    // text.
    if (IsConstraint(index) && !isLate) columns[index.fields[0]] += " UNIQUE";
  }
  connection.Execute(Format("CREATE TABLE %s (%s)", QuoteName(plan.name), Join(columns, ", ")));
  ListInGeoPackage(connection, plan, reference);
  CreateGlobalIdTriggers(connection, plan, plan.name);
  if (plan.shape >= 0 && options.hasSpatialIndex) CreateSpatialIndex(connection, plan.name, plan);
  for (const Index& index : plan.indexes) {
    if (!IsConstraint(index)) CreateIndex(connection, plan.name, plan.fields, index);
  }
  CreateFullTextIndex(connection, plan.name, plan);
}

void AddMissingColumns(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan) {
  for (const Field& field : plan.fields) {
    // Columns are matched by name, as positions may differ between table and plan. One that exists
    // is left as it is, even if its type differs.
    if (present.table->fields.Find(field.name) >= 0) continue;
    AddColumn(connection, present.tableName, ColumnDefinition(field, true));
  }
}

// Global ids last: the first rows of a history must have all other columns as they will stay.
void FormValues(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan) {
  if (present.isView) return;
  const Fields& before = present.table->fields;
  bool getsGlobalIds = false;
  for (const Field& field : plan.fields) {
    const int position = before.Find(field.name);
    if (position >= 0 && before[position].isLoose && field.type == FieldType::String) {
      // No text equals the numbers that such a column has kept as they are.
      ExecuteWithoutTriggers(connection,
                             Format("UPDATE %1 SET %2 = CAST(%2 AS TEXT) WHERE typeof(%2) IN ('integer', 'real')",
                                    QuoteName(present.tableName), QuoteName(field.name)));
    }
    // What follows concerns columns that are new or change their type.
    if (position >= 0 && before[position].type == field.type) continue;
    getsGlobalIds |= field.type == FieldType::GlobalID;
    // A column just added has no values to bring into form, so this is for one that was there with
    // another type.
    if (field.type == FieldType::GUID && position >= 0)
      FormGuids(connection, present.tableName, field, present.table->registration != Registration::NotVersioned);
  }
  if (getsGlobalIds) GiveGlobalIds(connection, present, plan);
}

void AddMissingIndexes(SqliteConnection& connection, const DatasetEntry& present, const TableInfo& plan) {
  const TableInfo& before = *present.table;
  for (const Index& index : plan.indexes) {
    // Compared by names, because the same position can mean different columns in the two lists of
    // fields.
    if (HasIndex(before, NamesOf(plan.fields, index.fields), index.unique)) continue;
    CreateIndex(connection, present.tableName, plan.fields, index);
  }
  // The present table's description is used here, not the plan's, so this restores a tree that is
  // absent for the shape column already there.
  if (before.shape >= 0 && before.objectId >= 0 && !present.isView && TreeOf(connection, present).empty()) {
    CreateSpatialIndex(connection, present.tableName, before);
    FillSpatialIndex(connection, present);
  }
  // False when the table has full-text fields but its index is gone. It is then built again even
  // though the plan names the same fields.
  const bool isKept = before.fullText.empty() || !present.fullTextIndex.empty();
  if (isKept && NamesOf(before.fields, before.fullText) == NamesOf(plan.fields, plan.fullText)) return;
  DropFullTextIndex(connection, present);
  CreateFullTextIndex(connection, present.tableName, plan);
}

void FillSpatialIndex(SqliteConnection& connection, const DatasetEntry& entry) {
  const TableInfo& info = *entry.table;
  const String tree = TreeOf(connection, entry);
  if (tree.empty()) return;
  FillTree(connection, tree,
           Format("SELECT %s, %s FROM %s", QuoteName(info.fields[info.objectId].name),
                  QuoteName(info.fields[info.shape].name), QuoteName(entry.tableName)));
}

void MendSpatialIndex(SqliteConnection& connection, const DatasetEntry& entry) {
  const TableInfo& info = *entry.table;
  // A tree that the entry already lists is left alone. One that is found in the file without being
  // listed is made anew.
  const String tree = entry.spatialIndex.empty() ? TreeOf(connection, entry) : "";
  if (tree.empty()) return;
  // The triggers sit on the table and would survive the tree. Left there, they would stand in the
  // way of the new ones, which can have the same names.
  DropTriggersOf(connection, tree);
  // Quicker than to empty it, and a damaged one is mended too.
  connection.Execute("DROP TABLE " + QuoteName(tree));
  CreateTree(connection, tree);
  CreateSpatialTriggers(connection, entry.tableName, tree, info.fields[info.shape].name,
                        info.fields[info.objectId].name);
  FillSpatialIndex(connection, entry);
}

void DropRealTable(SqliteConnection& connection, const DatasetEntry& entry) {
  DropFullTextIndex(connection, entry);
  const String tree = TreeOf(connection, entry);
  connection.Execute((entry.isView ? "DROP VIEW " : "DROP TABLE ") + QuoteName(entry.tableName));
  // The triggers went with the table, but the tree is a table of its own and stays until it is
  // dropped.
  if (!tree.empty()) connection.Execute("DROP TABLE " + QuoteName(tree));
  LeaveLists(connection, entry.tableName);
}

// Moves the tree's name and the listed column name, not the column. The new tree is left empty and
// without triggers; TakeIndexOfCopy puts the filled one in its place, and does so only if it finds
// a tree under the new name.
void MoveShapeColumn(SqliteConnection& connection, const DatasetEntry& entry, const String& name) {
  const String &table = entry.tableName, &before = entry.table->fields[entry.table->shape].name;
  if (const String tree = TreeOf(connection, entry); !tree.empty()) {
    DropTriggersOf(connection, tree);
    const String index = SpatialIndexName(table, name);
    // That one may have been left by a table that was dropped without it.
    connection.Execute(Format("DROP TABLE %s; DROP TABLE IF EXISTS %s", QuoteName(tree), QuoteName(index)));
    CreateTree(connection, index);
  }
  // These two lists name the column as well as the table; the row for the R-tree is in the second.
  for (const char* list : {"gpkg_geometry_columns", "gpkg_extensions"}) {
    if (!HasTable(connection, list)) continue;
    connection.Execute(Format("UPDATE %s SET column_name = ?3 WHERE table_name = ?1 COLLATE NOCASE "
                              "AND column_name = ?2 COLLATE NOCASE",
                              list),
                       table, before, name);
  }
}

String CopyOf(int32_t dataset) { return Format("kelvo_copy_%d", dataset); }

// Neither table has to exist, so this can also clear up after a copy that was only half made.
void DropCopy(SqliteConnection& connection, int32_t dataset) {
  connection.Execute(Format("DROP TABLE IF EXISTS %1; DROP TABLE IF EXISTS %2", CopyOf(dataset), TreeOfCopy(dataset)));
}

void IndexCopy(SqliteConnection& connection, const DatasetEntry& entry, const String& key, const String& shape) {
  // The copy gets a tree only if the table has one. It has no triggers, so rows written to the
  // copy after this are missing from it.
  if (TreeOf(connection, entry).empty()) return;
  CreateTree(connection, TreeOfCopy(entry.id));
  FillTree(connection, TreeOfCopy(entry.id),
           Format("SELECT %s, %s FROM %s", QuoteName(key), QuoteName(shape), CopyOf(entry.id)));
}

void TakeIndexOfCopy(SqliteConnection& connection, const DatasetEntry& entry, const String& key, const String& shape) {
  const String index = SpatialIndexName(entry.tableName, shape);
  // Without a tree on both sides nothing is replaced, and no triggers are made.
  if (!IsTable(connection, TreeOfCopy(entry.id)) || !IsTable(connection, index)) return;
  // The drop frees the name for the rename. The triggers follow under the final name, and
  // entry.tableName must by then hold the copy's rows, as the tree's ids are their keys.
  connection.Execute(Format("DROP TABLE %1; ALTER TABLE %2 RENAME TO %1", QuoteName(index), TreeOfCopy(entry.id)));
  CreateSpatialTriggers(connection, entry.tableName, index, shape, key);
}

void IndexField(SqliteConnection& connection, const DatasetEntry& entry, int field, bool unique) {
  const TableInfo& info = *entry.table;
  // The object id needs no index, being the table's own key in SQLite.
  if (entry.isView || field == info.objectId || HasIndex(info, {info.fields[field].name}, unique)) return;
  // The empty name makes CreateIndex form one from the table and the column.
  CreateIndex(connection, entry.tableName, info.fields, {"", {field}, true, unique});
  // A unique, ascending index on one column is the kind that is kept as a constraint of the
  // column, so the definition is brought into line at once.
  if (unique) MendDefinition(connection, entry.tableName, info.fields);
}

}  // namespace kelvo::schema
