/*
 * Fills the table of first rows when a history begins and turns its rows into images of version 0
 * as they are needed. GiveGlobalIdsKeepingFirstRows fills it by exchanging pages, KeepFirstRows by
 * copying. Afterwards triggers write the image of a row just before it changes, and
 * WriteAllFirstImages writes those still lacking and drops the table. The writers all test
 * LacksImage, so that a row gets its first image only once.
 */
#include "geodatabase/history/first_rows.h"

#include <algorithm>

#include "base/text.h"
#include "geodatabase/history/portions.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/table_definition.h"

namespace kelvo::history {
namespace {

// Looks at version 0 alone, so images in a branch do not count. `id` is SQL that ends up inside
// the subquery and must be qualified, as in r.fid: a bare fid would mean x.fid and match itself.
String LacksImage(const ClassHistory& history, std::string_view id) {
  return history.Sql("NOT EXISTS (SELECT 1 FROM $H x WHERE x.fid = $id AND x.h_version = 0)", {{"id", id}});
}

// A column that reads the table's pages as the table's own does, and changes no value that is copied into it. Whole
// numbers of a REAL column are stored as integers, and rows older than a column end before it and show its default.
String TwinOf(const HistoryColumn& column) {
  // Without the type, a REAL 3.0 stored as the integer 3 would come back as an integer, and a TEXT
  // column's default of 5 would show as a number in short rows.
  const bool needsType = column.affinity == "REAL" || (column.affinity == "TEXT" && !column.defaultValue.empty());
  return column.inImages + (needsType ? " " + column.affinity : "") + schema::DefaultClause(column.defaultValue);
}

// The old pages have no global ids. The default of their column is the secret from which they were drawn. False for
// others.
bool OfferGlobalIdsAgain(SqliteConnection& connection, const String& table, const String& name) {
  const auto standard = connection.QueryValue<String>(
      "SELECT dflt_value FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE", table, name);
  const String bytes = standard ? connection.QueryValue<String>("SELECT " + *standard).value_or("") : "";
  schema::GuidSecret secret;
  // An ordinary default, or none, has another length and ends here, before any function is
  // offered.
  if (bytes.size() != secret.size()) return false;
  std::ranges::copy(bytes, secret.begin());
  schema::OfferRisingGuids(connection, table, secret);
  return true;
}

bool HasRows(SqliteConnection& connection, const ClassHistory& history) {
  return QueryNumber(connection, history.Sql("SELECT 1 FROM $T")) != 0;
}

}  // namespace

String FirstRowsOf(std::string_view images) { return String(images) + "_first"; }

bool GiveGlobalIdsKeepingFirstRows(SqliteConnection& connection, int32_t dataset, std::string_view column) {
  const ClassHistory history = ClassHistory::Read(connection, dataset);
  // The old pages must be readable through the new definitions, column by column. A virtual
  // generated column is not stored in them, so such tables are refused before anything is written.
  const bool isPlain = history.hasRisingKey && std::ranges::none_of(history.columns, &HistoryColumn::isGenerated);
  if (!isPlain || !HasRows(connection, history)) return false;

  const schema::GuidSecret secret = schema::NewGuidSecret();
  std::vector<String> definitions, values;
  // A copy, since the default is changed for the twin only.
  for (HistoryColumn each : history.columns) {
    const bool isGlobalId = EqualNoCase(each.name, column);
    // The old records end before this column, so reading them yields its default; that is where
    // OfferGlobalIdsAgain finds the bytes later.
    if (isGlobalId) each.defaultValue = "X'" + EncodeHex(String(secret.begin(), secret.end())) + "'";
    definitions.push_back(TwinOf(each));
    values.push_back(isGlobalId ? Format("%s()", schema::kNextGuidFunction) : each.inTable);
  }
  // Records hold their values by position, so fid must stand where the key stands in the table.
  // With columns a, b, key, c the cid is 2, and the list becomes a, b, fid, c.
  const int64_t keyPosition =
      QueryNumber(connection, "SELECT cid FROM pragma_table_info(?) WHERE pk", history.tableName);
  definitions.insert(definitions.begin() + keyPosition, "fid INTEGER PRIMARY KEY");
  values.insert(values.begin() + keyPosition, QuoteName(history.keyName));

  const String first = FirstRowsOf(history.images);
  // Before the INSERT, whose SELECT calls the function once for each row. NOT INDEXED keeps that
  // scan on the table itself, in the order of its rowids.
  schema::OfferRisingGuids(connection, history.tableName, secret);
  connection.Execute(
      history.Sql("CREATE TABLE $first($definitions); INSERT INTO $first SELECT $values FROM $T NOT INDEXED",
                  {{"first", first}, {"definitions", Join(definitions, ", ")}, {"values", Join(values, ", ")}}));
  // Up to here $first holds the rows with their new ids; the exchange hands these to the plain
  // table and leaves the old pages under the name of the first rows.
  schema::ExchangePages(connection, history.tableName, first);
  return true;
}

void KeepFirstRows(SqliteConnection& connection, const ClassHistory& history) {
  // A second call must not reach CREATE TABLE, which would fail on the existing name.
  if (history.hasFirstRows || !HasRows(connection, history)) return;
  String definitions, values;
  for (const HistoryColumn& column : history.columns) {
    // No page is shared here, so fid can come first and no defaults are needed: every row is
    // copied in full.
    definitions += ", " + column.inImages + " " + column.affinity;
    values += ", " + column.inTable;
  }
  connection.Execute(
      history.Sql("CREATE TABLE $first(fid INTEGER PRIMARY KEY $definitions); INSERT INTO $first SELECT $key $values "
                  "FROM $T NOT INDEXED",
                  {{"first", FirstRowsOf(history.images)}, {"definitions", definitions}, {"values", values}}));
}

String WriteFirstImageOfOld(const ClassHistory& history) {
  const String id = history.Sql("OLD.$key");
  // The EXISTS leaves out rows that were added after the history began. An image from the moment 0
  // would make them appear in times before they existed.
  return history.Sql("WHEN $lacks AND EXISTS (SELECT 1 FROM $first f WHERE f.fid = $id) BEGIN $copyRow; END",
                     {{"lacks", LacksImage(history, id)},
                      {"first", FirstRowsOf(history.images)},
                      {"id", id},
                      {"copyRow", history.CopyRow(id, "0")}});
}

// A row without an image is as it was, so its values are taken from the first rows: there one trigger does it for all.
// Only the global id must be brought along. The first row itself stays as it is.
//
// The others are BEFORE triggers, so that the table's own cannot have changed the row yet.
void CreateFirstImageTriggers(SqliteConnection& connection, const ClassHistory& history) {
  const HistoryColumn* globalId = history.FindColumn(history.globalIdName);
  const String first = FirstRowsOf(history.images);
  // Setting fid to itself changes nothing but fires the trigger on $first, which writes the image.
  // The global id travels along as a new value, since the first rows may lack it.
  const auto write = [&](std::string_view itsGlobalId, std::string_view rows) {
    return Fill("UPDATE $first SET fid = fid $globalId WHERE $rows;",
                {{"first", first},
                 {"globalId", globalId ? Format(", %s = %s", globalId->inImages, itsGlobalId) : ""},
                 {"rows", rows}});
  };
  const String column = globalId ? globalId->inTable : "";
  const String hasSameId = history.Sql("r.$key = NEW.$key");
  // Without global ids the condition is 0, which drops out of each OR.
  const String hasSameGlobalId = globalId ? Format("r.%1 = NEW.%1", column) : "0";
  // For rows that a statement may push out: those that hold the new key or the new global id.
  // Several can match, some with an image already, so LacksImage is tested for each row here and
  // not in the WHEN.
  const String writeReplaced = write(
      history.Sql("(SELECT r.$column FROM $T r WHERE r.$key = $first.fid)", {{"column", column}, {"first", first}}),
      history.Sql("fid IN (SELECT r.$key FROM $T r WHERE $hasSameId OR $hasSameGlobalId) AND $lacks",
                  {{"hasSameId", hasSameId},
                   {"hasSameGlobalId", hasSameGlobalId},
                   {"lacks", LacksImage(history, first + ".fid")}}));
  // If UPDATE OR REPLACE moves row 5 to the key 9, the update trigger saves row 5 and the renumber
  // trigger the old row 9. The rowid aliases are listed because the key can be changed through
  // them too.
  schema::CreateTriggers(connection, history.tableName,
                         history.Sql(R"(
      CREATE TRIGGER $H_first_update BEFORE UPDATE ON $T WHEN $lacks BEGIN $writeOld END;
      CREATE TRIGGER $H_first_delete BEFORE DELETE ON $T WHEN $lacks BEGIN $writeOld END;
      CREATE TRIGGER $H_first_replace BEFORE INSERT ON $T WHEN EXISTS (SELECT 1 FROM $T r WHERE $hasSameId)
        OR EXISTS (SELECT 1 FROM $T r WHERE $hasSameGlobalId) BEGIN $writeReplaced END;
      CREATE TRIGGER $H_first_renumber BEFORE UPDATE OF rowid, _rowid_, oid, $key $globalId ON $T
        WHEN NEW.$key <> OLD.$key OR EXISTS (SELECT 1 FROM $T r WHERE $hasSameGlobalId AND r.$key <> OLD.$key)
        BEGIN $writeReplaced END;)",
                                     {{"lacks", LacksImage(history, history.Sql("OLD.$key"))},
                                      {"writeOld", write("OLD." + column, history.Sql("fid = OLD.$key"))},
                                      {"hasSameId", hasSameId},
                                      {"hasSameGlobalId", hasSameGlobalId},
                                      {"writeReplaced", writeReplaced},
                                      {"globalId", globalId ? ", " + column : ""}}));
  String values;
  // Must pick the same columns in the same order as Each does in the INSERT below. All values are
  // the old ones but the global id, which the UPDATE brings.
  for (const HistoryColumn& each : history.columns) {
    if (each.isKept) values += (&each == globalId ? ", NEW." : ", OLD.") + each.inImages;
  }
  // RAISE(IGNORE) abandons the UPDATE but rolls nothing back: the image stays, the first row is
  // untouched, and the calling trigger goes on with its next step.
  schema::CreateTriggers(connection, first,
                         history.Sql(R"(
      CREATE TRIGGER $H_first_image BEFORE UPDATE OF fid ON $first BEGIN
        INSERT INTO $H(h_version, h_from, h_deleted, fid $images) VALUES (0, 0, 0, OLD.fid $values);
        SELECT RAISE(IGNORE); END;)",
                                     {{"first", first}, {"images", history.Each(", $image")}, {"values", values}}));
}

// By the columns that the first rows have, whatever has become of those of the plain table. The limit lets SQLite draw
// an id for each of them, also for those that have their image.
void WriteAllFirstImages(SqliteConnection& connection, const ClassHistory& history) {
  if (!history.hasFirstRows) return;
  const String first = FirstRowsOf(history.images), globalId = "c_" + history.globalIdName;
  const bool isDrawn = OfferGlobalIdsAgain(connection, first, globalId);
  String columns, values;
  // The list includes fid, so the INSERT need not name it. Each entry starts with a comma, which
  // is why the inner SELECT begins with a 0; substr(2) cuts comma and space off for the alias.
  for (SqliteStatement names(connection, "SELECT name FROM pragma_table_info(?)", first); names.Next();) {
    const String column = ", " + QuoteName(names.Text(0));
    columns += column;
    values += isDrawn && EqualNoCase(names.Text(0), globalId)
                  ? Format(", %s() AS %s", schema::kNextGuidFunction, column.substr(2))
                  : column;
  }
  // With rows 1, 2 and 3, of which 2 has its image, skipping the draw for 2 would give its id to
  // row 3. So the inner SELECT draws for all and the outer one filters.
  const String write = history.Sql(
      R"(
      INSERT INTO $H(h_version, h_from, h_deleted $columns)
        SELECT 0, 0, 0 $columns FROM (SELECT 0 $values FROM $first WHERE fid BETWEEN ? AND ? LIMIT -1) r WHERE $lacks)",
      {{"columns", columns}, {"values", values}, {"first", first}, {"lacks", LacksImage(history, "r.fid")}});
  ForEachPortion(connection, first, "fid", [&](int64_t from, int64_t to) { connection.Execute(write, from, to); });
  // Only after the last portion, as the table is the sole source of the images. A call that ended
  // early left it whole, so the next one draws from the start again and skips what is written. The
  // entry in gpkg_extensions goes in the same transaction.
  SqliteTransaction end(connection);
  connection.Execute(Format("DELETE FROM gpkg_extensions WHERE table_name = '%1'; DROP TABLE %1", first));
  end.Commit();
}

}  // namespace kelvo::history
