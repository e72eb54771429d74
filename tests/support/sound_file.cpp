/*
 * Runs SELECTs that give rows only where a geodatabase is broken, and fails the test when there
 * are such rows. CheckFile looks at the file as a whole first, then reads the history of each
 * registered class and has FindInHistory fill its tables and columns into the queries. Find turns
 * the rows into messages, and all of them gather in one list, so a single failure names every kind
 * of fault found.
 */
#include "support/sound_file.h"

#include <gmock/gmock.h>

#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/history/class_history.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/schema/catalogue_sql.h"

namespace kelvo::test {
namespace {

using history::ClassHistory;

// `name` goes into the message, and the first column of `rows` tells where the fault is.
struct Fault {
  const char *name, *rows;
};

// Each SELECT gives what is broken.
constexpr Fault kFaultsOfFile[] = {
    {"pages", "SELECT * FROM pragma_integrity_check WHERE integrity_check <> 'ok'"},
    {"spatial indexes", R"(SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE VIRTUAL TABLE%USING rtree%'
        AND CASE WHEN rootpage = 0 AND type = 'table' AND name LIKE 'rtree%' THEN rtreecheck(name) END <> 'ok')"},
    {"a unit of work that never ended", "SELECT busy FROM kelvo_geodatabase WHERE busy > 0"},
};

// The same for the tables of one class: the ids of rows. $first is empty where the history has no first rows.
constexpr Fault kFaultsOfHistory[] = {
    {"images that end before they begin, or begin after the present",
     "SELECT fid FROM $H WHERE h_from > min(h_to, (SELECT last_moment FROM kelvo_geodatabase))"},
    {"images that overlap, or leave a gap in DEFAULT", R"(SELECT fid FROM (
        SELECT *, lag(h_to) OVER (PARTITION BY h_version, fid ORDER BY h_from, h_to) AS ended FROM $H)
        WHERE h_from < ended OR (h_version = 0 AND h_from > ended))"},
    {"rows that DEFAULT has lost without a delete",
     "SELECT fid FROM $H WHERE h_version = 0 GROUP BY fid HAVING max(h_to) < $LIVE"},
    {"rows that are not as their live image", R"(SELECT x.fid FROM $H x LEFT JOIN $T r ON r.$key = x.fid
        WHERE x.h_version = 0 AND x.h_to = $LIVE AND (x.h_deleted <> (r.$key IS NULL) OR (NOT x.h_deleted AND ($differ))))"},
    {"rows without an image that are not as they were", R"(SELECT r.$key FROM $T r LEFT JOIN $first x ON x.fid = r.$key
        WHERE r.$key NOT IN (SELECT fid FROM $H WHERE h_version = 0) AND (x.fid IS NULL OR ($differInFirst)))"},
    {"first rows that are gone without an image", R"(SELECT fid FROM $first
        WHERE fid NOT IN (SELECT $key FROM $T) AND fid NOT IN (SELECT fid FROM $H WHERE h_version = 0))"},
};

// At most three rows keep a message short. The LIMIT is appended, so a query must not end with one
// of its own or with a semicolon.
void Find(SqliteConnection& connection, const String& sql, std::string_view what, std::vector<String>* found) {
  std::vector<String> rows;
  for (SqliteStatement row(connection, sql + " LIMIT 3"); row.Next();) rows.emplace_back(row.Text(0));
  if (!rows.empty()) found->push_back(Format("%s: %s", what, Join(rows, ", ")));
}

// Moments decide most of these checks. If an image of a row ends at 9, a next one of the same
// version from 8 overlaps it; one from 12 leaves a gap, which counts only in version 0.
void FindInHistory(SqliteConnection& connection, const ClassHistory& history, std::vector<String>* found) {
  const String first = history.hasFirstRows ? history::FirstRowsOf(history.images) : "(SELECT 0 AS fid WHERE 0)";
  // The "0" makes a valid condition even without columns: "0 OR r.a IS NOT x.a OR ...".
  String differ = "0", differInFirst = "0";
  for (const history::HistoryColumn& column : history.columns) {
    if (!column.isKept) continue;
    // IS NOT compares nulls as values: two nulls are equal, and null differs from 5. With <> both
    // would give null, and a lost value would go unnoticed.
    const String differs = Format(" OR r.%s IS NOT x.%s", column.inTable, column.inImages);
    differ += differs;
    // There the global ids may still have to be drawn.
    if (history.hasFirstRows && !EqualNoCase(column.name, history.globalIdName)) differInFirst += differs;
  }
  for (const auto& [name, rows] : kFaultsOfHistory) {
    const String sql = history.Sql(rows, {{"first", first}, {"differ", differ}, {"differInFirst", differInFirst}});
    Find(connection, sql, history.name + " has " + name, found);
  }
}

}  // namespace

void CheckFile(const path& file) {
  SqliteConnection connection;
  // Read only, so that the check cannot change what it judges.
  connection.Open(file.native(), SqliteOpen::readOnly);
  // What another program has made may be as it likes.
  if (!schema::HasTable(connection, "kelvo_geodatabase")) return;
  std::vector<String> found;
  for (const auto& [name, rows] : kFaultsOfFile) Find(connection, rows, name, &found);
  SqliteStatement classes(connection, "SELECT id FROM kelvo_dataset WHERE registration > 0");
  while (classes.Next()) {
    const ClassHistory history = ClassHistory::Read(connection, classes.Integer32(0));
    // Another program has made the table anew, and the next unit of work will see to it.
    if (history.hasTriggers) FindInHistory(connection, history, &found);
  }
  // ASSERT_THAT returns from the function when it fails, which is why CheckFile has to return
  // void.
  ASSERT_THAT(found, ::testing::IsEmpty()) << file;
}

}  // namespace kelvo::test
