#include "base/text.h"
#include "base/time.h"
#include "geodatabase/history/changed_tables.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/history/unique_keys.h"
#include "geodatabase/schema/asset_tables.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/key_triggers.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_definition.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/object_ids.h"
#include "geodatabase/store/store.h"
#include "geodatabase/versions.h"

namespace kelvo {

using namespace history;

namespace {

// Names are compared by their keys, since SQLite's NOCASE knows ASCII alone. The id of a version is never given again.
constexpr std::string_view kVersionTables = R"(
    CREATE TABLE kelvo_version(id INTEGER PRIMARY KEY AUTOINCREMENT, guid TEXT NOT NULL UNIQUE, owner TEXT NOT NULL,
      name TEXT NOT NULL, owner_key TEXT NOT NULL, name_key TEXT NOT NULL, description TEXT NOT NULL DEFAULT '',
      access INTEGER NOT NULL, hidden INTEGER NOT NULL DEFAULT 0, for_replica INTEGER NOT NULL DEFAULT 0,
      created INTEGER NOT NULL, modified INTEGER NOT NULL, evaluated INTEGER NOT NULL DEFAULT 0,
      UNIQUE(name_key, owner_key));
    CREATE TABLE kelvo_ancestor(version INTEGER, since INTEGER, moment INTEGER NOT NULL,
      PRIMARY KEY(version, since)) WITHOUT ROWID;
    CREATE TABLE kelvo_session(guid TEXT PRIMARY KEY, version INTEGER NOT NULL, owner TEXT NOT NULL,
      administrator INTEGER NOT NULL, lock INTEGER NOT NULL, locked INTEGER NOT NULL, hours INTEGER NOT NULL,
      edit_start INTEGER NOT NULL DEFAULT 0);
    CREATE INDEX kelvo_session_version ON kelvo_session(version);
    CREATE TABLE kelvo_conflict(version INTEGER, found INTEGER, class INTEGER, fid INTEGER, category INTEGER NOT NULL,
      inspected INTEGER NOT NULL DEFAULT 0, note TEXT NOT NULL DEFAULT '',
      PRIMARY KEY(version, found, class, fid)) WITHOUT ROWID;)";

// Older files have "renumber" as well.
constexpr std::string_view kTriggerSuffixes[] = {"insert",       "update",        "delete",         "renumber",
                                                 "evict_insert", "evict_update",  "gone",           "first_update",
                                                 "first_delete", "first_replace", "first_renumber", "first_image"};

bool IsTraditional(Registration kind) {
  return kind == Registration::Versioned || kind == Registration::VersionedWithArchiving;
}

void CheckKind(SqliteConnection& connection, const ClassHistory& history, Registration wanted) {
  if (wanted < Registration::Versioned || wanted > Registration::BranchVersioned) {
    Fail(E_INVALIDARG, "There is no such kind of history.");
  }
  if (history.registration != Registration::NotVersioned && history.registration != wanted) {
    Fail(E_INVALIDARG, Format("%s has another kind of history already.", history.name));
  }
  SqliteStatement others(connection, "SELECT DISTINCT registration FROM kelvo_dataset");
  while (others.Next()) {
    const auto other = static_cast<Registration>(others.Integer(0));
    if (IsVersioned(other) && IsVersioned(wanted) && IsTraditional(other) != IsTraditional(wanted)) {
      Fail(E_INVALIDARG, "Branch-versioned and traditionally versioned classes cannot share a geodatabase.");
    }
  }
}

// History tells rows apart by their ids, so an id must never be given twice.
void CheckKey(const ClassHistory& history) {
  if (!history.hasRisingKey) {
    Fail(E_INVALIDARG, Format("%s cannot have a history: its object ids are not AUTOINCREMENT.", history.name));
  }
}

// Other programs shall know that the table is no layer.
void DeclareExtension(SqliteConnection& connection, std::string_view table) {
  connection.Execute(R"(
      INSERT INTO gpkg_extensions(table_name, extension_name, definition, scope)
      SELECT ?1, extension_name, definition, scope FROM gpkg_extensions WHERE table_name = 'kelvo_dataset'
        AND NOT EXISTS (SELECT 1 FROM gpkg_extensions WHERE table_name = ?1))",
                     table);
}

String IndexGlobalIds(const ClassHistory& history) {
  return history.Sql("CREATE INDEX IF NOT EXISTS $H_global ON $H($image);",
                     {{"image", QuoteName("c_" + history.globalIdName)}});
}

// The images are not there yet, so no column counts as kept.
String DefineImages(const ClassHistory& history) {
  String definitions;
  bool hasGlobalIds = false, hasShapes = false;
  for (const HistoryColumn& column : history.columns) {
    definitions += ", " + column.inImages + " " + column.affinity;
    hasGlobalIds |= EqualNoCase(column.name, history.globalIdName);
    hasShapes |= EqualNoCase(column.name, history.shapeName);
  }
  return history.Sql(R"(
      CREATE TABLE $H(h_id INTEGER PRIMARY KEY AUTOINCREMENT, h_version INTEGER, h_from INTEGER,
        h_to INTEGER DEFAULT $LIVE, h_deleted INTEGER, h_base INTEGER, h_own INTEGER, fid INTEGER $definitions);
      CREATE INDEX $H_row ON $H(fid, h_version, h_to, h_from);
      CREATE INDEX $H_from ON $H(h_version, h_from);
      CREATE INDEX $H_to ON $H(h_version, h_to) WHERE h_to < $LIVE;)",
                     {{"definitions", definitions}}) +
         (hasGlobalIds ? IndexGlobalIds(history) : "") + (hasShapes ? DefineImageIndex(history) : "");
}

// Of a class whose history is about to begin.
ClassHistory ReadNewcomer(SqliteConnection& connection, int32_t dataset, Registration registration) {
  ClassHistory history = ClassHistory::Read(connection, dataset);
  CheckKind(connection, history, registration);
  // In a table that was built anew without AUTOINCREMENT we draw the ids ourselves.
  if (!history.hasRisingKey && !history.keyName.empty()) {
    if (schema::MakeKeyRising(connection, history.tableName, history.keyName))
      history = ClassHistory::Read(connection, dataset);
  }
  CheckKey(history);
  return history;
}

// SQL: whether an image keeps the default of a new column, so that the values of another program are told as a change.
// What a plan fills reads in every state as it does now, and so does a column that may be a renamed one.
String WasDefault(SqliteConnection& connection, const ClassHistory& history, const HistoryColumn& column) {
  if (EqualNoCase(column.name, history.globalIdName)) return "0";
  if (!history.hasTriggers) {
    const bool hasLostColumn = QueryNumber(connection, R"(
        SELECT count(*) FROM pragma_table_info(?) WHERE name GLOB 'c_*'
          AND substr(name, 3) COLLATE NOCASE NOT IN (SELECT name FROM pragma_table_info(?)))",
                                           history.images, history.tableName) != 0;
    return hasLostColumn ? "0" : "1";
  }
  return history.Sql(R"(($H.h_version <> 0 OR $H.h_to <> $LIVE) AND EXISTS (SELECT 1 FROM $H n WHERE n.fid = $H.fid
      AND n.h_version = 0 AND n.h_to = $LIVE AND n.h_from > (SELECT seen FROM kelvo_geodatabase)))");
}

// A renamed column keeps its past. The old column stays, since SQLite refuses to rename or drop one while any view is
// out of date. Another one may have taken its name.
void AddColumns(SqliteConnection& connection, const ClassHistory& history, const String& table) {
  constexpr std::string_view kFillNew = R"(
      UPDATE $table SET $image = ($default) WHERE $image IS NOT ($default);
      UPDATE $table SET $image = r.$column FROM $T r WHERE r.$key = $table.fid AND r.$column IS NOT $table.$image
        AND NOT ($wasDefault);)";
  String moves, fillNew;
  for (const HistoryColumn& column : history.columns) {
    if (column.isKept) continue;
    if (!QueryNumber(connection, "SELECT 1 FROM pragma_table_info(?) WHERE name = 'c_' || ? COLLATE NOCASE", table,
                     column.name)) {
      connection.Execute(Format("ALTER TABLE %s ADD COLUMN %s %s", table, column.inImages, column.affinity));
    }
    if (column.formerImage.empty()) {
      fillNew += history.Sql(kFillNew,
                             {{"table", table},
                              {"image", column.inImages},
                              {"column", column.inTable},
                              {"default", column.defaultValue.empty() ? "NULL" : column.defaultValue},
                              {"wasDefault", table == history.images ? WasDefault(connection, history, column) : "0"}});
    } else {
      moves += Format("%s%s = %s", moves.empty() ? "" : ", ", column.inImages, column.formerImage);
    }
  }
  // All at once: they may have exchanged their names.
  if (!moves.empty()) connection.Execute(Format("UPDATE %s SET %s", table, moves));
  connection.Execute(fillNew);
}

// A plan may have made a column of whole numbers one for fractions.
void FollowTypes(SqliteConnection& connection, const ClassHistory& history) {
  std::vector<String> whole;
  for (SqliteStatement row(connection, "SELECT substr(name, 3) FROM pragma_table_info(?) WHERE type = 'INTEGER'",
                           history.images);
       row.Next();) {
    whole.emplace_back(row.Text(0));
  }
  for (const String& name : whole) {
    const HistoryColumn* column = history.FindColumn(name);
    if (column && column->affinity == "REAL") ChangeImages(connection, history, name);
  }
}

// Once the table has been without its triggers, a row without an image may no longer be as it was. And the global ids
// of the first rows can be drawn again only under the name that they had.
void FollowTable(SqliteConnection& connection, const ClassHistory& history) {
  if (!history.hasTriggers || (!history.globalIdName.empty() && !history.FindColumn(history.globalIdName))) {
    WriteAllFirstImages(connection, history);
  } else if (history.hasFirstRows) {
    AddColumns(connection, history, FirstRowsOf(history.images));
  }
  AddColumns(connection, history, history.images);
}

// The statistics are those of a big history, whatever this one holds now. Without them SQLite looks for a row among all
// images of a branch.
void GuidePlanner(SqliteConnection& connection, const ClassHistory& history) {
  if (history.FindColumn(history.globalIdName)) connection.Execute(IndexGlobalIds(history));
  for (const String& key : history.unindexedKeys) {
    const String name = history.images + "_" + key.substr(1, key.size() - 2);
    connection.Execute(history.Sql("CREATE INDEX $name ON $H($key)", {{"name", QuoteName(name)}, {"key", key}}));
  }
  // Either way SQLite reads the statistics of all tables.
  if (!schema::IsTable(connection, "sqlite_stat1")) connection.Execute("ANALYZE sqlite_schema");
  connection.Execute(history.Sql(R"(
      DELETE FROM sqlite_stat1 WHERE tbl = '$H';
      INSERT INTO sqlite_stat1 SELECT '$H', column1, column2 FROM (VALUES ('$H_row', '1000000 3 2 1 1'),
        ('$H_from', '1000000 300000 10'), ('$H_to', '300000 100000 10'), ('$H_global', '1000000 3'))
        WHERE column1 IN (SELECT name FROM pragma_index_list('$H'));)"));
  if (!schema::SchemaBatch::On(connection)) connection.Execute("ANALYZE sqlite_schema");
}

void DropTriggers(SqliteConnection& connection, std::string_view images) {
  for (const std::string_view suffix : kTriggerSuffixes) {
    schema::DropTrigger(connection, Format("%s_%s", images, suffix));
  }
}

constexpr std::string_view kLastMoment = "(SELECT last_moment FROM kelvo_geodatabase)";

// From the table and not from NEW: a trigger of the user's may have run first, and changed or deleted the row. The
// earlier image is looked up by itself, since SQLite makes a temporary table for an update that is not of one row.
String WriteImageOfNew(const ClassHistory& history) {
  return history.Sql(R"($takeMoment $copyRow;
      UPDATE $H SET h_to = $now WHERE changes() AND h_id = (SELECT x.h_id FROM $H x
        WHERE x.fid = NEW.$key AND x.h_version = 0 AND x.h_to = $LIVE AND x.h_id <> last_insert_rowid());)",
                     {{"takeMoment", kForeignMoment},
                      {"copyRow", history.CopyRow(history.Sql("NEW.$key"), kLastMoment)},
                      {"now", kLastMoment}});
}

// The condition for the images of DEFAULT whose rows have left the table unnoticed.
String Vanished(const ClassHistory& history) {
  return history.Sql(
      "+h_version = 0 AND h_to = $LIVE AND NOT h_deleted AND NOT EXISTS (SELECT 1 FROM $T r WHERE r.$key = $H.fid)");
}

void WriteDeletes(SqliteConnection& connection, const ClassHistory& history) {
  connection.Execute(
      history.Sql(R"(
      CREATE TEMP TABLE kelvo_gone AS SELECT h_id AS image FROM $H WHERE $vanished;
      INSERT INTO $H(h_version, h_from, h_deleted, fid $columns)
        SELECT 0, $now, 1, fid $columns FROM $H WHERE h_id IN (SELECT image FROM temp.kelvo_gone);
      UPDATE $H SET h_to = $now WHERE h_id IN (SELECT image FROM temp.kelvo_gone);
      DROP TABLE temp.kelvo_gone;)",
                  {{"columns", history.Each(", $image")}, {"vanished", Vanished(history)}, {"now", kLastMoment}}));
}

// `image` finds it among the live ones.
String FindImageWithoutRow(const ClassHistory& history, std::string_view image) {
  return history.Sql(R"(SELECT x.h_id FROM $H x WHERE $image AND x.h_to = $LIVE AND NOT x.h_deleted
        AND NOT EXISTS (SELECT 1 FROM $T r WHERE r.$key = x.fid))",
                     {{"image", image}});
}

// The same as WriteDeletes for one image, in triggers of the plain table: that of the images writes the delete. It has
// their values, since a dropped column would leave OLD without them.
String EndImage(const ClassHistory& history, std::string_view image) {
  return history.Sql("UPDATE $H SET h_deleted = 0, h_to = $now WHERE h_id = ($image);",
                     {{"image", FindImageWithoutRow(history, image)}, {"now", kLastMoment}});
}

String EndImageOfOld(const ClassHistory& history) {
  return String(kForeignMoment) + EndImage(history, history.Sql("x.fid = OLD.$key AND x.h_version = 0"));
}

// Our own edits replace rows too, where the table or a trigger of the user's says so. See unique_keys.h.
void CreateEvictionTriggers(SqliteConnection& connection, const ClassHistory& history) {
  std::vector<UniqueKey> keys = ReadOtherKeys(connection, history);
  if (const HistoryColumn* globalId = history.FindColumn(history.globalIdName)) {
    keys.push_back({{{globalId->inTable, globalId->inImages, "BINARY"}}});
  }
  String columns, changes = history.Sql("NEW.$key <> OLD.$key"), endEvicted;
  std::vector<String> found;
  for (const UniqueKey& key : keys) {
    if (key.parts.empty()) continue;
    String evicted;
    for (const UniqueKey::Part& part : key.parts) {
      columns += ", " + part.inTable;
      changes += Format(" OR NEW.%1 IS NOT OLD.%1 COLLATE %2", part.inTable, part.collation);
      evicted += Format("x.%s = NEW.%s COLLATE %s AND ", part.inImages, part.inTable, part.collation);
    }
    evicted += "+x.h_version = 0";
    found.push_back("EXISTS (" + FindImageWithoutRow(history, evicted) + ")");
    endEvicted += EndImage(history, evicted);
  }
  const String evictByInsert =
      "CREATE TRIGGER $H_evict_insert AFTER INSERT ON $T WHEN $found BEGIN $takeMoment $endEvicted END;";
  schema::CreateTriggers(connection, history.tableName,
                         history.Sql((found.empty() ? "" : evictByInsert) + R"(
      CREATE TRIGGER $H_evict_update AFTER UPDATE OF rowid, _rowid_, oid, $key $columns ON $T WHEN $changes
        BEGIN $endOld $endEvicted END;)",
                                     {{"found", Join(found, " OR ")},
                                      {"takeMoment", kForeignMoment},
                                      {"endOld", EndImageOfOld(history)},
                                      {"endEvicted", endEvicted},
                                      {"columns", columns},
                                      {"changes", changes}}));
}

// What a key has evicted while nobody watched it counts as deleted now.
void WatchOtherKeys(SqliteConnection& connection, const ClassHistory& history) {
  if (FindsRowsByOtherKeys(connection, history)) return;
  WriteAllFirstImages(connection, history);
  IndexOtherKeys(connection, history);
  WriteDeletes(connection, history);
}

// What happened to the table while it had no triggers counts as one edit of DEFAULT, now. Its sequence began anew too,
// and knows nothing of the ids of deleted rows and of branches.
void CatchUpWithRows(Store& store, const ClassHistory& history) {
  SqliteConnection& connection = store.Connection();
  WriteDeletes(connection, history);
  connection.Execute(history.Sql(R"(
      UPDATE $H SET h_to = (SELECT last_moment FROM kelvo_geodatabase) FROM $T r
        WHERE r.$key = $H.fid AND $H.h_version = 0 AND $H.h_to = $LIVE AND ($H.h_deleted $ownImages) IS NOT (0 $values);
      INSERT INTO $H(h_version, h_from, h_deleted, fid $images)
        SELECT 0, (SELECT last_moment FROM kelvo_geodatabase), 0, r.$key $values FROM $T r
        WHERE NOT EXISTS (SELECT 1 FROM $H x WHERE x.fid = r.$key AND x.h_version = 0 AND x.h_to = $LIVE);)",
                                 {{"images", history.Each(", $image")},
                                  {"ownImages", history.Each(", " + history.images + ".$image")},
                                  {"values", history.Each(", r.$column")}}));
  const int64_t highest = QueryNumber(connection, history.Sql(R"(
      SELECT max(id) FROM (SELECT max(fid) AS id FROM $H
        UNION ALL SELECT first + count - 1 FROM kelvo_reserved_ids WHERE dataset = ?))"),
                                      history.id);
  RaiseSequence(store, *store.GetCatalogue()->Find(history.id), highest);
  store.Edits().NoteBulkChange(history.id);
}

// A row that comes without its global id, or loses it, enters the history with the update that gives it one.
void CreateTriggers(SqliteConnection& connection, const ClassHistory& history) {
  const HistoryColumn* globalId = history.FindColumn(history.globalIdName);
  const String isWhole = globalId ? "NOT " + schema::LacksGlobalId("NEW." + globalId->inTable) : "1";
  const String keepsId = globalId ? Format("NEW.%1 IS OLD.%1", globalId->inTable) : "1";
  schema::CreateTriggers(connection, history.tableName,
                         history.Sql(R"(
      CREATE TRIGGER $H_insert AFTER INSERT ON $T WHEN $isWhole BEGIN $writeNew END;
      CREATE TRIGGER $H_update AFTER UPDATE ON $T WHEN $keepsId OR $isWhole BEGIN $writeNew END;
      CREATE TRIGGER $H_delete AFTER DELETE ON $T BEGIN $endOld END;)",
                                     {{"isWhole", isWhole},
                                      {"keepsId", keepsId},
                                      {"writeNew", WriteImageOfNew(history)},
                                      {"endOld", EndImageOfOld(history)}}));
  CreateEvictionTriggers(connection, history);
  schema::CreateTriggers(connection, history.images,
                         history.Sql(R"(
      CREATE TRIGGER $H_gone AFTER UPDATE OF h_deleted ON $H BEGIN
        INSERT INTO $H(h_version, h_from, h_deleted, fid $images) VALUES (0, NEW.h_to, 1, OLD.fid $values); END;)",
                                     {{"images", history.Each(", $image")}, {"values", history.Each(", OLD.$image")}}));
  if (history.hasFirstRows) CreateFirstImageTriggers(connection, history);
}

}  // namespace

history::InsertTriggers::InsertTriggers(SqliteConnection& connection) {
  SqliteStatement triggers(
      connection, "SELECT name, sql FROM sqlite_master WHERE type = 'trigger' AND name GLOB 'kelvo_h*_insert'");
  while (triggers.Next()) m_sql.emplace(triggers.Text(0), triggers.Text(1));
}

bool history::InsertTriggers::CopyRowsOf(const ClassHistory& history) const {
  const auto found = m_sql.find(history.images + "_insert");
  return found != m_sql.end() && found->second.find(WriteImageOfNew(history)) != String::npos;
}

std::vector<int32_t> HistoryStore::WithDependents(const DatasetEntry& entry) {
  const Catalogue& catalogue = *m_store.GetCatalogue();
  std::vector<int32_t> datasets{entry.id};
  const DatasetEntryPtr assetMaps = objects3d::FindAssetTables(catalogue, entry).maps;
  if (assetMaps && assetMaps->table->registration == Registration::NotVersioned) datasets.push_back(assetMaps->id);
  for (const int32_t id : entry.table->relationships) {
    const DatasetEntryPtr link = catalogue.Find(id);
    if (!link || !link->relationship) continue;
    const bool isAttachment = link->relationship->attachment && link->relationship->origin == entry.id;
    const DatasetEntryPtr dependent = isAttachment ? catalogue.Find(link->relationship->destination) : link;
    if (dependent && dependent->table && dependent->table->registration == Registration::NotVersioned) {
      datasets.push_back(dependent->id);
    }
  }
  return datasets;
}

bool IsVersioned(Registration registration) {
  return IsTraditional(registration) || registration == Registration::BranchVersioned;
}

bool IsChangeTracked(const TableInfo& info) {
  const bool hasDifferences =
      info.registration == Registration::ArchivingOnly || info.registration == Registration::BranchVersioned;
  return hasDifferences && info.globalId >= 0;
}

void HistoryStore::CreateTables() {
  SqliteConnection& connection = m_store.Connection();
  connection.Execute(kVersionTables);
  connection.Execute(kRewrittenTable);
  for (const char* table : {"kelvo_version", "kelvo_ancestor", "kelvo_session", "kelvo_conflict", "kelvo_rewritten"}) {
    DeclareExtension(connection, table);
  }
  const auto [owner, name] = SplitOnce(kDefaultVersionName, '.');
  connection.Execute(R"(
        INSERT INTO kelvo_version(id, guid, owner, owner_key, name, name_key, access, created, modified)
        VALUES (0, ?1, ?2, ?2, ?3, ?3, ?4, ?5, ?5))",
                     GuidText(NewGuid()), owner, name, VersionAccess::Public, NowMoment());
}

void HistoryStore::Register(int32_t dataset, Registration registration) {
  SqliteConnection& connection = m_store.Connection();
  const ClassHistory before = ClassHistory::Read(connection, dataset);
  DropNoteTriggers(connection, dataset);
  if (!before.keyName.empty()) {
    schema::CreateKeyTriggers(connection, dataset, before.tableName, before.keyName, before.globalIdName);
  }
  if (registration == Registration::NotVersioned) {
    CreateNoteTriggers(connection, before);
    return;
  }
  CheckKind(connection, before, registration);
  const bool hasImages = schema::IsTable(connection, before.images);
  const bool begins = !hasImages || before.registration == Registration::NotVersioned;
  if (!hasImages) connection.Execute(DefineImages(ReadNewcomer(connection, dataset, registration)));
  if (begins) {
    DeclareExtension(connection, before.images);
    KeepFirstRows(connection, before);
    const Moment first = m_state->TakeMoment();
    connection.Execute("UPDATE kelvo_dataset SET registration = ?, history_since = ? WHERE id = ?", registration,
                       registration == Registration::Versioned ? -1 : first, dataset);
  } else {
    // It has lost its key.
    if (before.keyName.empty()) CheckKey(before);
    FollowTypes(connection, before);
    FollowTable(connection, before);
  }
  DropTriggers(connection, before.images);
  const std::vector<String> noTriggers;
  WatchOtherKeys(connection, ClassHistory::Read(connection, dataset, &noTriggers));
  const ClassHistory after = ClassHistory::Read(connection, dataset, &noTriggers);
  if (after.hasFirstRows) DeclareExtension(connection, FirstRowsOf(after.images));
  GuidePlanner(connection, after);
  CreateImageIndex(connection, after);
  if (!begins && !before.hasTriggers) CatchUpWithRows(m_store, after);
  CreateTriggers(connection, after);
}

void HistoryStore::Drop(int32_t dataset) {
  SqliteConnection& connection = m_store.Connection();
  const String images = ImagesOf(dataset);
  if (QueryNumber(connection, "SELECT count(*) FROM pragma_table_info(?)", images) == 0) return;
  DropTriggers(connection, images);
  connection.Execute(Fill(R"(
        DROP TABLE $H;
        DROP TABLE IF EXISTS $index;
        DROP TABLE IF EXISTS $past;
        DROP TABLE IF EXISTS $first;
        DELETE FROM gpkg_extensions WHERE table_name IN ('$H', '$first');
        DELETE FROM kelvo_conflict WHERE class = $id;)",
                          {{"H", images},
                           {"first", FirstRowsOf(images)},
                           {"index", ImageIndexOf(images)},
                           {"past", PastIndexOf(images)},
                           {"id", std::to_string(dataset)}}));
}

}  // namespace kelvo
