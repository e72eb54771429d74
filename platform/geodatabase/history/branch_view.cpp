/*
 * Lets ordinary SQL edit a class inside a branch. A temporary view shows the branch's present
 * rows, and its INSTEAD OF triggers turn each insert, update and delete into a new image in the
 * history table. WriteImage supplies the statements that store images, RefuseTaken the checks that
 * run before them.
 */
#include "geodatabase/history/class_history.h"
#include "geodatabase/history/first_rows.h"
#include "geodatabase/history/image_index.h"

namespace kelvo::history {
namespace {

// Goes into the SQL as a call, evaluated when the view or a trigger runs, so their text names no
// particular branch.
constexpr std::string_view kBranch = "kelvo_branch()";

// The new image is written first, since it takes its base from the one that it ends.
String WriteImage(const ClassHistory& history, std::string_view row, bool deleted) {
  // If row 7 has a live image from moment 40 and changes at 50, the new image starts at 50 and the
  // old one ends there, without gap or overlap. A delete also adds an image, marked as deleted and
  // holding the last values. Nothing may be inserted between the two statements, because
  // last_insert_rowid() is what keeps the new image from being ended itself.
  return history.Sql(R"(
      INSERT INTO $H(h_version, h_from, h_deleted, h_own, h_base, fid $imageColumns)
        VALUES ($v, $moment, $deleted, 1,
          coalesce((SELECT h_base FROM $H WHERE fid = $row.$key AND h_version = $v AND h_to = $LIVE), $a),
          $row.$key $values);
      UPDATE $H SET h_to = $moment WHERE h_id = (SELECT x.h_id FROM $H x
        WHERE x.fid = $row.$key AND x.h_version = $v AND x.h_to = $LIVE AND x.h_id <> last_insert_rowid());
      $index)",
                     {{"v", kBranch},
                      {"a", AncestorAt(kBranch, std::to_string(kPresent))},
                      {"moment", "coalesce(kelvo_held(), (SELECT last_moment FROM kelvo_geodatabase))"},
                      {"deleted", deleted ? "1" : "0"},
                      {"row", row},
                      {"index", deleted ? "" : IndexInsertedImage(history)},
                      {"imageColumns", history.Each(", $image")},
                      {"values", history.Each(", " + String(row) + ".$column")}});
}

// Images have no constraints; these two are the ones without which rows could not be told apart.
String RefuseTaken(const ClassHistory& history, std::string_view name, bool onlyIfChanged) {
  // The message has the form of SQLite's own for a broken UNIQUE constraint. An update must check
  // only a changed value, or the row would find itself in the view and be refused. IS NOT also
  // notices a change from or to null, whereas the = in the search never matches null, so several
  // rows may lack a value.
  const String column = QuoteName(name);
  return Fill("SELECT RAISE(ABORT, $text) WHERE $changed EXISTS (SELECT 1 FROM $view WHERE $column = NEW.$column);",
              {{"text", QuoteText("UNIQUE constraint failed: " + history.tableName + "." + String(name))},
               {"changed", onlyIfChanged ? "NEW." + column + " IS NOT OLD." + column + " AND" : ""},
               {"view", history.branchView},
               {"column", column}});
}

}  // namespace

void CreateBranchView(SqliteConnection& connection, const ClassHistory& history) {
  const bool hasGlobalId = history.FindColumn(history.globalIdName) != nullptr;
  // The view and triggers belong to this connection and vanish with it; calling again leaves
  // existing ones as they are. The checks must stand before the image is written, since afterwards
  // the view would already show the new row and every insert would clash with itself.
  connection.Execute(
      history.Sql(R"(
      CREATE TEMP VIEW IF NOT EXISTS $view AS $rows;
      CREATE TEMP TRIGGER IF NOT EXISTS $view_insert INSTEAD OF INSERT ON $view BEGIN
        SELECT RAISE(ABORT, 'A new row of a version has no object id.') WHERE NEW.$key IS NULL;
        $idIsFree $globalIdIsFree $writeNew
      END;
      CREATE TEMP TRIGGER IF NOT EXISTS $view_update INSTEAD OF UPDATE ON $view BEGIN
        $changedGlobalIdIsFree $writeNew
      END;
      CREATE TEMP TRIGGER IF NOT EXISTS $view_delete INSTEAD OF DELETE ON $view BEGIN $writeDeleted END;)",
                  {{"view", history.branchView},
                   {"rows", history.Rows(kBranch, std::to_string(kPresent))},
                   {"idIsFree", RefuseTaken(history, history.keyName, false)},
                   {"globalIdIsFree", hasGlobalId ? RefuseTaken(history, history.globalIdName, false) : ""},
                   {"changedGlobalIdIsFree", hasGlobalId ? RefuseTaken(history, history.globalIdName, true) : ""},
                   {"writeNew", WriteImage(history, "NEW", false)},
                   {"writeDeleted", WriteImage(history, "OLD", true)}}));
  // Classes with first rows get a second pair of triggers on the same view. Both share a body that
  // works on the OLD row, which an insert does not have, so there is none for inserts.
  if (!history.hasFirstRows) return;
  // A reconcile compares with DEFAULT's image.
  connection.Execute(Fill(R"(
      CREATE TEMP TRIGGER IF NOT EXISTS $view_first_update INSTEAD OF UPDATE ON $view $ofOld;
      CREATE TEMP TRIGGER IF NOT EXISTS $view_first_delete INSTEAD OF DELETE ON $view $ofOld;)",
                          {{"view", history.branchView}, {"ofOld", WriteFirstImageOfOld(history)}}));
}

}  // namespace kelvo::history
