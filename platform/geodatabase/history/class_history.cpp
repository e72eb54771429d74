#include "geodatabase/history/class_history.h"

#include <sqlite3.h>

#include <algorithm>

#include "base/text.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/history.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/table_info.h"

namespace kelvo::history {
namespace {

// SQLite's own rule. With equal affinities a condition means the same on rows and on images.
String AffinityOf(std::string_view declaredType) {
  static constexpr std::pair<std::string_view, std::string_view> kAffinities[] = {
      {"INT", "INTEGER"}, {"CHAR", "TEXT"}, {"CLOB", "TEXT"}, {"TEXT", "TEXT"},
      {"BLOB", "BLOB"},   {"REAL", "REAL"}, {"FLOA", "REAL"}, {"DOUB", "REAL"}};
  const String type = ToUpper(declaredType);
  for (const auto& [part, affinity] : kAffinities) {
    if (type.find(part) != type.npos) return String(affinity);
  }
  return type.empty() ? "BLOB" : "NUMERIC";
}

void ReadColumns(SqliteConnection& connection, ClassHistory* history) {
  SqliteStatement columns(connection, R"(
      SELECT name, type, dflt_value, pk, hidden, ('c_' || name) COLLATE NOCASE IN (SELECT name FROM pragma_table_info(?2))
      FROM pragma_table_xinfo(?1) ORDER BY cid)",
                          history->tableName, history->images);
  while (columns.Next()) {
    const String name(columns.Text(0));
    if (columns.Integer(3) == 1) {
      history->keyName = name;
      continue;
    }
    history->columns.push_back({.name = name,
                                .inTable = QuoteName(name),
                                .inImages = QuoteName("c_" + name),
                                .affinity = AffinityOf(columns.Text(1)),
                                .defaultValue = String(columns.Text(2)),
                                .isGenerated = columns.Integer(4) != 0,
                                .isKept = columns.Integer(5) != 0});
  }
}

bool HasRisingKey(SqliteConnection& connection, const ClassHistory& history) {
  int autoincrement = 0;
  sqlite3_table_column_metadata(connection.Handle(), "main", history.tableName.c_str(), history.keyName.c_str(),
                                nullptr, nullptr, nullptr, nullptr, &autoincrement);
  return autoincrement != 0;
}

// Whether the table has a column that the images have not, or the other way round. A name that has gone over to another
// column may go unseen.
bool HasOtherColumns(SqliteConnection& connection, const ClassHistory& history) {
  if (std::ranges::count(history.columns, false, &HistoryColumn::isKept) > 0) return true;
  return QueryNumber(connection, "SELECT count(*) FROM pragma_table_info(?) WHERE name GLOB 'c_*'", history.images) >
         std::ssize(history.columns);
}

// SQLite carries a new name into the triggers, which go on filling the images' column of the old one. There a column
// that was dropped under its old name keeps it, and another may have taken it since: then nobody can tell whose past is
// whose. One that was dropped under a new name is a text by now.
void FindRenamedColumns(SqliteConnection& connection, ClassHistory* history) {
  SqliteStatement trigger(connection, "SELECT sql FROM sqlite_master WHERE type = 'trigger' AND name = ? || '_insert'",
                          history->images);
  if (!trigger.Next()) return;
  // Older files have the table's name before each column.
  const String sql = Replace(trigger.Text(0), ", r.\"", ", \"");
  const std::vector<String> images = WordsAfter(sql, "h_deleted, fid ");
  const std::vector<String> filledFrom = WordsAfter(sql, history->Sql("0, $key "));
  // Those of older files are written in another way.
  if (images.size() != filledFrom.size()) return;
  for (HistoryColumn& column : history->columns) {
    const auto isColumn = [&](const String& name) { return EqualNoCase(name, column.inTable); };
    const auto found = std::ranges::find_if(filledFrom, isColumn);
    const bool isKnown = std::ranges::count_if(filledFrom, isColumn) == 1;
    const String image = isKnown ? images[found - filledFrom.begin()] : "";
    column.isKept = EqualNoCase(image, column.inImages);
    if (!column.isKept) column.formerImage = image;
  }
}

// Each delete in a branch looks for the row's parts by their key, also among the images.
void FindUnindexedKeys(SqliteConnection& connection, ClassHistory* history) {
  String mentions;
  for (const FeatureMention& mention : kFeatureMentions)
    mentions.append(mentions.empty() ? "" : ",").append(QuoteText(mention.feature));
  SqliteStatement keys(connection,
                       Fill(R"(
      SELECT field FROM (SELECT origin_key AS field FROM kelvo_relationship WHERE origin = ?1
        UNION SELECT iif(destination_foreign_key <> '', destination_key, origin_foreign_key)
          FROM kelvo_relationship WHERE destination = ?1
        UNION SELECT origin_foreign_key FROM kelvo_relationship WHERE dataset = ?1
        UNION SELECT destination_foreign_key FROM kelvo_relationship WHERE dataset = ?1
        UNION SELECT name FROM pragma_table_info(?3) WHERE name COLLATE NOCASE IN ($mentions))
      WHERE ('c_' || field) COLLATE NOCASE NOT IN (SELECT c.name FROM pragma_index_list(?2) i, pragma_index_info(i.name) c))",
                            {{"mentions", mentions}}),
                       history->id, history->images, history->tableName);
  while (keys.Next()) {
    const HistoryColumn* column = history->FindColumn(keys.Text(0));
    if (column && !EqualNoCase(column->name, history->globalIdName)) history->unindexedKeys.push_back(column->inImages);
  }
}

// The rows that DEFAULT had at the moment and has changed since, but for those in the index of its past.
String ImagesOfDefault(const ClassHistory& history, std::string_view moment) {
  return history.Sql(R"(SELECT $columns FROM $H r
        WHERE r.h_version = 0 AND r.h_to >= max($m + 1, $until) AND r.h_to < $LIVE AND +r.h_from <= $m
          AND NOT r.h_deleted)",
                     {{"columns", history.ImageColumns()}, {"m", moment}, {"until", PastIndexedUntil(history)}});
}

// The same, for a search that may name object ids: each row has one live image `l`, from which one seek leads to the
// wanted one, however many lie between. Other searches begin with `r`.
String ImagesOfDefaultById(const ClassHistory& history, std::string_view moment) {
  return history.Sql(
      R"(SELECT $columns FROM $H r, $H l
        WHERE r.h_version = 0 AND r.h_to > $m AND r.h_to < $LIVE AND +r.h_from <= $m AND NOT r.h_deleted
          AND l.fid = +r.fid AND l.h_version = 0 AND l.h_to = $LIVE AND +l.h_from > $m AND r.h_id = $image)",
      {{"columns", history.ImageColumns("l.fid")}, {"m", moment}, {"image", history.ImageAt("l.fid", "0", moment)}});
}

String ImagesOfBranch(const ClassHistory& history, std::string_view version, std::string_view moment) {
  return history.Sql(
      "SELECT $columns FROM $H r WHERE r.h_version = $v AND r.h_to > $m AND +r.h_from <= $m AND NOT r.h_deleted",
      {{"columns", history.ImageColumns()}, {"v", version}, {"m", moment}});
}

}  // namespace

String ImagesOf(int32_t dataset) { return "kelvo_h" + std::to_string(dataset); }

String AncestorAt(std::string_view version, std::string_view moment) {
  if (version.empty()) return String(moment);
  return Fill(
      "coalesce((SELECT moment FROM kelvo_ancestor WHERE version = $v AND since <= $m ORDER BY since DESC LIMIT 1), "
      "$m)",
      {{"v", version}, {"m", moment}});
}

ClassHistory ClassHistory::Read(SqliteConnection& connection, int32_t dataset, const std::vector<String>* ourTriggers) {
  SqliteStatement row(
      connection, "SELECT name, table_name, global_id_field, registration FROM kelvo_dataset WHERE id = ?", dataset);
  if (!row.Next() || row.IsNull(1)) Fail(E_NOT_FOUND, Format("Dataset %d is no registered class.", dataset));
  ClassHistory history;
  history.id = dataset;
  history.name = row.Text(0);
  history.tableName = row.Text(1);
  history.globalIdName = row.Text(2);
  history.registration = static_cast<Registration>(row.Integer(3));
  history.images = ImagesOf(dataset);
  ReadColumns(connection, &history);
  history.hasRisingKey = HasRisingKey(connection, history);
  history.hasFirstRows = schema::IsTable(connection, FirstRowsOf(history.images));
  std::vector<String> triggers;
  if (ourTriggers) {
    triggers = *ourTriggers;
  } else if (history.registration != Registration::NotVersioned) {
    triggers = schema::FindOurTriggers(connection, history.tableName);
  }
  constexpr const char* kSuffixes[] = {"_insert", "_update", "_delete"};
  history.hasTriggers = std::ranges::all_of(
      kSuffixes, [&](const char* suffix) { return std::ranges::count(triggers, history.images + suffix) > 0; });
  // Without the names the file has been searched anyway.
  if (history.hasTriggers && (!ourTriggers || HasOtherColumns(connection, history)))
    FindRenamedColumns(connection, &history);
  FindImageIndex(connection, &history);
  if (IsVersioned(history.registration)) FindUnindexedKeys(connection, &history);
  const size_t shape = std::hash<String>()(history.Sql("$T $key") + history.ImageColumns() + history.globalIdName +
                                           (history.hasImageIndex ? history.shapeName : "") +
                                           (history.hasFirstRows ? FirstRowsOf(history.images) : ""));
  history.branchView = "kelvo_v" + std::to_string(dataset) + "_" + std::to_string(shape);
  return history;
}

String ClassHistory::Sql(std::string_view sql, Placeholders values) const {
  return Fill(sql, values, {{"T", QuoteName(tableName)}, {"key", QuoteName(keyName)}, {"H", images}});
}

String ClassHistory::Each(std::string_view pattern) const {
  String list;
  for (const HistoryColumn& column : columns) {
    if (column.isKept) list += Fill(pattern, {{"column", column.inTable}, {"image", column.inImages}});
  }
  return list;
}

// A trigger that named the columns plainly would keep other programs from dropping one. The join gives a NULL for it.
// SQLite makes a temporary table for each row unless the inner query reads from some other.
String ClassHistory::CopyRow(std::string_view objectId, std::string_view moment) const {
  return Sql(R"(
      INSERT INTO $H(h_version, h_from, h_deleted, fid $images) SELECT 0, $moment, 0, r.$key $values
        FROM $T r NATURAL LEFT JOIN (SELECT 0 $nulls FROM kelvo_geodatabase) WHERE r.$key = $id)",
             {{"images", Each(", $image")},
              {"moment", moment},
              {"values", Each(", $column")},
              {"nulls", Each(", NULL AS $column")},
              {"id", objectId}});
}

// The images of a row follow one another, so only the first that ends after the moment can hold at it.
String ClassHistory::ImageAt(std::string_view objectId, std::string_view version, std::string_view moment) const {
  return Sql(R"((SELECT CASE WHEN s.h_from <= $m THEN s.h_id END FROM $H s
        WHERE s.fid = $id AND s.h_version = $v AND s.h_to > $m ORDER BY s.h_to, s.h_from LIMIT 1))",
             {{"id", objectId}, {"v", version}, {"m", moment}});
}

String ClassHistory::ImageColumns(std::string_view objectId) const {
  String list = Sql("$id AS $key", {{"id", objectId}});
  for (const HistoryColumn& column : columns) {
    const String& image = column.isKept ? column.inImages : column.formerImage;
    list += ", " + (image.empty() ? "NULL" : "r." + image) + " AS " + column.inTable;
  }
  return list;
}

// Most rows come from the plain table, so its indexes serve every state: SQLite pushes conditions into each arm.
String ClassHistory::Rows(std::string_view version, std::string_view moment) const {
  String tableColumns = Sql("r.$key AS $key");
  for (const HistoryColumn& column : columns) tableColumns += ", r." + column.inTable + " AS " + column.inTable;
  const auto notInBranch = [&](std::string_view objectId) {
    return version.empty() ? String() : "AND " + ImageAt(objectId, version, moment) + " IS NULL";
  };

  const String ancestor = AncestorAt(version, moment);
  const String rows = Sql(R"(SELECT $tableColumns FROM $T r WHERE NOT EXISTS (
        SELECT 1 FROM $H x WHERE x.fid = r.$key AND x.h_version = 0 AND x.h_to = $LIVE AND x.h_from > $a) $rowShows
      UNION ALL $images $imageShows)",
                          {{"tableColumns", tableColumns},
                           {"images", ImagesOfDefaultById(*this, ancestor)},
                           {"a", ancestor},
                           {"rowShows", notInBranch(Sql("r.$key"))},
                           {"imageShows", notInBranch("l.fid")}});
  return version.empty() ? rows : rows + " UNION ALL " + ImagesOfBranch(*this, version, moment);
}

String ClassHistory::ImageRows(std::string_view version, std::string_view moment) const {
  const String rows = ImagesOfDefault(*this, AncestorAt(version, moment));
  return version.empty() || hasImageIndex ? rows : rows + " UNION ALL " + ImagesOfBranch(*this, version, moment);
}

String ClassHistory::ImageBoxes(std::string_view version, std::string_view moment) const {
  constexpr std::string_view kBoxes = R"(SELECT r.fid AS id, b.minx, b.maxx, b.miny, b.maxy
        FROM $index b CROSS JOIN $H r ON r.h_id = b.id
        WHERE $holds +r.h_version = $v AND +r.h_to > $m AND +r.h_from <= $m)";
  std::vector<String> boxes;
  if (hasPastIndex) {
    const String ancestor = AncestorAt(version, moment);
    const String holds = Fill("b.since <= $m AND b.until >= $m AND", {{"m", ancestor}});
    boxes.push_back(Sql(kBoxes, {{"index", PastIndexOf(images)}, {"holds", holds}, {"v", "0"}, {"m", ancestor}}));
  }
  if (!version.empty() && hasImageIndex) {
    boxes.push_back(Sql(kBoxes, {{"index", ImageIndexOf(images)}, {"holds", ""}, {"v", version}, {"m", moment}}));
  }
  return boxes.empty() ? String() : "(" + Join(boxes, " UNION ALL ") + ")";
}

String ClassHistory::ChangedIds(std::string_view version, std::string_view moment) const {
  String ids = Sql("SELECT fid FROM $H WHERE h_version = 0 AND h_from > $a", {{"a", AncestorAt(version, moment)}});
  if (version.empty()) return ids;
  return ids + Sql(" UNION ALL SELECT fid FROM $H WHERE h_version = $v AND h_from <= $m AND h_to > $m",
                   {{"v", version}, {"m", moment}});
}

const HistoryColumn* ClassHistory::FindColumn(std::string_view wanted) const {
  for (const HistoryColumn& column : columns) {
    if (column.isKept && EqualNoCase(column.name, wanted)) return &column;
  }
  return nullptr;
}

bool ClassHistory::IsComplete() const {
  return hasTriggers && unindexedKeys.empty() && hasImageIndex == (FindColumn(shapeName) != nullptr) &&
         std::all_of(columns.begin(), columns.end(), [](const HistoryColumn& column) { return column.isKept; });
}

void CheckReachesBack(const TableInfo& info, Moment moment) {
  if (moment >= info.historySince) return;
  Fail(E_HISTORY_MISSING, Format("The history of %s does not reach back to that moment.", info.name));
}

}  // namespace kelvo::history
