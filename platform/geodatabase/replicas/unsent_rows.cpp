/*
 * Sorts out, with one prepared query run per id, which of the given rows the change log still
 * holds as whole rows or the plain table lacks.
 */
#include "geodatabase/unsent_rows.h"

#include "geodatabase/history/statements.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {

// The log knows what stands in the plain table. A row that only a version has cannot have been sent either.
std::optional<IdSet> GetUnsentRows(ITable* table, const IdSet& rows) {
  SqliteConnection& connection = table->GetStore().Connection();
  // Without a log there is no answer, which differs from an empty set: that means no given row is
  // unsent.
  if (!schema::HasTable(connection, "kelvo_change")) return std::nullopt;
  const DatasetEntryPtr entry = table->Entry();
  const TableInfo& info = *entry->table;
  // A table not named in kelvo_delta_table makes the inner id null, which matches nothing, so its
  // stored rows count as sent.
  SqliteStatement known(connection,
                        history::Fill(R"(SELECT EXISTS (SELECT 1 FROM $T r WHERE r.$key = ?1 AND NOT EXISTS (
      SELECT 1 FROM kelvo_change WHERE global_id = r.$g AND field = '*'
        AND table_id = (SELECT id FROM kelvo_delta_table WHERE name = ?2 COLLATE NOCASE))))",
                                      {{"T", QuoteName(entry->tableName)},
                                       {"key", QuoteName(info.fields[info.objectId].name)},
                                       {"g", QuoteName(info.fields[info.globalId].name)}}));
  IdSet unsent;
  for (const int64_t id : rows) {
    known.Bind(id, entry->tableName);
    // Of ids 4, 7 and 9, where 7 has a '*' entry and 9 is not in the table, 7 and 9 give 0 and are
    // added.
    if (known.Next() && known.Integer(0) == 0) unsent.Add(id);
    known.Reset();
  }
  return unsent;
}

}  // namespace kelvo
