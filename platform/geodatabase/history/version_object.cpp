/*
 * Puts versions and branch sessions on top of a workspace that is bound to one branch of a store.
 * The methods are thin: rules and SQL lie in free functions of the history namespace, while this
 * class supplies the branch id, the connection and the unit of work. Changes to a version's record
 * go through Alter, which checks the caller, or straight through Atomically. Which session has
 * been joined is kept in the HistoryState of the store, so that objects on the same store share
 * it; Start and Resume put it there, Stop and Detach take it away.
 */
#include <algorithm>

#include "base/deadline.h"
#include "base/text.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/history/edit_log.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/merging.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/store/store.h"
#include "geodatabase/validation/validating_workspace.h"

namespace kelvo {

using namespace history;

namespace {

template <class Interface>
bool IsIidOf(const Guid& iid) {
  return std::find(std::begin(Interface::kIids), std::end(Interface::kIids), iid) != std::end(Interface::kIids);
}

// What a workspace answers beyond its tables. All it knows is in the file, so it cannot go stale.
class Version : public Object<ValidatingWorkspace, IVersion, IBranchSessions> {
 public:
  using IWorkspace::Start;
  using IWorkspace::Stop;
  using Object::Object;

  // IVersion depends on the file alone, IBranchSessions on at least one table being branch
  // versioned, so the second answer can change when a table is registered. Other interfaces are
  // left to the base class.
  bool Answers(const Guid& iid) override {
    const Catalogue& catalogue = *GetStore().GetCatalogue();
    if (IsIidOf<IVersion>(iid)) return catalogue.isOurs;
    if (!IsIidOf<IBranchSessions>(iid)) return ValidatingWorkspace::Answers(iid);
    return std::any_of(catalogue.datasets.begin(), catalogue.datasets.end(), [](const DatasetEntryPtr& entry) {
      return entry->table && entry->table->registration == Registration::BranchVersioned;
    });
  }

  VersionInfo GetInfo() override { return ReadVersion(File(), Id()); }

  ComPtr<IVersion> GetDefaultVersion() override { return VersionWithId(0); }

  ComPtr<IVersion> FindVersion(std::string_view text) override {
    // An empty text means this version, not DEFAULT.
    return VersionWithId(text.empty() ? Id() : history::FindVersion(File(), text).id);
  }

  std::vector<VersionInfo> ListVersions(const VersionFilter& filter) override {
    return history::ListVersions(File(), filter);
  }

  ComPtr<IVersion> CreateVersion(const NewVersion& wanted) override {
    int64_t id = 0;
    // The id leaves the unit of work by reference; the new version is opened after the commit.
    Atomically([&] { id = history::CreateVersion(Shared(), Id(), wanted); });
    return VersionWithId(id);
  }

  void Rename(std::string_view name) override {
    Alter(false, [&](const VersionInfo& info) { RenameVersion(File(), Id(), info.owner, name); });
  }

  void SetOwner(std::string_view owner) override {
    Alter(false, [&](const VersionInfo& info) {
      // A name that differs in case alone is the same owner: the new spelling is stored, but
      // replicas are no obstacle and sessions go on.
      const bool isNew = !EqualNoCase(owner, info.owner);
      if (isNew) CheckHasNoReplica(File(), info);
      RenameVersion(File(), Id(), owner, PlainName(info));
      // The name of the former owner comes from info, which was read before the rename.
      if (isNew) EndSessionsOf(File(), Id(), info.owner);
    });
  }

  void SetDescription(std::string_view description) override {
    Alter(true, [&](const VersionInfo&) { Set("description", String(description)); });
  }

  void SetAccess(int32_t access) override {
    if (access < static_cast<int32_t>(VersionAccess::Private) || access > static_cast<int32_t>(VersionAccess::Public)) {
      Fail(E_INVALIDARG, "A version is private, protected or public.");
    }
    Alter(true, [&](const VersionInfo&) { Set("access", access); });
  }

  void SetForReplica(bool forReplica) override {
    Alter(false, [&](const VersionInfo&) { Set("for_replica", forReplica); });
  }

  void Delete() override {
    Alter(false, [&](const VersionInfo& info) {
      CheckHasNoReplica(File(), info);
      DeleteVersion(Shared(), info);
    });
  }

  void SetEvaluated(Moment moment) override {
    Atomically([&] {
      // The right to write is enough here; ownership, which Alter asks for, is not needed. A
      // moment of 0 or less stands for the last one of the history.
      GetStore().History().CheckWrite({.branch = Id()});
      Set("evaluated", moment > 0 ? moment : Shared().LastMoment());
    });
  }

  std::vector<VersionLock> GetLocks() override { return LiveLocks(File(), Id()); }

  std::vector<String> GetModifiedClasses(Moment since) override {
    std::vector<String> modified;
    for (const ClassHistoryPtr& history : Shared().VersionedClasses()) {
      // Compares from `since` up to the moment of this workspace, so an object opened on the past
      // leaves out what came later.
      if (!ReadDifferences(Shared(), *history, Id(), since, State().moment).empty()) modified.push_back(history->name);
    }
    return modified;
  }

  std::vector<ComPtr<IDataset>> GetEditedDatasets() override { return kelvo::GetEditedDatasets(*this); }

  bool Reconcile(std::string_view target, bool abortIfConflicts, bool byColumn) override {
    // True for DEFAULT with itself and for a version that is given its own name: there is nothing
    // to merge.
    if (TargetOf(target) == Id()) return false;
    // Atomically would commit whenever its work returns. Here the early return on conflicts must
    // skip Commit, so that the merge is not kept.
    AtomicChange change(GetStore());
    change.Start();
    CheckAllAreWhole();
    const bool found = history::Reconcile(Shared(), Id(), byColumn);
    if (found && abortIfConflicts) return true;
    Shared().BeginWriting(Id());
    change.Commit();
    return found;
  }

  void Post(std::string_view target) override {
    Atomically([&] {
      if (TargetOf(target) == Id()) return;
      CheckAllAreWhole();
      // Null stands for all rows; PostRows hands over its selection instead.
      history::Post(Shared(), Id(), nullptr);
    });
  }

  void PostRows(const std::vector<RowSet>& rows) override {
    if (IsDefault()) return;
    Atomically([&] {
      CheckAllAreWhole();
      history::Post(Shared(), Id(), &rows);
    });
    if (!IsOpen()) return;
    // These are the Stop and Start of the workspace, not those below, which end and begin a branch
    // session.
    IWorkspace::Stop(true);
    IWorkspace::Start();
  }

  std::vector<ConflictClass> GetConflicts() override { return ReadConflicts(Shared(), Id()); }

  ComPtr<IWorkspace> GetAncestor() override {
    if (IsDefault()) Fail(E_DEFAULT_VERSION, "The default version has no ancestor.");
    const VersionInfo info = GetInfo();
    // After a reconcile this is the ancestor from before it. With ancestors at the moments 100 and
    // then 240 it opens 100; with 100 alone, previousAncestor is 0 and it opens 100 as well.
    return GetStore().At({.moment = info.previousAncestor > 0 ? info.previousAncestor : info.ancestor});
  }

  std::vector<VersionLock> ListLocks() override { return AllLocks(File()); }

  void PurgeLocks(int64_t version) override {
    Atomically([&] { history::PurgeLocks(File(), ReadVersion(File(), version)); });
  }

  void Start(const Guid& session) override {
    if (IsDefault()) return;
    // Joined only after the commit: if the session cannot be started, memory still shows the state
    // from before.
    Atomically([&] { StartSession(Shared(), Id(), session); });
    Join(session);
  }

  void Stop() override {
    if (IsDefault()) return;
    // StopSession works on the joined session, so Detach has to come after it.
    Atomically([&] { StopSession(Shared(), Id()); });
    Detach();
  }

  void Resume(const Guid& session, bool withLock) override {
    // Leaving the old session first means that a failed check below ends with no session joined,
    // not with the previous one.
    Detach();
    if (IsDefault()) {
      Shared().namedSession = session;
      return;
    }
    if (withLock) {
      // A renewed lock is nothing that a client must hear of: the limit of his request stands.
      const DeadlineScope own({.lockMilliseconds = LockWaitMilliseconds()});
      Atomically([&] {
        CheckSession(File(), Id(), session);
        RenewSession(File(), session);
      });
    } else {
      // Without a lock to renew this is a mere check, and no unit of work is opened.
      CheckSession(File(), Id(), session);
    }
    Join(session);
  }

  void Detach() noexcept override {
    Shared().joinedSessions.erase(Id());
    Shared().namedSession = kNullGuid;
    // The remembered right to write may have rested on the session that is being left, so it must
    // be worked out again.
    Shared().writable.erase(Id());
    // Another version's mark stays.
    if (Shared().branchToContinue == Id()) Shared().branchToContinue.reset();
  }

  Moment StartSessionEditing() override {
    // DEFAULT has no session to record, so the moment of the workspace is the answer and nothing
    // is written.
    if (IsDefault()) return GetMoment();
    Moment moment = 0;
    Atomically([&] { moment = StartEditing(Shared(), Id()); });
    return moment;
  }

  // What DEFAULT has stored is saved already, and cannot be discarded.
  void StopSessionEditing(bool save) override {
    if (!IsDefault() || !save) Atomically([&] { StopEditing(Shared(), Id(), save); });
  }

  void UndoTo(Moment moment) override {
    Atomically([&] { UndoSessionTo(Shared(), Id(), moment); });
  }

  void ContinueOperation() override {
    if (!IsDefault()) Shared().branchToContinue = Id();
  }

  SessionState GetState() override {
    return {.isEditing = IsEditing(Shared(), Id()),
            .isLockedByOther = IsLockedByOther(Shared(), Id()),
            .hasConflicts = HasConflicts(File(), Id(), false),
            .hasUninspected = HasConflicts(File(), Id(), true)};
  }

 private:
  int64_t Id() const { return State().branch; }
  bool IsDefault() const { return Id() == 0; }
  SqliteConnection& File() const { return GetStore().Connection(); }
  HistoryState& Shared() const { return GetStore().History().State(); }
  ComPtr<IVersion> VersionWithId(int64_t id) const { return query<IVersion>(GetStore().At({.branch = id})); }

  int64_t TargetOf(std::string_view name) const {
    // An empty name is DEFAULT. The result is either 0 or the id of this version, and callers
    // compare it with Id() to see that there is nothing to do.
    const int64_t target = name.empty() ? 0 : history::FindVersion(File(), name).id;
    if (target != 0 && target != Id()) Fail(E_INVALIDARG, "Versions are reconciled with and posted to DEFAULT alone.");
    return target;
  }

  // Of a table that another program has just written anew nobody can say which rows it has.
  void CheckAllAreWhole() const {
    for (const ClassHistoryPtr& history : Shared().VersionedClasses())
      GetStore().CheckIsWhole(history->id, history->name);
  }

  void Join(const Guid& session) {
    Detach();
    // Both are set at once: the session by version id, and the one that the request has named.
    Shared().joinedSessions[Id()] = Shared().namedSession = session;
  }

  template <class F>
  void Atomically(F&& work) {
    // If the work throws, Commit is not reached. The cache is emptied for all versions, since a
    // change to one may alter the rights on it for other objects of the store.
    AtomicChange change(GetStore());
    change.Start();
    work();
    // Rights or locks may have changed.
    Shared().writable.clear();
    change.Commit();
  }

  template <class F>
  void Alter(bool alsoDefault, F&& alter) {
    Atomically([&] {
      if (IsDefault() && !alsoDefault) Fail(E_DEFAULT_VERSION, "The default version cannot be changed in this way.");
      // The owner is read in the same unit of work as the change, so the check and the change see
      // the same record.
      const VersionInfo info = GetInfo();
      if (!CallerMayAlter(info)) Fail(E_ACCESSDENIED, Format("The version %s belongs to another user.", info.name));
      alter(info);
    });
  }

  template <class T>
  void Set(std::string_view column, const T& value) {
    // A column name cannot be bound, so it goes into the text; pass literals of this class here,
    // and user input as the value.
    File().Execute(Fill("UPDATE kelvo_version SET $column = ? WHERE id = ?", {{"column", column}}), value, Id());
  }
};

}  // namespace

ComPtr<IWorkspace> MakeWorkspaceObject(std::shared_ptr<Store> store, const RowState& state) {
  // Set before the store is moved from in the next statement. DEFAULT and views of the past do not
  // count as use of branches.
  if (state.branch != 0 && !state.IsPast()) store->History().State().usesBranches = true;
  return Make<Version>(std::move(store), state);
}

}  // namespace kelvo
