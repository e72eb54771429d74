/*
 * Hands out runs of object ids above all that are stored or were given before. DrawIds finds the
 * highest and moves the table's sequence past the new run; ReserveIds also records the run for a
 * session. ReturnIds deletes that record but does not lower the sequence.
 */
#include "geodatabase/store/object_ids.h"

#include <algorithm>

#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

// Of one reservation. Ids never come back, and many clients hold them in 32 bits.
constexpr int32_t kMostReservedIds = 10'000;

}  // namespace

// With 120 as the highest stored id, 150 in the sequence and a count of 10, it returns 151 and the
// sequence becomes 160. An empty table without a sequence begins at 1.
int64_t DrawIds(Store& store, const DatasetEntry& entry, int64_t count) {
  const String& idField = entry.table->fields[entry.table->objectId].name;
  const auto stored = store.QueryInteger("SELECT max(" + QuoteName(idField) + ") FROM " + QuoteName(entry.tableName));
  std::optional<int64_t> given;
  if (entry.table->registered) {
    given = store.QueryInteger("SELECT seq FROM sqlite_sequence WHERE name = ? COLLATE NOCASE", entry.tableName);
  }
  const int64_t highest = std::max(stored.value_or(0), given.value_or(0));
  // The count is subtracted from the limit, not added to the id, so that the test itself cannot
  // overflow.
  if (highest > kHighestObjectId - count) Fail(E_ID_TOO_LARGE, Format("%s has no ids left.", entry.name));
  RaiseSequence(store, entry, highest + count);
  return highest + 1;
}

void RaiseSequence(Store& store, const DatasetEntry& entry, int64_t highest) {
  // Nothing is kept for an unregistered class: two draws with no insert between them give the same
  // ids.
  if (!entry.table->registered) return;
  store.Execute("UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = ? COLLATE NOCASE", highest, entry.tableName);
  if (store.Connection().Changes() > 0) return;
  // SQLite finds the sequence only under the table's own spelling, which gpkg_contents need not have.
  store.Execute(
      "INSERT INTO sqlite_sequence(name, seq) SELECT name, ? FROM sqlite_master WHERE type = 'table' AND name = ? "
      "COLLATE NOCASE",
      highest, entry.tableName);
}

IdRange ITable::ReserveIds(std::string_view session, int32_t wanted) {
  // A caller may get fewer ids than it wanted, 10,000 for 25,000, and must go by the count that is
  // returned.
  const int32_t count = std::min(wanted, kMostReservedIds);
  if (session.empty() || count < 1) Fail(E_INVALIDARG, "Ids are reserved for a session, at least one.");
  Store& store = GetStore();
  AtomicChange change(store);
  // The highest id is read and the sequence raised in one change, so that two sessions cannot draw
  // the same run.
  change.Start();
  GetWritePlan();
  const DatasetEntryPtr entry = Entry();
  if (!entry->table->registered) {
    Fail(E_NOTIMPL, Format("%s is not registered with the geodatabase: it reserves no ids.", entry->name));
  }
  const int64_t first = DrawIds(store, *entry, count);
  store.Execute("INSERT INTO kelvo_reserved_ids(dataset, first, count, session) VALUES(?, ?, ?, ?)", entry->id, first,
                count, session);
  change.Commit();
  return {first, count};
}

void ITable::ReturnIds(std::string_view session, int64_t first) {
  Store& store = GetStore();
  if (Info()->registered) {
    AtomicChange change(store);
    change.Start();
    // Only a whole reservation goes back, named by its first id and by the session that holds it;
    // an id from its middle matches nothing and fails.
    store.Execute("DELETE FROM kelvo_reserved_ids WHERE dataset = ? AND first = ? AND session = ? COLLATE NOCASE", Id(),
                  first, session);
    if (store.Connection().Changes() > 0) return change.Commit();
  }
  Fail(E_INVALIDARG, Format("The session has reserved no ids from %d on.", first));
}

}  // namespace kelvo
