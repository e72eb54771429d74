#include "geodatabase/told.h"

#include "base/deadline.h"
#include "com/error_info.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/replicas/registry.h"
#include "geodatabase/schema/catalogue_sql.h"

namespace kelvo {

using namespace replicas;

namespace {

// A gap is without its ends.
constexpr std::string_view kTables = R"(CREATE TABLE kelvo_told(server TEXT PRIMARY KEY, moment INTEGER NOT NULL);
  CREATE TABLE kelvo_gap(since INTEGER NOT NULL, until INTEGER NOT NULL))";

void NeedTables(Workspace& workspace) { NeedTable(workspace, "kelvo_told", kTables); }

bool MayNote(const Workspace* workspace) {
  return workspace && workspace->GetStore().GetCatalogue()->isOurs && !workspace->GetStore().IsReadOnly();
}

// Telling never waits for those who write.
bool HasNotes(Workspace& workspace) {
  const DeadlineScope noWait({.lockMilliseconds = 0});
  const HRESULT made = Guarded([&] {
    NeedTables(workspace);
    return S_OK;
  });
  if (made != E_DATA_LOCKED) ThrowIfFailed(made);
  ClearErrorInfo();
  return made == S_OK;
}

}  // namespace

HRESULT GetToldMoments(IWorkspace* workspace, std::map<String, Moment>* told) {
  told->clear();
  Workspace* own = Workspace::From(workspace);
  if (!MayNote(own)) return S_OK;
  return Guarded([&] {
    SqliteConnection& connection = own->GetStore().Connection();
    if (!schema::HasTable(connection, "kelvo_told")) return S_OK;
    for (SqliteStatement all(connection, "SELECT server, moment FROM kelvo_told"); all.Next();) {
      told->emplace(all.Text(0), all.Integer(1));
    }
    return S_OK;
  });
}

HRESULT TellMoment(IWorkspace* workspace, std::string_view server, Moment* moment) {
  return Guarded([&] {
    Workspace* own = Workspace::From(workspace);
    if (MayNote(own) && HasNotes(*own)) return own->GetStore().History().TellMoment(server, moment);
    ThrowIfFailed(workspace->GetMoment(moment));
    return S_FALSE;
  });
}

HRESULT NoteGap(IWorkspace* workspace, std::string_view server, Moment told) {
  return Guarded([&] {
    // The clock of a read-only file stands still: what it does not know lies in its future, and is refused there.
    if (!MayNote(Workspace::From(workspace))) return S_FALSE;
    Workspace& own = OwnWorkspace(workspace);
    Store& store = own.GetStore();
    AtomicChange change(store);
    ThrowIfFailed(change.Start());
    NeedTables(own);
    const Moment known = QueryNumber(store.Connection(), "SELECT moment FROM kelvo_told WHERE server = ?", server);
    if (known >= told) return S_FALSE;
    // No later edit may lie in it, whatever the system's clock says.
    ThrowIfFailed(store.Execute("UPDATE kelvo_geodatabase SET last_moment = max(last_moment, ? + 1)", told));
    const Moment now = store.History().State().LastMoment();
    ThrowIfFailed(store.Execute("INSERT INTO kelvo_gap VALUES(?, ?)", known, now));
    ThrowIfFailed(store.Execute("INSERT OR REPLACE INTO kelvo_told VALUES(?, ?)", server, now));
    ThrowIfFailed(store.Execute(R"(
        INSERT INTO kelvo_class_state(dataset, row_count, last_edit)
          SELECT id, -1, ?1 FROM kelvo_dataset WHERE table_name IS NOT NULL
          ON CONFLICT(dataset) DO UPDATE SET last_edit = max(?1, ifnull(last_edit, 0)))",
                                now));
    return change.Commit();
  });
}

HRESULT IsInGap(IWorkspace* workspace, Moment moment, bool* inGap) {
  *inGap = false;
  const Workspace* own = Workspace::From(workspace);
  if (!own) return S_OK;
  return Guarded([&] {
    SqliteConnection& connection = own->GetStore().Connection();
    *inGap = schema::HasTable(connection, "kelvo_gap") &&
             QueryNumber(connection, "SELECT 1 FROM kelvo_gap WHERE ?1 > since AND ?1 < until", moment) != 0;
    return S_OK;
  });
}

}  // namespace kelvo
