#include "geodatabase/store/object_ids.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/store/table_object.h"
#include "sql/expression.h"

namespace kelvo {

HRESULT DrawIds(Store& store, const DatasetEntry& entry, int64_t count, int64_t* first) {
  const String& idField = entry.table->fields[entry.table->objectId].name;
  int64_t stored = 0, given = 0;
  RETURN_IF_FAILED(
      store.QueryInteger("SELECT max(" + QuoteName(idField) + ") FROM " + QuoteName(entry.tableName), &stored));
  if (entry.table->registered) {
    RETURN_IF_FAILED(
        store.QueryInteger("SELECT seq FROM sqlite_sequence WHERE name = ? COLLATE NOCASE", &given, entry.tableName));
  }
  const int64_t highest = std::max(stored, given);
  if (highest > kHighestObjectId - count) return Refuse(E_ID_TOO_LARGE, Format("%s has no ids left.", entry.name));
  *first = highest + 1;
  return RaiseSequence(store, entry, highest + count);
}

HRESULT RaiseSequence(Store& store, const DatasetEntry& entry, int64_t highest) {
  if (!entry.table->registered) return S_OK;
  RETURN_IF_FAILED(store.Execute("UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = ? COLLATE NOCASE", highest,
                                 entry.tableName));
  if (store.Connection().Changes() > 0) return S_OK;
  // SQLite finds the sequence only under the table's own spelling, which gpkg_contents need not have.
  return store.Execute(
      "INSERT INTO sqlite_sequence(name, seq) SELECT name, ? FROM sqlite_master WHERE type = 'table' AND name = ? "
      "COLLATE NOCASE",
      highest, entry.tableName);
}

HRESULT ReserveIds(Table& table, std::string_view session, int32_t count, int64_t* first) {
  if (session.empty() || count < 1) return Refuse(E_INVALIDARG, "Ids are reserved for a session, at least one.");
  Store& store = table.GetStore();
  AtomicChange change(store);
  RETURN_IF_FAILED(change.Start());
  std::shared_ptr<const WritePlan> writable;
  RETURN_IF_FAILED(table.GetWritePlan(&writable));
  const DatasetEntryPtr entry = table.Entry();
  if (!entry->table->registered) {
    return Refuse(E_NOTIMPL, Format("%s is not registered with the geodatabase: it reserves no ids.", entry->name));
  }
  int64_t drawn = 0;
  RETURN_IF_FAILED(DrawIds(store, *entry, count, &drawn));
  RETURN_IF_FAILED(store.Execute("INSERT INTO kelvo_reserved_ids(dataset, first, count, session) VALUES(?, ?, ?, ?)",
                                 entry->id, drawn, count, session));
  RETURN_IF_FAILED(change.Commit());
  *first = drawn;
  return S_OK;
}

HRESULT ReturnIds(Table& table, std::string_view session, int64_t first) {
  Store& store = table.GetStore();
  if (table.Info()->registered) {
    AtomicChange change(store);
    RETURN_IF_FAILED(change.Start());
    RETURN_IF_FAILED(
        store.Execute("DELETE FROM kelvo_reserved_ids WHERE dataset = ? AND first = ? AND session = ? COLLATE NOCASE",
                      table.Id(), first, session));
    if (store.Connection().Changes() > 0) return change.Commit();
  }
  return Refuse(E_INVALIDARG, Format("The session has reserved no ids from %d on.", first));
}

}  // namespace kelvo
