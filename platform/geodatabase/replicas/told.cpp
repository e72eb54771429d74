/*
 * Keeps in the geodatabase what servers have been told of its moments, so that a file put back
 * from an older state is noticed. TellMoment raises the clock and notes the last moment for a
 * server. NoteGap compares a moment that a server remembers with those notes, moves the clock past
 * it if it is unknown here, and records the stretch between, which IsInGap looks up. NoteShown and
 * FindShown keep in the same way since when a service's layers have shown their present rows. The
 * tables are made when first written to, and reading without them finds nothing.
 */
#include "geodatabase/told.h"

#include <functional>

#include "base/deadline.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/replicas/registry.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/table.h"

namespace kelvo {

using namespace replicas;

namespace {

// A gap is without its ends.
constexpr std::string_view kTables = R"(CREATE TABLE kelvo_told(server TEXT PRIMARY KEY, moment INTEGER NOT NULL);
  CREATE TABLE kelvo_gap(since INTEGER NOT NULL, until INTEGER NOT NULL))";

// A since of 0 means that no change of the rows has been seen.
constexpr std::string_view kShown = R"(CREATE TABLE kelvo_shown(service TEXT, layer INTEGER, rows TEXT NOT NULL,
  since INTEGER NOT NULL, PRIMARY KEY(service, layer)))";

// Only kelvo_told is looked for, so both tables have to be made by the same script.
void NeedTables(IWorkspace& workspace) { NeedTable(workspace, "kelvo_told", kTables); }

// Copies the clock as it stands in the file, so whoever wants a new moment noted must raise it
// first.
void NoteTold(Store& store, std::string_view server) {
  store.Connection().Execute("INSERT OR REPLACE INTO kelvo_told SELECT ?, last_moment FROM kelvo_geodatabase", server);
}

// Touches every dataset that has a table and never sets a later edit back. A known row count is
// left alone, a new entry gets -1. The ifnull is needed because SQLite's max of two values is null
// if either is.
void CountAsEdit(Store& store, Moment now) {
  store.Execute(R"(
      INSERT INTO kelvo_class_state(dataset, row_count, last_edit)
        SELECT id, -1, ?1 FROM kelvo_dataset WHERE table_name IS NOT NULL
        ON CONFLICT(dataset) DO UPDATE SET last_edit = max(?1, ifnull(last_edit, 0)))",
                now);
}

bool MayNote(const IWorkspace* workspace) {
  return workspace && workspace->GetStore().GetCatalogue()->isOurs && !workspace->GetStore().IsReadOnly();
}

// Telling never waits for those who write. False: it would have to.
bool DoAtOnce(const std::function<void()>& note) {
  // Only a lock is turned into false. Other failures go on to the caller.
  const DeadlineScope noWait({.lockMilliseconds = 0});
  try {
    note();
    return true;
  } catch (const HResultError& failure) {
    if (failure.code != E_DATA_LOCKED) throw;
    return false;
  }
}

// Both at once, since every commit waits for the disk. Nothing when it cannot be written now.
std::optional<Moment> RaiseClockAndNote(Store& store, std::string_view server) {
  // Unlike in DoAtOnce, any failure of the store means that nothing was noted. Without the commit,
  // the raised clock is undone together with the note.
  const SqliteLockWait noWait(store.Connection(), 0);
  try {
    SqliteTransaction change(store.Connection());
    store.History().RaiseClock();
    NoteTold(store, server);
    const Moment told = store.History().State().LastMoment();
    change.Commit();
    return told;
  } catch (const HResultError&) {
    return {};
  }
}

// From the table's name to its number.
String InTodaysForm(Store& store, std::string_view shown) {
  // If parcels has the id 12, "parcels: height > 3" becomes "12: height > 3". A table that is not
  // found gets 0.
  const auto [table, condition] = SplitOnce(shown, ": ");
  const DatasetEntryPtr entry = store.GetCatalogue()->Find(table);
  return Format("%d: %s", entry ? entry->id : 0, condition);
}

}  // namespace

std::map<String, Moment> GetToldMoments(IWorkspace* workspace) {
  std::map<String, Moment> told;
  if (!MayNote(workspace) || !schema::HasTable(workspace->GetStore().Connection(), "kelvo_told")) return told;
  for (SqliteStatement all(workspace->GetStore().Connection(), "SELECT server, moment FROM kelvo_told"); all.Next();) {
    told.emplace(all.Text(0), all.Integer(1));
  }
  return told;
}

bool TellMoment(IWorkspace* workspace, std::string_view server, Moment* moment) {
  std::optional<Moment> noted;
  if (MayNote(workspace) && DoAtOnce([&] { NeedTables(*workspace); })) {
    Store& store = workspace->GetStore();
    // The store is brought up to date before the clock is raised, since others may have written to
    // the file.
    store.Refresh();
    store.CatchUp();
    noted = RaiseClockAndNote(store, server);
  }
  *moment = noted ? *noted : workspace->GetMoment();
  return noted.has_value();
}

bool NoteGap(IWorkspace* workspace, std::string_view server, Moment told) {
  // The clock of a read-only file stands still: what it does not know lies in its future, and is refused there.
  if (!MayNote(workspace)) return false;
  Store& store = workspace->GetStore();
  AtomicChange change(store);
  change.Start();
  NeedTables(*workspace);
  // Not the last edit: another program may have made that after the file was put back.
  const Moment known = QueryNumber(store.Connection(), "SELECT max(moment) FROM kelvo_told");
  // Leaves without a commit when the moment is known here, so nothing is changed.
  if (known >= told) return false;
  // No later edit may lie in it, whatever the system's clock says.
  store.Execute("UPDATE kelvo_geodatabase SET last_moment = max(last_moment, ? + 1)", told);
  const Moment now = store.History().State().LastMoment();
  // If 60 was the last told, the clock stands at 50 and a server remembers 100, the clock goes to
  // 101 and the gap holds 61 to 100.
  store.Execute("INSERT INTO kelvo_gap VALUES(?, ?)", known, now);
  CountAsEdit(store, now);
  // Notes the raised clock, so asking again with the same moment finds it known and makes no
  // second gap.
  NoteTold(store, server);
  change.Commit();
  return true;
}

bool IsInGap(IWorkspace* workspace, Moment moment) {
  if (!workspace || !schema::HasTable(workspace->GetStore().Connection(), "kelvo_gap")) return false;
  return QueryNumber(workspace->GetStore().Connection(), "SELECT 1 FROM kelvo_gap WHERE ?1 > since AND ?1 < until",
                     moment) != 0;
}

std::map<int32_t, Moment> FindShown(IWorkspace* workspace, std::string_view service, const ShownLayers& shown) {
  std::map<int32_t, Moment> since;
  if (!MayNote(workspace) || !schema::HasTable(workspace->GetStore().Connection(), "kelvo_shown")) return since;
  SqliteStatement known(workspace->GetStore().Connection(),
                        "SELECT layer, rows, since FROM kelvo_shown WHERE service = ?", service);
  while (known.Next()) {
    const auto layer = shown.find(known.Integer32(0));
    // A layer whose rows differ from the note is left out, which NoteShown takes as a reason to
    // write it anew.
    if (layer != shown.end() && layer->second == known.Text(1)) {
      since.emplace(layer->first, known.Integer(2));
    }
  }
  return since;
}

bool NoteShown(IWorkspace* workspace, std::string_view service, const ShownLayers& shown, const ShownLayers& before) {
  if (!MayNote(workspace)) return false;
  Store& store = workspace->GetStore();
  bool showsOthers = false;
  DoAtOnce([&] {
    AtomicChange change(store);
    change.Start();
    NeedTable(*workspace, "kelvo_shown", kShown);
    // Enters what was shown earlier, but never over an existing note. It must come before
    // FindShown, so that a change against it is seen.
    for (const auto& [layer, rows] : before) {
      store.Execute("INSERT OR IGNORE INTO kelvo_shown VALUES(?, ?, ?, 0)", service, layer, InTodaysForm(store, rows));
    }
    const std::map<int32_t, Moment> since = FindShown(workspace, service, shown);
    const Moment now = store.History().State().LastMoment();
    // Compared with all notes for that layer number, whichever service they belong to. If one of
    // them differs, the rows count as changed now. If all agree, the latest since is taken over,
    // and without any it is 0.
    for (const auto& [layer, rows] : shown) {
      if (since.contains(layer)) continue;
      // A service that is new here may be a known one under another name.
      store.Execute(R"(
          INSERT OR REPLACE INTO kelvo_shown
            SELECT ?1, ?2, ?3, iif(ifnull(max(rows <> ?3), 0), ?4, ifnull(max(since), 0))
            FROM kelvo_shown WHERE layer = ?2)",
                    service, layer, rows, now);
    }
    // A change alters what clients may see without any row being edited, so it is counted as an
    // edit of the tables.
    showsOthers = QueryNumber(store.Connection(), "SELECT 1 FROM kelvo_shown WHERE since = ?", now) != 0;
    if (showsOthers) CountAsEdit(store, now);
    change.Commit();
  });
  return showsOthers;
}

bool IsRewritten(ITable* table, Moment moment) {
  // Version 0 has no history to look into and counts as not rewritten.
  const int64_t version = VersionOfRows(*table->Info(), table->Owner().State());
  return version != 0 && history::IsRewritten(table->GetStore().Connection(), version, moment);
}

}  // namespace kelvo
