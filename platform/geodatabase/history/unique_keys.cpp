/*
 * Mirrors the unique indexes of a plain table, apart from those that touch the object id or the
 * global id, as ordinary indexes on its images. ReadOtherKeys reads the present schema at each
 * call, and both the check and the making of indexes go through it and IndexName, so they agree on
 * what is wanted. FreeUniqueValues stands apart: it puts random values into unique columns ahead
 * of a rewrite.
 */
#include "geodatabase/history/unique_keys.h"

#include <algorithm>

namespace kelvo::history {
namespace {

// The name spells out columns and collations, so a key that changes gets a new index: a part
// "code" with "NOCASE" ends the name in codeNOCASE.
String IndexName(const ClassHistory& history, const UniqueKey& key) {
  String name = history.images + "_unique";
  for (const UniqueKey::Part& part : key.parts) name += " " + part.inImages + part.collation;
  std::erase(name, '"');
  return name;
}

UniqueKey ReadKey(SqliteConnection& connection, const ClassHistory& history, std::string_view index) {
  UniqueKey key;
  for (SqliteStatement parts(connection, "SELECT name, coll FROM pragma_index_xinfo(?) WHERE key", index);
       parts.Next();) {
    const HistoryColumn* column = history.FindColumn(parts.Text(0));
    // One part that is no column of the history empties the whole key, since the parts left would
    // match rows that are no rivals.
    if (!column) return {};
    key.parts.push_back({column->inTable, column->inImages, QuoteName(parts.Text(1)), column->name});
  }
  return key;
}

}  // namespace

std::vector<UniqueKey> ReadOtherKeys(SqliteConnection& connection, const ClassHistory& history) {
  SqliteStatement indexes(connection, R"(
      SELECT name, partial FROM pragma_index_list(?1) i WHERE i."unique"
        AND NOT EXISTS (SELECT 1 FROM pragma_index_info(i.name) c WHERE c.name COLLATE NOCASE IN (?2, ?3)))",
                          history.tableName, history.keyName, history.globalIdName);
  std::vector<UniqueKey> keys;
  while (indexes.Next()) {
    keys.push_back(indexes.Integer(1) ? UniqueKey() : ReadKey(connection, history, indexes.Text(0)));
  }
  return keys;
}

bool FindsRowsByOtherKeys(SqliteConnection& connection, const ClassHistory& history) {
  return std::ranges::all_of(ReadOtherKeys(connection, history), [&](const UniqueKey& key) {
    // Reached only when there is another key: without one the answer is true, whatever
    // hasFirstRows says.
    if (history.hasFirstRows) return false;
    return key.parts.empty() ||
           QueryNumber(connection, "SELECT 1 FROM pragma_index_list(?) WHERE name = ? COLLATE NOCASE", history.images,
                       IndexName(history, key)) != 0;
  });
}

void IndexOtherKeys(SqliteConnection& connection, const ClassHistory& history) {
  for (const UniqueKey& key : ReadOtherKeys(connection, history)) {
    if (key.parts.empty()) continue;
    String columns;
    // The trailing comma is for h_to, as in "code" COLLATE "NOCASE", h_to.
    for (const UniqueKey::Part& part : key.parts) columns += part.inImages + " COLLATE " + part.collation + ", ";
    connection.Execute(history.Sql("CREATE INDEX IF NOT EXISTS $name ON $H($columns h_to)",
                                   {{"name", QuoteName(IndexName(history, key))}, {"columns", columns}}));
  }
}

// Never by a delete: what hangs on a row by ON DELETE CASCADE would go with it.
void FreeUniqueValues(SqliteConnection& connection, const ClassHistory& history, const IdSet& objectIds,
                      const std::vector<String>* only) {
  // The rowid and expressions have a negative cid and cannot be set by name. Partial indexes do
  // count here.
  SqliteStatement columns(connection, R"(
      SELECT DISTINCT c.name FROM pragma_index_list(?1) i, pragma_index_xinfo(i.name) c
      WHERE i."unique" AND c.key AND c.cid >= 0 AND c.name COLLATE NOCASE NOT IN (?2, ?3))",
                          history.tableName, history.keyName, history.globalIdName);
  String values;
  while (columns.Next()) {
    if (only && std::ranges::count(*only, columns.Text(0)) == 0) continue;
    values += (values.empty() ? "" : ", ") + QuoteName(columns.Text(0)) + " = randomblob(16)";
  }
  if (values.empty()) return;
  connection.Execute("PRAGMA ignore_check_constraints = ON");
  const HRESULT freed = Guarded([&] {
    SqliteStatement free(connection, history.Sql("UPDATE $T SET $values WHERE $key = ?", {{"values", values}}));
    for (const int64_t id : objectIds) free.Run(id);
    return S_OK;
  });
  connection.Execute("PRAGMA ignore_check_constraints = OFF");
  ThrowIfFailed(freed);
}

}  // namespace kelvo::history
