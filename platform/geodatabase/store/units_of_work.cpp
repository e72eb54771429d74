#include <algorithm>

#include "base/deadline.h"
#include "com/error_info.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/store/class_edits.h"
#include "geodatabase/store/current_writer.h"
#include "geodatabase/store/keeping_error_info.h"
#include "geodatabase/store/store.h"
#include "geodatabase/work.h"
#include "geodatabase/workspace.h"

namespace kelvo {
namespace {

HRESULT RefuseEndedUnit() { return Refuse(E_ABORT, "The unit of work was ended before this change was complete."); }

}  // namespace

HRESULT Store::StartUnit() {
  if (m_inUnit) return Refuse(E_UNEXPECTED, "A unit of work is open already.");
  if (m_readOnly) return Refuse(E_NO_PERMISSION, "The geodatabase is read only.");
  if (!m_connection) return Refuse(E_DATABASE, "The geodatabase is closed.");
  EndSearches();
  RETURN_IF_FAILED(m_history.PrepareUnit());
  RETURN_IF_FAILED(TakeWriteLock());
  m_inUnit = true;
  m_schemaChanged = false;
  ++m_units;
  ShowLostClaims();
  const HRESULT begun = Guarded([&] {
    RETURN_IF_FAILED(Refresh());
    return m_history.BeginUnit();
  });
  if (Failed(begun)) UndoUnit();
  return Failed(begun) ? begun : S_OK;
}

// One limit for both waits: behind the writers of this process, and for those of others.
HRESULT Store::TakeWriteLock() {
  using namespace std::chrono;
  const milliseconds limit(LockWaitMilliseconds());
  const auto end = steady_clock::now() + limit;
  const auto refuse = [&](std::string_view unnamed) {
    const String writer = CurrentWriter(m_options.file);
    return Refuse(E_DATA_LOCKED, Format("%s is writing to the geodatabase. Try again later.",
                                        writer.empty() ? unnamed : std::string_view(writer)));
  };
  // Those before it in the line may themselves wait for another program.
  const HRESULT turn = m_turn.Await(m_options.file, limit);
  if (turn == E_DATA_LOCKED) return refuse("Another edit");
  RETURN_IF_FAILED(turn);
  const SqliteLockWait wait(m_connection, static_cast<int32_t>(ceil<milliseconds>(end - steady_clock::now()).count()));
  const DeadlineScope unhurried({});
  const HRESULT locked = Execute("BEGIN IMMEDIATE");
  if (Succeeded(locked)) return locked;
  m_turn.End();
  return locked == E_DATA_LOCKED ? refuse("Another program") : locked;
}

HRESULT Store::StopUnit(bool save) {
  if (!m_inUnit) return S_OK;
  const HRESULT saved = save ? Guarded([&] { return SaveUnit(); }) : S_OK;
  if (!save || Failed(saved)) UndoUnit();
  return saved;
}

// A full disk or a failed write makes SQLite undo the whole transaction; what followed would commit by itself.
HRESULT Store::CheckUnitAlive() {
  assert(m_inUnit);
  return m_connection.InTransaction() ? S_OK : Refuse(E_DATABASE, "An earlier failure has undone the unit of work.");
}

HRESULT Store::SaveUnit() {
  RETURN_IF_FAILED(CheckDeadline());
  RETURN_IF_FAILED(CheckUnitAlive());
  RETURN_IF_FAILED(m_history.FinishUnit());
  RETURN_IF_FAILED(m_edits->Write());
  if (m_schemaChanged) schema::ListOurTables(m_connection);
  RETURN_IF_FAILED(CheckInPlace());
  {
    // SQLite would report an interruption even after it has committed.
    const DeadlineScope unhurried({});
    RETURN_IF_FAILED(Execute("COMMIT"));
  }
  if (m_options.durable) LiftDeadline();
  m_inUnit = false;
  m_turn.End();
  m_savepoints.clear();
  m_edits->Forget();
  m_history.UnitEnded(true);
  return S_OK;
}

void Store::UndoUnit() noexcept {
  EndSearches();
  KeepingErrorInfo([&] { return m_connection.InTransaction() ? Execute("ROLLBACK") : S_OK; });
  m_inUnit = false;
  m_turn.End();
  m_savepoints.clear();
  m_edits->Forget();
  m_history.UnitEnded(false);
  KeepingErrorInfo([&] { return Refresh(); });
}

HRESULT Store::StartOperation() {
  if (!m_inUnit) return Refuse(E_NOT_EDITING, "An edit operation needs a unit of work.");
  RETURN_IF_FAILED(OpenSavepoint(true));
  const size_t depth = m_savepoints.size() - 1;
  const HRESULT begun = Guarded([&] { return m_history.BeginOperation(); });
  if (Failed(begun)) UndoSavepoint(depth);
  return Failed(begun) ? begun : S_OK;
}

HRESULT Store::StopOperation(bool keep) {
  const auto innermost = std::find(m_savepoints.rbegin(), m_savepoints.rend(), true);
  if (innermost == m_savepoints.rend()) return Refuse(E_NOT_EDITING, "No edit operation is open.");
  return CloseSavepoint(m_savepoints.rend() - innermost - 1, keep);
}

// All savepoints bear one name, which means the innermost: so three statements serve every depth.
HRESULT Store::OpenSavepoint(bool isOperation) {
  RETURN_IF_FAILED(CheckUnitAlive());
  RETURN_IF_FAILED(Execute("SAVEPOINT kelvo_change"));
  m_savepoints.push_back(isOperation);
  m_edits->Mark();
  return S_OK;
}

HRESULT Store::CloseSavepoint(size_t depth, bool keep) {
  HRESULT result = keep ? CheckUnitAlive() : S_OK;
  while (keep && Succeeded(result) && m_savepoints.size() > depth) {
    result = Execute("RELEASE kelvo_change");
    if (Failed(result)) break;
    m_savepoints.pop_back();
    m_edits->EndMark(m_savepoints.size(), true);
  }
  if (m_savepoints.size() > depth) UndoSavepoint(depth);
  return Failed(result) ? result : S_OK;
}

void Store::UndoSavepoint(size_t depth) noexcept {
  KeepingErrorInfo([&] {
    for (size_t open = m_savepoints.size(); open > depth && m_connection.InTransaction(); --open) {
      // What cannot be undone in part must not be saved.
      if (Failed(Execute("ROLLBACK TO kelvo_change")) || Failed(Execute("RELEASE kelvo_change")))
        Ignore(Execute("ROLLBACK"));
    }
    return Refresh();
  });
  m_savepoints.resize(depth);
  m_edits->EndMark(depth, false);
  m_history.OperationUndone();
}

AtomicChange::~AtomicChange() {
  Ignore(Guarded([&] { return End(false); }));
}

HRESULT AtomicChange::Start() {
  if (m_kind != Kind::None) return Refuse(E_UNEXPECTED, "The change has been started already.");
  const Kind kind = m_store.InUnit() ? Kind::Savepoint : Kind::Unit;
  m_depth = m_store.m_savepoints.size();
  RETURN_IF_FAILED(kind == Kind::Unit ? m_store.StartUnit() : m_store.OpenSavepoint(false));
  m_kind = kind;
  m_unit = m_store.m_units;
  return S_OK;
}

HRESULT AtomicChange::Commit() { return End(true); }

HRESULT AtomicChange::End(bool keep) {
  const Kind kind = std::exchange(m_kind, Kind::None);
  if (kind == Kind::None) return S_OK;
  if (!m_store.InUnit() || m_store.m_units != m_unit) return keep ? RefuseEndedUnit() : S_OK;
  return kind == Kind::Unit ? m_store.StopUnit(keep) : m_store.CloseSavepoint(m_depth, keep);
}

EditGuard::EditGuard(IWorkspace* workspace) : m_work(query<IUnitOfWork>(workspace)) {}

EditGuard::~EditGuard() {
  if (m_started) Ignore(m_work->Stop(false));
}

HRESULT EditGuard::Start() {
  if (!m_work) return Refuse(E_NO_PERMISSION, "The workspace cannot be edited.");
  RETURN_IF_FAILED(m_work->Start());
  m_started = true;
  return S_OK;
}

HRESULT EditGuard::Commit() {
  if (!std::exchange(m_started, false)) return Refuse(E_NOT_EDITING, "No unit of work was started.");
  return m_work->IsOpen() ? m_work->Stop(true) : RefuseEndedUnit();
}

}  // namespace kelvo
