#include "geodatabase/history/image_index.h"

namespace kelvo::history {
namespace {

// `where` chooses among the images.
String IndexImages(const ClassHistory& history, std::string_view where) {
  return history.Sql(R"(
      INSERT OR IGNORE INTO $index SELECT h_id, ST_MinX($shape), ST_MaxX($shape), ST_MinY($shape), ST_MaxY($shape)
      FROM $H WHERE $where AND NOT h_deleted AND NOT ST_IsEmpty($shape);)",
                     {{"index", ImageIndexOf(history.images)},
                      {"shape", history.FindColumn(history.shapeName)->inImages},
                      {"where", where}});
}

}  // namespace

String ImageIndexOf(std::string_view images) { return "rtree_" + String(images) + "_images"; }

void FindImageIndex(SqliteConnection& connection, ClassHistory* history) {
  ThrowIfFailed(
      connection.QueryValue("SELECT column_name FROM gpkg_geometry_columns WHERE table_name = ? COLLATE NOCASE",
                            &history->shapeName, history->tableName));
  history->hasImageIndex =
      history->FindColumn(history->shapeName) &&
      QueryNumber(connection, "SELECT 1 FROM sqlite_master WHERE name = ?", ImageIndexOf(history->images));
}

void CreateImageIndex(SqliteConnection& connection, const ClassHistory& history) {
  if (history.hasImageIndex || !history.FindColumn(history.shapeName)) return;
  ThrowIfFailed(connection.Execute("CREATE VIRTUAL TABLE " + ImageIndexOf(history.images) +
                                   " USING rtree(id, minx, maxx, miny, maxy);" +
                                   IndexImages(history, "h_version > 0")));
}

String IndexInsertedImage(const ClassHistory& history) {
  if (!history.hasImageIndex) return {};
  return Fill(R"(
      INSERT INTO $index SELECT last_insert_rowid(), ST_MinX($shape), ST_MaxX($shape), ST_MinY($shape), ST_MaxY($shape)
        WHERE NOT ST_IsEmpty($shape);)",
              {{"index", ImageIndexOf(history.images)}, {"shape", "NEW." + QuoteName(history.shapeName)}});
}

void IndexNewImages(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment moment) {
  if (!history.hasImageIndex) return;
  ThrowIfFailed(connection.Execute(IndexImages(history, "h_version = ? AND h_from = ?"), version, moment));
}

int64_t DeleteImages(SqliteConnection& connection, const ClassHistory& history, int64_t version, Moment after) {
  const String images = history.Sql("FROM $H WHERE h_version = ? AND h_from > ?");
  if (history.hasImageIndex) {
    ThrowIfFailed(connection.Execute(
        "DELETE FROM " + ImageIndexOf(history.images) + " WHERE id IN (SELECT h_id " + images + ")", version, after));
  }
  ThrowIfFailed(connection.Execute("DELETE " + images, version, after));
  return connection.Changes();
}

}  // namespace kelvo::history
