#include <algorithm>

#include "base/deadline.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/history/edit_log.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/table_object.h"
#include "geodatabase/validation/validating_workspace.h"

namespace kelvo {

using namespace history;

namespace {

template <class Interface>
bool IsIidOf(const Guid& iid) {
  return std::find(std::begin(Interface::kIids), std::end(Interface::kIids), iid) != std::end(Interface::kIids);
}

// Gives out what `read` returns; after a failure a list is empty.
template <class T, class F>
HRESULT Answer(T* out, F&& read) noexcept {
  if (!out) return E_POINTER;
  *out = {};
  return Guarded([&] {
    *out = read();
    return S_OK;
  });
}

// What a workspace answers beyond its tables. All it knows is in the file, so it cannot go stale.
class Version : public Object<ValidatingWorkspace, IVersion, IBranchSessions> {
 public:
  using Object::Object;
  using Workspace::Start;
  using Workspace::Stop;

  bool Answers(const Guid& iid) override {
    const Catalogue& catalogue = *GetStore().GetCatalogue();
    if (IsIidOf<IVersion>(iid)) return catalogue.isOurs;
    if (!IsIidOf<IBranchSessions>(iid)) return ValidatingWorkspace::Answers(iid);
    return std::any_of(catalogue.datasets.begin(), catalogue.datasets.end(), [](const DatasetEntryPtr& entry) {
      return entry->table && entry->table->registration == Registration::BranchVersioned;
    });
  }

  HRESULT GetInfo(VersionInfo* info) noexcept override {
    return Answer(info, [&] { return Info(); });
  }

  HRESULT GetDefaultVersion(IVersion** version) noexcept override {
    return Answer(version, [&] { return VersionWithId(0); });
  }

  HRESULT FindVersion(std::string_view text, IVersion** version) noexcept override {
    return Answer(version, [&] { return VersionWithId(text.empty() ? Id() : history::FindVersion(File(), text).id); });
  }

  HRESULT ListVersions(const VersionFilter& filter, std::vector<VersionInfo>* versions) noexcept override {
    return Answer(versions, [&] { return history::ListVersions(File(), filter); });
  }

  HRESULT CreateVersion(const NewVersion& wanted, IVersion** version) noexcept override {
    return Answer(version, [&] {
      int64_t id = 0;
      ThrowIfFailed(Atomically([&] { id = history::CreateVersion(Shared(), Id(), wanted); }));
      return VersionWithId(id);
    });
  }

  HRESULT Rename(std::string_view name) noexcept override {
    return Alter(false, [&](const VersionInfo& info) { RenameVersion(File(), Id(), info.owner, name); });
  }

  HRESULT SetOwner(std::string_view owner) noexcept override {
    return Alter(false, [&](const VersionInfo& info) { RenameVersion(File(), Id(), owner, PlainName(info)); });
  }

  HRESULT SetDescription(std::string_view description) noexcept override {
    return Alter(true, [&](const VersionInfo&) { Set("description", String(description)); });
  }

  HRESULT SetAccess(int32_t access) noexcept override {
    if (access < static_cast<int32_t>(VersionAccess::Private) || access > static_cast<int32_t>(VersionAccess::Public)) {
      return Refuse(E_INVALIDARG, "A version is private, protected or public.");
    }
    return Alter(true, [&](const VersionInfo&) { Set("access", access); });
  }

  HRESULT SetForReplica(bool forReplica) noexcept override {
    return Alter(false, [&](const VersionInfo&) { Set("for_replica", forReplica); });
  }

  HRESULT Delete() noexcept override {
    return Alter(false, [&](const VersionInfo& info) { DeleteVersion(Shared(), info); });
  }

  HRESULT SetEvaluated(Moment moment) noexcept override {
    return Atomically([&] {
      ThrowIfFailed(GetStore().History().CheckWrite({.branch = Id()}));
      Set("evaluated", moment > 0 ? moment : Shared().LastMoment());
    });
  }

  HRESULT GetLocks(std::vector<VersionLock>* locks) noexcept override {
    return Answer(locks, [&] { return LiveLocks(File(), Id()); });
  }

  HRESULT GetModifiedClasses(Moment since, std::vector<String>* names) noexcept override {
    return Answer(names, [&] {
      std::vector<String> modified;
      for (const ClassHistoryPtr& history : Shared().VersionedClasses()) {
        if (!ReadDifferences(File(), *history, Id(), since, State().moment).empty()) modified.push_back(history->name);
      }
      return modified;
    });
  }

  HRESULT GetEditedDatasets(std::vector<ComPtr<IDataset>>* datasets) noexcept override {
    return kelvo::GetEditedDatasets(*this, datasets);
  }

  HRESULT Reconcile(std::string_view target, bool abortIfConflicts, bool byColumn, bool* conflicts) noexcept override {
    return Answer(conflicts, [&] {
      if (TargetOf(target) == Id()) return false;
      AtomicChange change(GetStore());
      ThrowIfFailed(change.Start());
      const bool found = history::Reconcile(Shared(), Id(), byColumn);
      if (found && abortIfConflicts) return true;
      Shared().BeginWriting(Id());
      ThrowIfFailed(change.Commit());
      return found;
    });
  }

  HRESULT Post(std::string_view target) noexcept override {
    return Atomically([&] {
      if (TargetOf(target) != Id()) history::Post(Shared(), Id(), nullptr);
    });
  }

  HRESULT PostRows(const std::vector<RowSet>& rows) noexcept override {
    if (IsDefault()) return S_OK;
    RETURN_IF_FAILED(Atomically([&] {
      ShowInDefault(rows);
      history::Post(Shared(), Id(), &rows);
      ShowInDefault(rows);
    }));
    if (!IsOpen()) return S_OK;
    RETURN_IF_FAILED(Workspace::Stop(true));
    return Workspace::Start();
  }

  HRESULT GetConflicts(std::vector<ConflictClass>* classes) noexcept override {
    return Answer(classes, [&] { return ReadConflicts(Shared(), Id()); });
  }

  HRESULT GetAncestor(IWorkspace** workspace) noexcept override {
    return Answer(workspace, [&]() -> IWorkspace* {
      if (IsDefault()) Fail(E_DEFAULT_VERSION, "The default version has no ancestor.");
      const VersionInfo info = Info();
      return GetStore().At({.moment = info.previousAncestor > 0 ? info.previousAncestor : info.ancestor}).Detach();
    });
  }

  HRESULT ListLocks(std::vector<VersionLock>* locks) noexcept override {
    return Answer(locks, [&] { return AllLocks(File()); });
  }

  HRESULT PurgeLocks(int64_t version) noexcept override {
    return Atomically([&] { history::PurgeLocks(File(), ReadVersion(File(), version)); });
  }

  HRESULT Start(const Guid& session) noexcept override {
    if (IsDefault()) return S_OK;
    RETURN_IF_FAILED(Atomically([&] { StartSession(Shared(), Id(), session); }));
    return Join(session);
  }

  HRESULT Stop() noexcept override {
    if (IsDefault()) return S_OK;
    RETURN_IF_FAILED(Atomically([&] { StopSession(Shared(), Id()); }));
    Detach();
    return S_OK;
  }

  HRESULT Resume(const Guid& session, bool withLock) noexcept override {
    Detach();
    if (IsDefault()) {
      Shared().namedSession = session;
      return S_OK;
    }
    if (withLock) {
      // A renewed lock is nothing that a client must hear of: the limit of his request stands.
      const DeadlineScope own({.lockMilliseconds = LockWaitMilliseconds()});
      RETURN_IF_FAILED(Atomically([&] {
        CheckSession(File(), Id(), session);
        RenewSession(File(), session);
      }));
    }
    return Guarded([&] {
      if (!withLock) CheckSession(File(), Id(), session);
      return Join(session);
    });
  }

  void Detach() noexcept override {
    Shared().joinedSessions.erase(Id());
    Shared().namedSession = kNullGuid;
    Shared().writable.erase(Id());
    if (Shared().branchToContinue == Id()) Shared().branchToContinue.reset();
  }

  HRESULT StartSessionEditing(Moment* moment) noexcept override {
    if (!moment) return E_POINTER;
    if (IsDefault()) return GetStore().History().GetMoment(moment);
    return Atomically([&] { *moment = StartEditing(Shared(), Id()); });
  }

  // What DEFAULT has stored is saved already, and cannot be discarded.
  HRESULT StopSessionEditing(bool save) noexcept override {
    if (IsDefault() && save) return S_OK;
    return Atomically([&] { StopEditing(Shared(), Id(), save); });
  }

  HRESULT UndoTo(Moment moment) noexcept override {
    return Atomically([&] { UndoSessionTo(Shared(), Id(), moment); });
  }

  HRESULT ContinueOperation() noexcept override {
    if (!IsDefault()) Shared().branchToContinue = Id();
    return S_OK;
  }

  HRESULT GetState(SessionState* state) noexcept override {
    return Answer(state, [&] {
      return SessionState{.isEditing = IsEditing(Shared(), Id()),
                          .isLockedByOther = IsLockedByOther(Shared(), Id()),
                          .hasConflicts = HasConflicts(File(), Id(), false),
                          .hasUninspected = HasConflicts(File(), Id(), true)};
    });
  }

 private:
  // The dirty areas of single rows stay behind in the version, and what was sound there need not be in DEFAULT.
  void ShowInDefault(const std::vector<RowSet>& rows) {
    for (const RowSet& set : rows) {
      ComPtr<ITable> table;
      ThrowIfFailed(GetStore().At({})->OpenTable(set.dataset, table.Out()));
      Table& own = *Table::From(table);
      if (!own.Entry()->controllers.empty()) ThrowIfFailed(ShowAgain(own, set.objectIds));
    }
  }

  int64_t Id() const { return State().branch; }
  bool IsDefault() const { return Id() == 0; }
  SqliteConnection& File() const { return GetStore().Connection(); }
  HistoryState& Shared() const { return GetStore().History().State(); }
  VersionInfo Info() const { return ReadVersion(File(), Id()); }
  IVersion* VersionWithId(int64_t id) const { return query<IVersion>(GetStore().At({.branch = id})).Detach(); }

  int64_t TargetOf(std::string_view name) const {
    const int64_t target = name.empty() ? 0 : history::FindVersion(File(), name).id;
    if (target != 0 && target != Id()) Fail(E_INVALIDARG, "Versions are reconciled with and posted to DEFAULT alone.");
    return target;
  }

  HRESULT Join(const Guid& session) noexcept {
    Detach();
    return Guarded([&] {
      Shared().joinedSessions[Id()] = Shared().namedSession = session;
      return S_OK;
    });
  }

  template <class F>
  HRESULT Atomically(F&& work) noexcept {
    return Guarded([&] {
      AtomicChange change(GetStore());
      ThrowIfFailed(change.Start());
      work();
      // Rights or locks may have changed.
      Shared().writable.clear();
      return change.Commit();
    });
  }

  template <class F>
  HRESULT Alter(bool alsoDefault, F&& alter) noexcept {
    return Atomically([&] {
      if (IsDefault() && !alsoDefault) Fail(E_DEFAULT_VERSION, "The default version cannot be changed in this way.");
      const VersionInfo info = Info();
      if (!CallerMayAlter(info)) Fail(E_ACCESSDENIED, Format("The version %s belongs to another user.", info.name));
      alter(info);
    });
  }

  template <class T>
  void Set(std::string_view column, const T& value) {
    ThrowIfFailed(
        File().Execute(Fill("UPDATE kelvo_version SET $column = ? WHERE id = ?", {{"column", column}}), value, Id()));
  }
};

}  // namespace

ComPtr<Workspace> MakeWorkspaceObject(std::shared_ptr<Store> store, const RowState& state) {
  if (state.branch != 0 && !state.IsPast()) store->History().State().usesBranches = true;
  return Make<Version>(std::move(store), state);
}

}  // namespace kelvo
