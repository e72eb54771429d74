/*
 * Reads and marks the conflicts that the last reconcile of a branch has found, and takes back a
 * branch's own changes to rows. The functions that get a table take the version from the state it
 * was opened in, and for DEFAULT, version 0, they find and change nothing. Queries on
 * kelvo_conflict share one condition that uses ?1 for the version, so their other parameters are
 * numbered from ?2. Writes to the conflicts and RestoreRows run in an AtomicChange and check the
 * right to write before they change anything.
 */
#include <algorithm>

#include "base/text.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/parts.h"
#include "geodatabase/row_lineage.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace history {
namespace {

// Those of earlier reconciles are kept for the undo of the later ones.
const String kOfLastReconcile =
    " WHERE version = ?1 AND found = (SELECT max(since) FROM kelvo_ancestor WHERE version = ?1)";

int64_t VersionOf(ITable& table) { return VersionOfRows(*table.Info(), table.Owner().State()); }

// Whoever may write the version may mark its conflicts. Gives the number of those that `where` names.
template <class... Values>
int64_t MarkConflicts(ITable& table, const String& assignments, const String& where, const Values&... values) {
  // For DEFAULT the count is 0, which SetInspected reports as a missing conflict.
  if (VersionOf(table) == 0) return 0;
  Store& store = table.GetStore();
  AtomicChange change(store);
  change.Start();
  store.History().CheckWrite(table.Owner().State());
  // ?1 is the version and ?2 the class, so the values of the caller begin at ?3, in the order in
  // which they are passed.
  store.Connection().Execute("UPDATE kelvo_conflict SET " + assignments + kOfLastReconcile + " AND " + where,
                             VersionOf(table), table.Id(), values...);
  // SQLite counts the rows that the UPDATE matched, even if they had these values before, so
  // marking a conflict twice still counts.
  const int64_t marked = store.Connection().Changes();
  change.Commit();
  return marked;
}

// Ends the live own image of each row, so that the version shows DEFAULT's row again. Gives the
// ids of the rows that had one; others are passed over, as are images with h_own 0, which DEFAULT
// already has.
IdSet EndOwnImages(HistoryState& state, const ClassHistory& history, int64_t version, const IdSet& objectIds) {
  SqliteConnection& connection = state.store.Connection();
  const Moment moment = state.held && state.held->branch == version ? state.held->moment : state.LastMoment();
  const Moment ancestor = AncestorOf(connection, version);
  SqliteStatement find(
      connection,
      history.Sql("SELECT h_id, h_base FROM $H WHERE fid = ? AND h_version = ? AND h_to = $LIVE AND h_own"));
  SqliteStatement end(connection, history.Sql("UPDATE $H SET h_to = ? WHERE h_id = ?"));
  // Copies DEFAULT's image as of ?3 into the version, with h_own 0 because it is no change of the
  // branch. With an ancestor of 100, an own image with base 140 is followed by a copy of DEFAULT's
  // state at 140; one with base 100 gets no successor, and the row is read from the ancestor.
  SqliteStatement putPosted(
      connection, history.Sql(R"(
      INSERT INTO $H(h_version, h_from, h_deleted, h_base, h_own, fid $columns)
      SELECT ?1, ?2, h_deleted, ?3, 0, fid $columns FROM $H WHERE h_id = $posted)",
                              {{"columns", history.Each(", $image")}, {"posted", history.ImageAt("?4", "0", "?3")}}));
  IdSet restored;
  for (const int64_t id : objectIds) {
    find.Bind(id, version);
    if (!find.Next()) continue;
    const int64_t image = find.Integer(0), base = find.Integer(1);
    find.Reset();
    end.Run(moment, image);
    // A row that was posted since the last reconcile goes back to what was posted, not to the ancestor.
    if (base > ancestor) putPosted.Run(version, moment, base, id);
    restored.Add(id);
  }
  // Runs once after the loop, for the images that putPosted has added at this moment.
  IndexNewImages(connection, history, version, moment);
  return restored;
}

}  // namespace

// Opens the table in the branch and ends the images inside ObserveAround, which gets all the ids,
// though only the returned ones had a change to take back.
IdSet TakeBackOwnChanges(HistoryState& state, const ClassHistory& history, int64_t version, const IdSet& objectIds) {
  IdSet restored;
  const ComPtr<ITable> table = state.store.At({.branch = version})->OpenTable(history.id);
  ObserveAround(*table, objectIds, [&] { restored = EndOwnImages(state, history, version, objectIds); });
  return restored;
}

// Gathers the conflicts by class name, regardless of case, with one set of ids for each category.
// The map gives the classes in the order of their names.
std::vector<ConflictClass> ReadConflicts(HistoryState& state, int64_t version) {
  std::map<String, ConflictClass, NoCaseLess> byName;
  SqliteStatement rows(
      state.store.Connection(),
      "SELECT (SELECT name FROM kelvo_dataset WHERE id = class), fid, category, class FROM kelvo_conflict" +
          kOfLastReconcile,
      version);
  while (rows.Next()) {
    // The conflicts may outlast their class: unless CheckIsWhole throws, those of a class that the
    // catalogue lacks are left out.
    if (const int32_t dataset = rows.Integer32(3); !state.store.GetCatalogue()->Find(dataset)) {
      // Another program has dropped the table, or is writing it anew.
      state.store.CheckIsWhole(dataset, rows.Text(0));
      continue;
    }
    ConflictClass& conflicts = byName[String(rows.Text(0))];
    const auto category = static_cast<ConflictCategory>(rows.Integer(2));
    (category == ConflictCategory::UpdateUpdate   ? conflicts.updateUpdate
     : category == ConflictCategory::UpdateDelete ? conflicts.updateDelete
                                                  : conflicts.deleteUpdate)
        .Add(rows.Integer(1));
  }
  std::vector<ConflictClass> classes;
  for (auto& [name, conflicts] : byName) classes.emplace_back(std::move(conflicts)).dataset = name;
  return classes;
}

// With onlyUninspected false, the last condition holds for each conflict; with true, only for
// those not yet inspected.
bool HasConflicts(SqliteConnection& connection, int64_t version, bool onlyUninspected) {
  return QueryNumber(connection, "SELECT 1 FROM kelvo_conflict" + kOfLastReconcile + " AND NOT (?2 AND inspected)",
                     version, onlyUninspected);
}

}  // namespace history

using namespace history;

std::optional<Conflict> GetConflict(ITable* table, int64_t objectId) {
  if (VersionOf(*table) == 0) return std::nullopt;
  SqliteStatement row(
      table->GetStore().Connection(),
      "SELECT category, inspected, note FROM kelvo_conflict" + kOfLastReconcile + " AND class = ?2 AND fid = ?3",
      VersionOf(*table), table->Id(), objectId);
  if (!row.Next()) return std::nullopt;
  return Conflict{static_cast<ConflictCategory>(row.Integer(0)), row.Integer(1) != 0, String(row.Text(2))};
}

// The reconcile has ended the image that the version had. What it has only found among the parts of other rows, it has
// seen as of the reconcile before.
std::optional<Moment> GetCommonMoment(ITable* table, int64_t objectId) {
  // An image that ended at the reconcile gives its h_base; h_from < found leaves out one that
  // began at that same moment. Otherwise the ancestor before it counts. For a reconcile at 200 and
  // an ancestor set at 100, an image from 120 to 200 with base 90 gives 90; without such an image,
  // the moment of the ancestor set at 100 is used.
  if (VersionOf(*table) == 0) return std::nullopt;
  Store& store = table->GetStore();
  const ClassHistoryPtr history = store.History().State().HistoryOf(table->Id());
  SqliteStatement row(store.Connection(),
                      history->Sql(R"(
      SELECT coalesce(
        (SELECT h_base FROM $H WHERE fid = ?3 AND h_version = ?1 AND h_to = found AND h_from < found),
        (SELECT moment FROM kelvo_ancestor WHERE version = ?1 AND since < found ORDER BY since DESC LIMIT 1))
      FROM kelvo_conflict)") +
                          kOfLastReconcile + " AND class = ?2 AND fid = ?3",
                      VersionOf(*table), table->Id(), objectId);
  if (!row.Next()) return std::nullopt;
  // A class may have got its history only after the version began, which sees the rows of then.
  return std::max<Moment>(row.Integer(0), table->Info()->historySince);
}

void SetInspected(ITable* table, int64_t objectId, bool inspected, std::string_view note) {
  if (!MarkConflicts(*table, "inspected = ?4, note = ?5", "class = ?2 AND fid = ?3", objectId, inspected,
                     String(note))) {
    Fail(E_NO_CONFLICT, Format("Row %d of %s has no conflict.", objectId, table->Name()));
  }
}

// Unlike SetInspected, this accepts a table without conflicts, and it leaves the notes as they
// are.
void SetAllInspected(ITable* table, bool inspected) {
  MarkConflicts(*table, "inspected = ?3", "class = ?2", inspected);
}

// Takes the ids as given, without looking here for a conflict of each. BeginWriting comes after
// the check and before the first change to the images, and the commit covers the rows together
// with their parts.
void RestoreRows(ITable* table, const IdSet& objectIds) {
  const int64_t version = VersionOf(*table);
  if (version == 0) return;
  HistoryState& state = table->GetStore().History().State();
  AtomicChange change(state.store);
  change.Start();
  state.store.History().CheckWrite(table->Owner().State());
  state.BeginWriting(version);
  RestoreWithParts(state, version, table->Id(), objectIds);
  change.Commit();
}

}  // namespace kelvo
