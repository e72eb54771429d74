/*
 * Opens, nests and closes the write transactions of a geodatabase. A unit of work is one SQLite
 * transaction, and operations and atomic changes inside it are savepoints. m_savepoints mirrors
 * SQLite's stack of them, and the recorded edits and the history are told of each step so that
 * they go back together with the data. AtomicChange takes a unit or a savepoint, whichever fits,
 * and EditGuard does the like through the workspace's interface; both undo on destruction what was
 * not committed.
 */
#include <sqlite3.h>

#include <algorithm>
#include <filesystem>

#include "base/deadline.h"
#include "base/files.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/current_writer.h"
#include "geodatabase/store/keeping_error_info.h"
#include "geodatabase/store/store.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"

namespace kelvo {
namespace {

// Upper limit for waiting on readers while the log is emptied; a shorter lock wait shortens it
// further.
constexpr int32_t kEmptyingMilliseconds = 1000;

[[noreturn]] void FailEndedUnit() { Fail(E_ABORT, "The unit of work was ended before this change was complete."); }

}  // namespace

// Until the write lock is taken a failure leaves nothing to undo. Once m_inUnit is set, failures
// must pass through UndoUnit, which also gives up the turn.
void Store::StartUnit() {
  if (m_inUnit) Fail(E_UNEXPECTED, "A unit of work is open already.");
  if (m_readOnly) Fail(E_NO_PERMISSION, "The geodatabase is read only.");
  if (!m_connection) Fail(E_DATABASE, "The geodatabase is closed.");
  EndSearches();
  m_history.PrepareUnit();
  SeeToRoom();
  if (m_served) {
    m_served->LookForLog();
    m_served->CheckLog();
  }
  TakeWriteLock();
  m_inUnit = true;
  m_schemaChanged = false;
  // Numbers the units, so that AtomicChange::End can tell its own unit from a later one.
  ++m_units;
  ShowLostClaims();
  try {
    // The catalogue is read again under the lock, when no other connection can change it any more.
    Refresh();
    m_inMaking.clear();
    m_history.BeginUnit();
  } catch (...) {
    UndoUnit();
    throw;
  }
}

// While anybody reads, the log only grows. Were it to fill the disk, it could never be emptied again.
void Store::SeeToRoom() {
  const path folder = path(m_options.file).parent_path();
  const auto isScarce = [&] {
    std::error_code unknown;
    const auto space = std::filesystem::space(folder, unknown);
    // Where the free space cannot be learned, there is taken to be enough.
    return !unknown && space.available < RoomForLog(m_options.file);
  };
  if (m_options.alone || !isScarce()) return;
  int emptied = SQLITE_OK;
  {
    const SqliteLockWait wait(m_connection, std::min(kEmptyingMilliseconds, LockWaitMilliseconds()));
    emptied = sqlite3_wal_checkpoint_v2(m_connection.Handle(), nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
  }
  // Measured anew, as the checkpoint may have freed the log's space. If it is still scarce,
  // SQLITE_BUSY tells a log held by others from a disk that is simply full.
  if (!isScarce()) return;
  if (emptied != SQLITE_BUSY) Fail(E_DATA_LOCKED, "The disk of the geodatabase is full. Edits need room on it.");
  Fail(E_DATA_LOCKED,
       "The disk of the geodatabase is nearly full, and its log cannot be emptied while others read or "
       "write. Try again later.");
}

// One limit for both waits: behind the writers of this process, and for those of others.
void Store::TakeWriteLock() {
  using namespace std::chrono;
  const milliseconds limit(LockWaitMilliseconds());
  const auto end = steady_clock::now() + limit;
  const auto fail = [&](std::string_view unnamed) {
    const String writer = CurrentWriter(m_options.file);
    Fail(E_DATA_LOCKED, Format("%s is writing to the geodatabase. Try again later.",
                               writer.empty() ? unnamed : std::string_view(writer)));
  };
  // Those before it in the line may themselves wait for another program.
  if (!m_turn.Await(m_options.file, limit)) fail("Another edit");
  // Only the rest of the limit is left for SQLite: of 5000 ms, 3000 spent in the line leave 2000.
  // Rounding up keeps a last fraction of a millisecond from becoming no wait.
  const SqliteLockWait wait(m_connection, static_cast<int32_t>(ceil<milliseconds>(end - steady_clock::now()).count()));
  const DeadlineScope unhurried({});
  const HRESULT begun = Guarded([&] { Execute("BEGIN IMMEDIATE"); });
  if (Succeeded(begun)) return;
  // It may have begun all the same: that an earlier read has lost a page is told by whichever statement comes next.
  KeepingErrorInfo([&] {
    if (m_connection.InTransaction()) Execute("ROLLBACK");
  });
  // After a failure the next writer in the line must get its turn. After success it is held until
  // SaveUnit or UndoUnit.
  m_turn.End();
  if (begun == E_DATA_LOCKED) {
    ClearErrorInfo();
    fail("Another program");
  }
  Fail(begun);
}

// Does nothing without an open unit. A save that fails is undone before the error goes on, so the
// unit is closed either way.
void Store::StopUnit(bool save) {
  if (!m_inUnit) return;
  if (!save) return UndoUnit();
  try {
    SaveUnit();
  } catch (...) {
    UndoUnit();
    throw;
  }
}

// A full disk or a failed write makes SQLite undo the whole transaction; what followed would commit by itself.
void Store::CheckUnitAlive() {
  assert(m_inUnit);
  if (!m_connection.InTransaction()) Fail(E_DATABASE, "An earlier failure has undone the unit of work.");
}

// Whatever writes or may refuse comes before COMMIT, while StopUnit can still undo the whole.
// After it only the state of the unit is cleared.
void Store::SaveUnit() {
  CheckDeadline();
  CheckUnitAlive();
  m_history.FinishUnit();
  m_edits->Write();
  if (m_schemaChanged) schema::ListOurTables(m_connection);
  CheckInPlace();
  {
    // SQLite would report an interruption even after it has committed.
    const DeadlineScope unhurried({});
    Execute("COMMIT");
  }
  if (m_options.durable) LiftDeadline();
  m_inUnit = false;
  m_turn.End();
  m_savepoints.clear();
  m_edits->Forget();
  m_history.UnitEnded(true);
}

// Runs inside catch blocks, hence noexcept and with the first error's information kept. SQLite may
// have rolled back by itself already, so the transaction is looked for first. The last Refresh
// drops what the catalogue had taken from the undone unit.
void Store::UndoUnit() noexcept {
  EndSearches();
  KeepingErrorInfo([&] {
    if (m_connection.InTransaction()) Execute("ROLLBACK");
  });
  m_inUnit = false;
  m_turn.End();
  m_savepoints.clear();
  m_edits->Forget();
  m_history.UnitEnded(false);
  KeepingErrorInfo([&] { Refresh(); });
}

void Store::StartOperation() {
  if (!m_inUnit) Fail(E_NOT_EDITING, "An edit operation needs a unit of work.");
  OpenSavepoint(true);
  try {
    m_history.BeginOperation();
  } catch (...) {
    UndoSavepoint(m_savepoints.size() - 1);
    throw;
  }
}

void Store::StopOperation(bool keep) {
  // An operation is marked true, an atomic change false. With {true, false, true, false} the
  // innermost operation is at index 2, so the depth is 2 and the atomic change inside it is closed
  // too.
  const auto innermost = std::find(m_savepoints.rbegin(), m_savepoints.rend(), true);
  if (innermost == m_savepoints.rend()) Fail(E_NOT_EDITING, "No edit operation is open.");
  CloseSavepoint(m_savepoints.rend() - innermost - 1, keep);
}

// All savepoints bear one name, which means the innermost: so three statements serve every depth.
void Store::OpenSavepoint(bool isOperation) {
  CheckUnitAlive();
  Execute("SAVEPOINT kelvo_change");
  // Noted after the statement has succeeded, so that the list holds no savepoint unknown to
  // SQLite.
  m_savepoints.push_back(isOperation);
  m_edits->Mark();
}

// depth is the number of savepoints that remain: with three open and depth 1, two are released,
// the innermost first. If one fails, those still open above depth are undone.
void Store::CloseSavepoint(size_t depth, bool keep) {
  if (!keep) return UndoSavepoint(depth);
  try {
    CheckUnitAlive();
    while (m_savepoints.size() > depth) {
      Execute("RELEASE kelvo_change");
      m_savepoints.pop_back();
      m_edits->EndMark(m_savepoints.size(), true);
    }
  } catch (...) {
    UndoSavepoint(depth);
    throw;
  }
}

void Store::UndoSavepoint(size_t depth) noexcept {
  if (m_savepoints.size() <= depth) return;
  const auto runs = [&](std::string_view sql) { return Succeeded(Guarded([&] { Execute(sql); })); };
  KeepingErrorInfo([&] {
    // ROLLBACK TO leaves the savepoint itself open, hence the RELEASE after it. If either fails
    // the whole transaction goes, and CheckUnitAlive then refuses to save the unit.
    for (size_t open = m_savepoints.size(); open > depth && m_connection.InTransaction(); --open) {
      // What cannot be undone in part must not be saved.
      if (!runs("ROLLBACK TO kelvo_change") || !runs("RELEASE kelvo_change")) runs("ROLLBACK");
    }
    Refresh();
  });
  m_savepoints.resize(depth);
  m_edits->EndMark(depth, false);
  m_history.OperationUndone();
}

// Without keep, End leads to UndoUnit or UndoSavepoint, which do not throw.
AtomicChange::~AtomicChange() { End(false); }

void AtomicChange::Start() {
  if (m_kind != Kind::None) Fail(E_UNEXPECTED, "The change has been started already.");
  const Kind kind = m_store.InUnit() ? Kind::Savepoint : Kind::Unit;
  // Taken before the savepoint is opened, so it is the count to return to.
  m_depth = m_store.m_savepoints.size();
  kind == Kind::Unit ? m_store.StartUnit() : m_store.OpenSavepoint(false);
  // Set after the start has succeeded; after a failed one End finds nothing to close.
  m_kind = kind;
  m_unit = m_store.m_units;
}

void AtomicChange::Commit() { End(true); }

void AtomicChange::End(bool keep) {
  const Kind kind = std::exchange(m_kind, Kind::None);
  if (kind == Kind::None) return;
  // The unit may have been ended from outside, and another begun. Undoing then has nothing left to
  // do, but a commit must not pass for done.
  if (m_store.InUnit() && m_store.m_units == m_unit) {
    kind == Kind::Unit ? m_store.StopUnit(keep) : m_store.CloseSavepoint(m_depth, keep);
  } else if (keep) {
    FailEndedUnit();
  }
}

// The work is null when the workspace does not offer it, which comes to light in Start.
EditGuard::EditGuard(IWorkspace* workspace) : m_work(query<IUnitOfWork>(workspace)) {}

EditGuard::~EditGuard() {
  if (m_started) m_work->Stop(false);
}

void EditGuard::Start() {
  if (!m_work) Fail(E_NO_PERMISSION, "The workspace cannot be edited.");
  m_work->Start();
  m_started = true;
}

void EditGuard::Commit() {
  // Cleared before the saving, so that the destructor does not stop the unit again if Stop throws.
  if (!std::exchange(m_started, false)) Fail(E_NOT_EDITING, "No unit of work was started.");
  // Store::StopUnit returns silently when no unit is open, so the loss has to be noticed here.
  if (!m_work->IsOpen()) FailEndedUnit();
  m_work->Stop(true);
}

}  // namespace kelvo
