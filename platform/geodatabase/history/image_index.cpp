/*
 * Makes and fills two R-trees per class: one with the images that versions other than DEFAULT
 * wrote, one with DEFAULT's ended images and the time each held. FindImageIndex reads from the
 * file which of them exist, and the flags it sets in ClassHistory steer the other functions. How
 * far the second tree has come is kept as `until` in kelvo_past_index: CountUnindexedPast counts
 * the ended images from there on, and IndexPast enters them and moves the mark.
 */
#include "geodatabase/history/image_index.h"

#include <limits>

#include "geodatabase/history/history_state.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/packed_tree.h"

namespace kelvo::history {
namespace {

// `where` chooses among the images.
String IndexImages(const ClassHistory& history, std::string_view where) {
  // The tree's id is the image's h_id, and an image that is already entered is passed over, so
  // calls may overlap. Images of deletions and empty shapes have no place to be found by and stay
  // out.
  return history.Sql(R"(
      INSERT OR IGNORE INTO $index SELECT h_id, ST_MinX($shape), ST_MaxX($shape), ST_MinY($shape), ST_MaxY($shape)
      FROM $H WHERE $where AND NOT h_deleted AND NOT ST_IsEmpty($shape);)",
                     {{"index", ImageIndexOf(history.images)},
                      {"shape", history.FindColumn(history.shapeName)->inImages},
                      {"where", where}});
}

}  // namespace

String ImageIndexOf(std::string_view images) { return "rtree_" + String(images) + "_images"; }

String DefineImageIndex(const ClassHistory& history) {
  return "CREATE VIRTUAL TABLE " + ImageIndexOf(history.images) + " USING rtree(id, minx, maxx, miny, maxy);";
}

// A flag is set only if the shape column is also among the columns of the history. Functions that
// test the flag may therefore use the result of FindColumn without testing it.
void FindImageIndex(SqliteConnection& connection, ClassHistory* history) {
  constexpr std::string_view kFind =
      "SELECT column_name FROM gpkg_geometry_columns WHERE table_name = ? COLLATE NOCASE";
  history->shapeName = connection.QueryValue<String>(kFind, history->tableName).value_or("");
  history->hasImageIndex =
      history->FindColumn(history->shapeName) && schema::IsTable(connection, ImageIndexOf(history->images));
  history->hasPastIndex =
      history->FindColumn(history->shapeName) && schema::IsTable(connection, PastIndexOf(history->images));
}

void CreateImageIndex(SqliteConnection& connection, const ClassHistory& history) {
  if (history.hasImageIndex || !history.FindColumn(history.shapeName)) return;
  // Takes the images of all branches at once and leaves out DEFAULT, which is version 0. `history`
  // itself is not changed, so its hasImageIndex stays false until FindImageIndex runs again.
  connection.Execute(DefineImageIndex(history) + IndexImages(history, "h_version > 0"));
}

// The text must follow the insert of the image directly, because last_insert_rowid() is the number
// of that image only until the next insert. Without an index it is empty and adds nothing to the
// trigger.
String IndexInsertedImage(const ClassHistory& history) {
  if (!history.hasImageIndex) return {};
  return Fill(R"(
      INSERT INTO $index SELECT last_insert_rowid(), ST_MinX($shape), ST_MaxX($shape), ST_MinY($shape), ST_MaxY($shape)
        WHERE NOT ST_IsEmpty($shape);)",
              {{"index", ImageIndexOf(history.images)}, {"shape", "NEW." + QuoteName(history.shapeName)}});
}

void IndexNewImages(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment moment) {
  if (!history.hasImageIndex) return;
  connection.Execute(IndexImages(history, "h_version = ? AND h_from = ?"), version, moment);
}

// One partial index serves all versions of the class, so it is made once, by the first version
// found with enough ended images. The inner LIMIT stops the count at 1000: a version with 999 gets
// no index, one with 1000 does.
void IndexLiveImages(HistoryState& state, const ClassHistory& history, int64_t version) {
  constexpr int64_t kMany = 1000;
  SqliteConnection& connection = state.store.Connection();
  const String ended = history.Sql("SELECT 1 FROM $H WHERE h_version = ? AND h_to < $LIVE LIMIT ?");
  if (QueryNumber(connection, history.Sql("SELECT 1 FROM pragma_index_list('$H') WHERE name = '$H_own'")) ||
      QueryNumber(connection, "SELECT count(*) FROM (" + ended + ")", version, kMany) < kMany) {
    return;
  }
  connection.Execute(history.Sql("CREATE INDEX $H_own ON $H(h_version) WHERE h_to = $LIVE AND h_own"));
  state.store.NoteSchemaChange();
}

String PastIndexOf(std::string_view images) { return "rtree_" + String(images) + "_past"; }

// An SQL expression, not a number, so a statement reads the mark as it stands when it runs.
// Without a past index it is 0, and all ended images count as not entered.
String PastIndexedUntil(const ClassHistory& history) {
  return history.hasPastIndex ? Format("(SELECT until FROM kelvo_past_index WHERE dataset = %d)", history.id) : "0";
}

// The inner LIMIT ends the count early: with `most` at 1001, a class with 50000 such images gives
// 1001. Deletions and empty shapes are counted too, although IndexPast does not enter them.
int64_t CountUnindexedPast(SqliteConnection& connection, const ClassHistory& history, int64_t most) {
  if (!history.FindColumn(history.shapeName)) return 0;
  return QueryNumber(connection,
                     history.Sql(R"(SELECT count(*) FROM (
      SELECT 1 FROM $H WHERE h_version = 0 AND h_to >= $until AND h_to < $LIVE LIMIT ?))",
                                 {{"until", PastIndexedUntil(history)}}),
                     most);
}

// Needs a class with shapes, as the column is used without a test; IndexPastOfEdited ensures this,
// since CountUnindexedPast gives 0 for others.
void IndexPast(SqliteConnection& connection, const ClassHistory& history) {
  const String index = PastIndexOf(history.images);
  // The mark is replaced, not kept, so that a new tree starts at 0 even if a row for this dataset
  // is left over.
  if (!history.hasPastIndex) {
    connection.Execute(Format(R"(
        CREATE TABLE IF NOT EXISTS kelvo_past_index(dataset INTEGER PRIMARY KEY, until INTEGER NOT NULL);
        INSERT OR REPLACE INTO kelvo_past_index VALUES(%d, 0);
        CREATE VIRTUAL TABLE %s USING rtree(id, minx, maxx, miny, maxy, since, until);)",
                              history.id, index));
  }
  // For a tree just made, hasPastIndex is still false here, so $until becomes 0, the same as the
  // fresh mark.
  const auto sql = [&](std::string_view text) {
    return history.Sql(text, {{"index", index},
                              {"shape", history.FindColumn(history.shapeName)->inImages},
                              {"until", PastIndexedUntil(history)},
                              {"id", std::to_string(history.id)}});
  };
  // To pack an image costs less than a fifth of entering it.
  constexpr int64_t kGain = 5;
  const int64_t added = CountUnindexedPast(connection, history, std::numeric_limits<int64_t>::max());
  // The OFFSET finds a row only if more than five times as many images are entered as are to be
  // added. For 1200 new ones, 6000 old ones still mean packing the whole tree anew, and 6001 mean
  // entering the new ones singly. A new tree has no old ones and is packed.
  if (!QueryNumber(connection, sql("SELECT 1 FROM $H WHERE h_version = 0 AND h_to < $until LIMIT 1 OFFSET ?"),
                   kGain * added)) {
    schema::FillTree(
        connection, index,
        sql("SELECT h_id, $shape, h_from, h_to FROM $H WHERE h_version = 0 AND h_to < $LIVE AND NOT h_deleted"));
  } else {
    connection.Execute(sql(R"(
      INSERT OR REPLACE INTO $index
        SELECT h_id, ST_MinX($shape), ST_MaxX($shape), ST_MinY($shape), ST_MaxY($shape), h_from, h_to FROM $H
        WHERE h_version = 0 AND h_to >= $until AND h_to < $LIVE AND NOT h_deleted AND NOT ST_IsEmpty($shape))"));
  }
  // If the last image ended at 340, the mark becomes 341, and an image that ended at 340 later on
  // would be missed; hence the rule about when to call this. Without ended images max() is null,
  // which the column refuses, so EXISTS skips the update.
  connection.Execute(sql(R"(
      UPDATE kelvo_past_index SET until = (SELECT max(h_to) + 1 FROM $H WHERE h_version = 0 AND h_to < $LIVE)
        WHERE dataset = $id AND EXISTS (SELECT 1 FROM $H WHERE h_version = 0 AND h_to < $LIVE))"));
}

int64_t DeleteImages(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment after) {
  const String images = history.Sql("FROM $H WHERE h_version = ? AND h_from > ?");
  // The index goes first, because its entries are found through the images that the next statement
  // deletes. Changes() then counts the images alone. Those that began exactly at `after` stay.
  if (history.hasImageIndex) {
    connection.Execute("DELETE FROM " + ImageIndexOf(history.images) + " WHERE id IN (SELECT h_id " + images + ")",
                       version, after);
  }
  connection.Execute("DELETE " + images, version, after);
  return connection.Changes();
}

}  // namespace kelvo::history
