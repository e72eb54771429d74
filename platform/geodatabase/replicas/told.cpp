#include "geodatabase/told.h"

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

void NeedTables(IWorkspace& workspace) { NeedTable(workspace, "kelvo_told", kTables); }

// The start of those that are due to other rows.
constexpr Moment kEver = -1;

// Until now.
void AddGap(IWorkspace& workspace, Moment since) {
  NeedTables(workspace);
  Store& store = workspace.GetStore();
  const Moment now = store.History().State().LastMoment();
  store.Execute("INSERT INTO kelvo_gap VALUES(?, ?)", since, now);
  store.Execute(R"(
      INSERT INTO kelvo_class_state(dataset, row_count, last_edit)
        SELECT id, -1, ?1 FROM kelvo_dataset WHERE table_name IS NOT NULL
        ON CONFLICT(dataset) DO UPDATE SET last_edit = max(?1, ifnull(last_edit, 0)))",
                now);
}

bool MayNote(const IWorkspace* workspace) {
  return workspace && workspace->GetStore().GetCatalogue()->isOurs && !workspace->GetStore().IsReadOnly();
}

// Telling never waits for those who write.
bool HasNotes(IWorkspace& workspace) {
  const DeadlineScope noWait({.lockMilliseconds = 0});
  try {
    NeedTables(workspace);
    return true;
  } catch (const HResultError& failure) {
    if (failure.code != E_DATA_LOCKED) throw;
    return false;
  }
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
  if (MayNote(workspace) && HasNotes(*workspace)) return workspace->GetStore().History().TellMoment(server, moment);
  *moment = workspace->GetMoment();
  return false;
}

bool NoteGap(IWorkspace* workspace, std::string_view server, Moment told) {
  // The clock of a read-only file stands still: what it does not know lies in its future, and is refused there.
  if (!MayNote(workspace)) return false;
  Store& store = workspace->GetStore();
  AtomicChange change(store);
  change.Start();
  NeedTables(*workspace);
  // Not the last edit: another program may have made that after the file was put back.
  const Moment known = QueryNumber(store.Connection(), R"(
      SELECT ifnull((SELECT moment FROM kelvo_told WHERE server = ?), max(moment)) FROM kelvo_told)",
                                   server);
  if (known >= told) return false;
  // No later edit may lie in it, whatever the system's clock says.
  store.Execute("UPDATE kelvo_geodatabase SET last_moment = max(last_moment, ? + 1)", told);
  AddGap(*workspace, known);
  store.Execute("INSERT OR REPLACE INTO kelvo_told SELECT ?, last_moment FROM kelvo_geodatabase", server);
  change.Commit();
  return true;
}

bool NoteOtherRows(IWorkspace* workspace) {
  if (GetToldMoments(workspace).empty()) return false;
  AtomicChange change(workspace->GetStore());
  change.Start();
  AddGap(*workspace, kEver);
  change.Commit();
  return true;
}

Gap GapAt(IWorkspace* workspace, Moment moment) {
  if (!workspace || !schema::HasTable(workspace->GetStore().Connection(), "kelvo_gap")) return Gap::None;
  SqliteStatement gap(workspace->GetStore().Connection(),
                      "SELECT since FROM kelvo_gap WHERE ?1 > since AND ?1 < until ORDER BY since DESC", moment);
  return !gap.Next() ? Gap::None : gap.Integer(0) == kEver ? Gap::OtherRows : Gap::Backup;
}

bool IsRewritten(ITable* table, Moment moment) {
  const int64_t version = VersionOfRows(*table->Info(), table->Owner().State());
  return version != 0 && history::IsRewritten(table->GetStore().Connection(), version, moment);
}

}  // namespace kelvo
