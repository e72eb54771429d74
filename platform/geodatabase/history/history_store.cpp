/*
 * Ties each unit of work to the clock in the single row of kelvo_geodatabase and tells callers
 * where the rows of a state lie. A unit runs through PrepareUnit, BeginUnit, any number of
 * operations and writes, FinishUnit and UnitEnded, in that order. On the way BeforeWrite collects
 * in the shared HistoryState which versions and classes were touched; FinishUnit turns this into
 * updates of the file while it can still be undone, and UnitEnded forgets it. In a file without
 * our catalogue most steps return early, and moments come from a counter in memory that follows
 * the wall clock.
 */
#include "geodatabase/history/history_store.h"

#include <sqlite3.h>

#include "base/deadline.h"
#include "base/log.h"
#include "base/time.h"
#include "geodatabase/history/edit_log.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/history/remade_tables.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/store/keeping_error_info.h"
#include "geodatabase/store/row_checks.h"

namespace kelvo {

using namespace history;

namespace {

// From here on no row of another program shares the moment.
constexpr std::string_view kRaiseClock = R"(
    UPDATE kelvo_geodatabase SET seen = iif(seen = last_moment, max(last_moment, ?1), seen),
      last_moment = max(last_moment, ?1), busy = 0 WHERE busy < 0 OR last_moment < ?1)";

// Gives up at once when somebody else writes: the committed moment is as safe, only older.
void RaiseClockIfFree(SqliteConnection& connection) {
  // The result of the step is ignored on purpose: when another connection holds the lock, the row
  // keeps its older moment and GetMoment reads that. The reset comes while the wait is still zero,
  // and leaves no statement open that could hold a lock.
  SqliteStatement raise(connection, kRaiseClock, NowMoment());
  const SqliteLockWait noWait(connection, 0);
  sqlite3_step(raise.Handle());
  raise.Reset();
}

// So many images are searched one by one as fast as by the index, and entering many at once costs each edit least.
constexpr int64_t kMostUnindexed = 1000;

// The counts in `unindexed` are only a cheap reason to look. BeforeWrite starts a class at 1000
// and adds one, so its first unit here has 1001 and makes a real count. If that finds 40, the next
// real count waits for 961 more writes.
void IndexPastOfEdited(HistoryState& state) {
  const DeadlineScope unhurried({});
  SqliteConnection& connection = state.store.Connection();
  for (auto& [dataset, count] : state.unindexed) {
    // A class may have been dropped since it was edited; its entry stays, but HistoryOf must not
    // be asked for it.
    if (count <= kMostUnindexed || !state.store.GetCatalogue()->Find(dataset)) continue;
    const ClassHistoryPtr history = state.HistoryOf(dataset);
    count = CountUnindexedPast(connection, *history, kMostUnindexed + 1);
    if (count <= kMostUnindexed) continue;
    // IndexPast will create tables for this class, which changes the schema of the file.
    if (!history->hasPastIndex) state.store.NoteSchemaChange();
    IndexPast(connection, *history);
    count = 0;
  }
}

}  // namespace

HistoryStore::HistoryStore(Store& store) : m_store(store), m_state(std::make_unique<HistoryState>(store)) {}

// Defined here because the unique_ptr needs the complete HistoryState, which the header only
// declares.
HistoryStore::~HistoryStore() = default;

// Making a view ends the statements that run, and undoing one makes SQLite read its whole schema again: so the views
// are made before they are needed, outside of the transaction.
void HistoryStore::PrepareUnit() {
  if (!m_state->usesBranches) return;
  m_store.Refresh();
  for (const DatasetEntryPtr& entry : m_store.GetCatalogue()->datasets) {
    if (entry->table && IsVersioned(entry->table->registration)) m_state->NeedBranchView(entry->id);
  }
  // These views were made outside of the transaction, so a rollback leaves them. With the flag
  // still set, UnitEnded would forget them for nothing.
  m_state->viewsMadeInUnit = false;
}

void HistoryStore::BeginUnit() {
  m_state->inUnit = true;
  m_state->mended.clear();
  // At least one more than before, so that two units within one tick of the clock, or after it was
  // set back, still differ: after 500, a clock that says 500 gives 501.
  m_state->foreignMoment = std::max(m_state->foreignMoment + 1, NowMoment());
  if (!m_store.GetCatalogue()->isOurs) return;
  m_state->TakeMoment();
  if (m_store.HasNews()) FollowOtherPrograms(*m_state);
}

void HistoryStore::BeginOperation() {
  m_state->foreignMoment = std::max(m_state->foreignMoment + 1, NowMoment());
  if (!m_store.GetCatalogue()->isOurs) return;
  m_state->operationMoment = m_state->TakeMoment();
  // The exchange empties the request, so only the first operation after it continues the branch. A
  // moment of 0 means that the session has nothing to continue, and the operation keeps its new
  // moment.
  if (const auto branch = std::exchange(m_state->branchToContinue, std::nullopt)) {
    if (const Moment moment = LastSessionEdit(*m_state, *branch)) m_state->held = RowState{*branch, moment};
  }
}

// A rollback to the operation's savepoint also restores last_moment. If the operation took 120 and
// the clock is back at 110, the continued operation is gone and `held` goes too; if it still says
// 120, only a row was undone. The logs then drop what is later than the restored moment.
void HistoryStore::OperationUndone() noexcept {
  if (m_state->viewsMadeInUnit) m_state->branchViews.clear();
  if (m_state->editLogs.empty() && !m_state->held) return;
  KeepingErrorInfo([&] {
    // The clock goes back with an operation, and stays when only a row was refused.
    const Moment moment = m_state->LastMoment();
    if (moment < m_state->operationMoment) m_state->held.reset();
    for (EditLog* log : m_state->editLogs) log->ForgetAfter(moment);
  });
}

void HistoryStore::FinishUnit() {
  // Must come before `held` is cleared, as it needs the branch and the old moment under which rows
  // were written.
  if (const auto& held = m_state->held; held && m_state->written.contains(held->branch))
    NoteRewritten(*m_state, held->branch, held->moment);
  // A continued operation carries an old moment; the last edit of its classes must not go back to that.
  m_state->held.reset();
  if (!m_store.GetCatalogue()->isOurs) return;
  for (const int64_t version : m_state->written) {
    m_store.Execute("UPDATE kelvo_version SET modified = (SELECT last_moment FROM kelvo_geodatabase) WHERE id = ?",
                    version);
    // DEFAULT is left out, as CheckWrite asks for no locks there either.
    if (version != 0) DropExpiredLocks(*m_state, version);
  }
  for (EditLog* log : m_state->editLogs) log->CloseUnit(*m_state);
  IndexPastOfEdited(*m_state);
  // Last of all, since the steps before may have made tables: schema_version then includes them.
  // While tables are still in the making, tables_seen keeps its old value.
  m_store.Execute(
      "UPDATE kelvo_geodatabase SET busy = 0, seen = last_moment, "
      "tables_seen = iif(?, tables_seen, (SELECT schema_version FROM pragma_schema_version))",
      m_store.HasTablesInMaking());
}

// Permissions are forgotten with the unit, so the next one reads each version and its locks again.
// Messages leave the list in either case, but reach the log only if the work they tell of was
// saved.
void HistoryStore::UnitEnded(bool saved) noexcept {
  m_state->inUnit = false;
  m_state->held.reset();
  m_state->writable.clear();
  m_state->written.clear();
  m_state->exchanging.clear();
  ForgetRows(*m_state);
  for (const String& text : std::exchange(m_state->toTell, {})) {
    if (saved) ServerLogger::LogMessage(kLogDegraded, "Store", 0, text);
  }
  if (!saved && m_state->viewsMadeInUnit) m_state->branchViews.clear();
  for (EditLog* log : m_state->editLogs) log->UnitEnded(saved);
}

Moment HistoryStore::GetLastChange(const TableInfo& info) {
  if (info.historySince < 0) return 0;
  // Images that carry the starting moment itself do not count as a change, so a class with nothing
  // later gives 0.
  const auto newest = m_store.QueryInteger("SELECT h_from FROM " + history::ImagesOf(info.id) +
                                               " WHERE h_version = 0 AND h_from > ? ORDER BY h_from DESC LIMIT 1",
                                           info.historySince);
  return newest.value_or(0);
}

// Inside a unit a continued operation answers with its old moment, so that its rows join the
// earlier ones. Outside, one is subtracted while `busy` is negative: with last_moment 200 the
// answer is 199, since more rows may still get 200.
Moment HistoryStore::GetMoment() {
  if (!m_store.GetCatalogue()->isOurs) {
    if (!m_state->inUnit) m_state->foreignMoment = std::max(m_state->foreignMoment, NowMoment());
    return m_state->foreignMoment;
  }
  if (m_state->inUnit) return m_state->held ? m_state->held->moment : m_state->LastMoment();
  if (!m_store.IsReadOnly()) {
    m_store.Refresh();
    m_store.CatchUp();
    // Only a file that may be written, with a catalogue of the current format, has its clock
    // moved.
    if (m_store.GetCatalogue()->format == schema::kCatalogueFormat) RaiseClockIfFree(m_store.Connection());
  }
  // Rows that another program goes on writing may still take the newest moment.
  return m_store.QueryInteger("SELECT last_moment - (busy < 0) FROM kelvo_geodatabase").value_or(0);
}

// SQL computes both new values from the old row. With last_moment and seen at 100 and the time at
// 130, both become 130; with seen at 90 it stays 90, so the gap between them is not lost.
void HistoryStore::RaiseClock() { m_store.Connection().Execute(kRaiseClock, NowMoment()); }

void HistoryStore::CheckWrite(const RowState& state) {
  if (state.IsPast()) Fail(E_NO_PERMISSION, "A past moment cannot be edited.");
  // The refusal of past moments stands before this line, so it holds in files without our
  // catalogue too. A remembered yes spares reading the version for each row.
  if (m_state->writable.contains(state.branch) || !m_store.GetCatalogue()->isOurs) return;
  const VersionInfo version = ReadVersion(m_store.Connection(), state.branch);
  if (!CallerMayWrite(version)) Fail(E_ACCESSDENIED, Format("The version %s may not be edited.", version.name));
  if (!version.isDefault) CheckLocks(*m_state, version);
  // Outside of a unit nothing is remembered, as rights and locks may change before the next call.
  if (m_state->inUnit) m_state->writable.insert(state.branch);
}

// Permission and edit logs go by the version that the caller works in, rows by VersionOfRows: in
// version 7, a class without versions needs the right to write 7, yet its rows are those of
// version 0.
void HistoryStore::BeforeWrite(const TableInfo& info, const RowState& state) {
  CheckWrite(state);
  const int64_t version = VersionOfRows(info, state);
  if (IsVersioned(info.registration)) m_state->written.insert(version);
  if (version != 0) m_state->NeedBranchView(info.id);
  // Those of other connections and programs may be waiting too.
  if (version == 0 && info.shape >= 0 && info.registration != Registration::NotVersioned)
    ++m_state->unindexed.try_emplace(info.id, kMostUnindexed).first->second;
  m_state->branchBeingWritten = version;
  for (EditLog* log : m_state->editLogs) {
    if (log->version == state.branch) log->NoteWrite(*m_state, info);
  }
}

bool HistoryStore::IsIdOfOtherRow(const TableInfo& info, int64_t id, std::string_view globalId) {
  if (!IsVersioned(info.registration)) return false;
  const ClassHistoryPtr history = m_state->HistoryOf(info.id);
  // A class without a global id column compares the number 0 instead, which differs from any text,
  // so each row found with this id counts as another one.
  const HistoryColumn* column = history->FindColumn(history->globalIdName);
  const String sql =
      history->Sql(R"(
      SELECT 1 FROM $T WHERE $key = ?1 AND $column IS NOT ?2 COLLATE NOCASE
      UNION ALL SELECT 1 FROM $H WHERE fid = ?1 AND $image IS NOT ?2 COLLATE NOCASE)",
                   {{"column", column ? column->inTable : "0"}, {"image", column ? column->inImages : "0"}});
  if (QueryNumber(m_store.Connection(), sql, id, globalId) != 0) return true;
  // A row that comes back with its id does not ask whose reservation it came from.
  const String reserved = history->Sql(R"(
      SELECT 1 FROM kelvo_reserved_ids
      WHERE dataset = ?2 AND ?1 BETWEEN first AND first + count - 1 AND session IS NOT ?3 COLLATE NOCASE
        AND NOT EXISTS (SELECT 1 FROM $T WHERE $key = ?1) AND NOT EXISTS (SELECT 1 FROM $H WHERE fid = ?1))");
  // A reservation with first 100 and count 50 covers 100 to 149. It is ignored when the request
  // names the session that made it, or when the table or any image already has the id.
  if (QueryNumber(m_store.Connection(), reserved, id, info.id, GuidText(m_state->namedSession)) != 0) {
    FailRow(E_FIELD_VALUE, Format("Another session has reserved the object id %d of %s.", id, info.name));
  }
  return false;
}

TableSource HistoryStore::GetSource(const TableInfo& info, const RowState& state) {
  m_store.CheckIsWhole(info.id, info.name);
  const int64_t branch = VersionOfRows(info, state);
  if (branch == 0 && !state.IsPast()) {
    // The table name comes from the present catalogue, since the caller's `info` may be older.
    const DatasetEntryPtr entry = m_store.GetCatalogue()->Find(info.id);
    if (!entry) Fail(E_NOT_FOUND, Format("The class %s does not exist any more.", info.name));
    const String table = QuoteName(entry->tableName);
    return {.name = table, .changed = {}, .target = table, .writable = true};
  }
  // Reached only for a past moment, because VersionOfRows gives 0 for such a class in each version
  // and the present was answered above.
  if (info.registration == Registration::NotVersioned) {
    Fail(E_HISTORY_MISSING, Format("%s has no history.", info.name));
  }
  return m_state->SourceOf(info.id, {.branch = branch, .moment = state.moment});
}

}  // namespace kelvo
