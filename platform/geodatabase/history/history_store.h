#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "com/date.h"
#include "com/unknown.h"
#include "geodatabase/history.h"
#include "geodatabase/types.h"

namespace kelvo {

class IWorkspace;
class Store;
struct DatasetEntry;
struct HistoryState;
struct TableInfo;

// The part of a Store that keeps the clock of moments and knows where the rows of each state are. Every method may be
// called for any file; one without our catalogue has the wall clock and no history.
class HistoryStore {
 public:
  // Only keeps the reference, so the store may still be under construction.
  explicit HistoryStore(Store& store);
  ~HistoryStore();

  // Units of work call these, also the unit that a single row change opens for itself.

  // Before BEGIN, after running searches have been ended.
  void PrepareUnit();
  // After BEGIN IMMEDIATE and the refresh of the catalogue.
  void BeginUnit();
  // After the SAVEPOINT of an edit operation (not that of a single row).
  void BeginOperation();
  // After each ROLLBACK TO.
  void OperationUndone() noexcept;
  // Before COMMIT; a failure must undo the unit.
  void FinishUnit();
  // After COMMIT or ROLLBACK.
  void UnitEnded(bool saved) noexcept;

  // Inside a unit of work the moment that its rows carry; outside of it everything up to the moment is committed.
  Moment GetMoment();
  // To now, inside a transaction that is no unit of work: from then on no row of another program shares the moment.
  void RaiseClock();
  // Of the newest change to DEFAULT in the history of the class, whichever program made it; 0 when there is none.
  Moment GetLastChange(const TableInfo& info);

  // Whether the caller may write the version: E_ACCESSDENIED, E_LOCK_CONFLICT, E_NO_SUCH_VERSION. Inside a unit of
  // work, which remembers a yes. IUnitOfWork::Start asks it early.
  void CheckWrite(const RowState& state);
  // Right before each statement that writes to TableSource::target, inside a unit of work. Includes CheckWrite; cheap.
  void BeforeWrite(const TableInfo& info, const RowState& state);
  // Whether any version has or had another row with this object id. Merging would take the two for one. E_FIELD_VALUE:
  // another session has reserved it.
  bool IsIdOfOtherRow(const TableInfo& info, int64_t id, std::string_view globalId);

  // Good as long as the catalogue is. E_HISTORY_MISSING for a past moment of a class without history; before its
  // history began a class has the rows with which it began.
  TableSource GetSource(const TableInfo& info, const RowState& state);

  // Schema code calls these inside its unit of work.

  // Once kelvo_geodatabase has its row (last_moment and busy 0): makes the tables of versions, and DEFAULT.
  void CreateTables();
  // Gives one class its history, or brings it up to date after a change of columns. Needs only the class's real table
  // and its row in kelvo_dataset, where it writes registration and history_since; the caller raises the catalogue's
  // version. Nothing to do for NotVersioned. E_INVALIDARG for a mix of kinds that is refused.
  void Register(int32_t dataset, Registration registration);
  // Those that get their history together with a class: the class itself, its attachment table, its asset maps, and the
  // relationship tables in which it has a role.
  std::vector<int32_t> WithDependents(const DatasetEntry& entry);
  // Before the class's table is dropped; also for classes without history.
  void Drop(int32_t dataset);

  // For the rest of history/.
  HistoryState& State() { return *m_state; }

 private:
  Store& m_store;
  std::unique_ptr<HistoryState> m_state;
};

// Every workspace object of a store is made here, so that it answers the interfaces of versions.
ComPtr<IWorkspace> MakeWorkspaceObject(std::shared_ptr<Store> store, const RowState& state);

}  // namespace kelvo
