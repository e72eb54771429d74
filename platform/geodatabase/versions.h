#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "com/date.h"
#include "com/unknown.h"
#include "geodatabase/types.h"

// Named versions: making, reconciling and posting them, their conflicts, sessions and locks.
namespace kelvo {

class IDataset;
class ITable;
class IWorkspace;

inline constexpr std::string_view kDefaultVersionName = "DVN.DEFAULT";

// A constraint of DEFAULT's tables refuses rows of a post.
inline constexpr HRESULT E_NOT_POSTED = ResultOf(0x8004FFF2);

// Full stops, quotes, semicolons and control characters.
bool HasInvalidVersionNameChars(std::string_view name);

// The caller as the owner of versions and sessions; all anonymous callers are one.
String CallerName();

// Private: its owner alone sees it. Protected: all see it, its owner writes it. Public: all write it.
enum class VersionAccess : int32_t { Private, Protected, Public };
// The first word is the branch's side.
enum class ConflictCategory : int32_t { None, UpdateUpdate, UpdateDelete, DeleteUpdate };
enum class ConflictDetection : int32_t { ByObject, ByAttribute };

// A moment 0 is none; both ancestors are 0 for DEFAULT.
struct VersionInfo {
  int64_t id = 0;  // the branch of its RowState
  Guid guid;
  String name;  // "owner.name"
  String owner;
  String description;
  int32_t access = 0;  // a VersionAccess
  bool isDefault = false;
  bool isHidden = false;
  Moment created = 0;
  Moment modified = 0;
  Moment reconciled = 0;
  Moment ancestor = 0;
  Moment previousAncestor = 0;
  Moment evaluated = 0;
};

struct NewVersion {
  std::string_view name;
  Moment at = 0;  // it starts as its parent was then
  std::string_view description = {};
  VersionAccess access = VersionAccess::Private;
};

// Texts that owner and name must contain, without regard to case.
struct VersionFilter {
  String owner;
  String name;
  bool includeHidden = false;
};

inline constexpr int32_t kReadLock = 1;
inline constexpr int32_t kWriteLock = 2;

struct VersionLock {
  int64_t version = 0;
  int32_t type = 0;   // kReadLock or kWriteLock
  int32_t hours = 0;  // how long it lasts from `date`
  String owner;
  String session;
  Moment date = 0;
  bool canPost = false;  // the owner may write DEFAULT
};

struct RowSet {
  String dataset;
  IdSet objectIds;
};

struct ConflictClass {
  String dataset;
  IdSet updateUpdate;
  IdSet updateDelete;
  IdSet deleteUpdate;
};

struct Conflict {
  ConflictCategory category = ConflictCategory::None;
  bool isInspected = false;
  String note;
};

// A workspace seen as a version; each version is a workspace too, one object for each connection. Files without a
// version table do not answer it.
struct IVersion : IUnknown {
  static constexpr Guid kIids[] = {
      "1A945841-B381-11D1-9CE6-0000F8780619"_guid, "1B256191-B380-11D1-9CE6-0000F8780619"_guid,
      "A55A6DD6-6ED8-4F6B-8AFA-85CA0A25D755"_guid, "2393B65D-74D4-11D2-AAD9-00C04FA37585"_guid,
      "83221941-F834-496D-B352-38492C94F373"_guid};

  virtual VersionInfo GetInfo() = 0;
  virtual ComPtr<IVersion> GetDefaultVersion() = 0;
  // By name with or without owner, or by GUID; the empty text is this version. E_NO_SUCH_VERSION also for one that the
  // caller may not see.
  virtual ComPtr<IVersion> FindVersion(std::string_view text) = 0;
  // Those that the caller may see, in order of id.
  virtual std::vector<VersionInfo> ListVersions(const VersionFilter& filter) = 0;
  // A child of this version that the caller owns, whole or not at all; he need not be allowed to write this one.
  // E_NO_PERMISSION, E_VERSION_NAME, E_VERSION_EXISTS, E_HISTORY_MISSING.
  virtual ComPtr<IVersion> CreateVersion(const NewVersion& wanted) = 0;

  // For the owner and administrators, else E_ACCESSDENIED. DEFAULT takes description and access alone, else
  // E_DEFAULT_VERSION. Each commits by itself outside a unit of work.
  virtual void Rename(std::string_view name) = 0;
  virtual void SetDescription(std::string_view description) = 0;
  virtual void SetAccess(int32_t access) = 0;
  virtual void SetOwner(std::string_view owner) = 0;
  virtual void SetForReplica(bool forReplica) = 0;
  // With its rows, sessions and conflicts. E_VERSION_IN_USE while another user holds a live lock.
  virtual void Delete() = 0;

  // Live locks, oldest first.
  virtual std::vector<VersionLock> GetLocks() = 0;
  // `since` 0: what the branch itself has changed.
  virtual std::vector<String> GetModifiedClasses(Moment since) = 0;
  // Those edited since the EditTracker started, by name. See GetEditedRows.
  virtual std::vector<ComPtr<IDataset>> GetEditedDatasets() = 0;
  virtual void SetEvaluated(Moment moment) = 0;

  // Brings DEFAULT's changes in, inside a unit of work; in a conflict this version wins. Gives whether there were
  // conflicts; with `abortIfConflicts` nothing has changed then. No attachment or other part is left without its whole:
  // it follows a whole that this version deleted, and brings back one that DEFAULT deleted. Both are conflicts.
  virtual bool Reconcile(std::string_view target, bool abortIfConflicts, bool byColumn) = 0;
  // All own changes go to DEFAULT, or none. E_NOT_RECONCILED names a row that DEFAULT changed since the last reconcile,
  // or a part that would lose its whole, E_NOT_POSTED all rows that a constraint refuses.
  virtual void Post(std::string_view target) = 0;
  // Only these rows. Commits the open unit of work and opens the next, so that nothing later takes the post back.
  // E_INVALIDARG when the choice separates a part from its whole.
  virtual void PostRows(const std::vector<RowSet>& rows) = 0;
  // Of the last reconcile, by class name.
  virtual std::vector<ConflictClass> GetConflicts() = 0;
  // DEFAULT as the version stood on it when the conflicts arose; read only.
  virtual ComPtr<IWorkspace> GetAncestor() = 0;
};

// Functions on a table that is opened in a version.

// The changed attachments of these parents; nothing for a class without attachments.
std::optional<RowSet> GetAttachmentsToPost(ITable* table, const IdSet& parents);
std::optional<Conflict> GetConflict(ITable* table, int64_t objectId);
// E_NO_CONFLICT: the row has none.
void SetInspected(ITable* table, int64_t objectId, bool inspected, std::string_view note);
// Notes stay.
void SetAllInspected(ITable* table, bool inspected);
// Takes back the version's own changes of these rows; others are passed over. A row that goes takes its parts along;
// one that comes back brings its whole and its attachments.
void RestoreRows(ITable* table, const IdSet& objectIds);

struct SessionState {
  bool isEditing = false;
  bool isLockedByOther = false;  // by a live write lock of a session that this request has not joined
  bool hasConflicts = false;
  bool hasUninspected = false;
};

// A client's session spans requests and lives in the file. Answered when the file holds branch-versioned classes.
// DEFAULT has no sessions: starting, resuming and stopping succeed there, without lock.
struct IBranchSessions : IUnknown {
  static constexpr Guid kIids[] = {"C680F645-0A4B-4CB8-AC73-A664B6A8BEED"_guid,
                                   "CEA71FDC-1410-43D6-8420-D9AA04DA7AF1"_guid};

  // Of all versions, expired ones included.
  virtual std::vector<VersionLock> ListLocks() = 0;
  // Whoever holds them; the sessions live on without lock. E_ACCESSDENIED for a caller who may not write the version.
  virtual void PurgeLocks(int64_t version) = 0;

  // Joins a new session with a read lock, or renews the caller's session of that GUID.
  virtual void Start(const Guid& session) = 0;
  // Ends the joined session. E_SESSION_EDITING while it edits.
  virtual void Stop() = 0;
  // Joins this request to a session; `withLock` renews its lock. E_NO_SESSION_LOCK: unknown, or its lock is gone.
  // E_ACCESSDENIED: another user's, or one of another version.
  virtual void Resume(const Guid& session, bool withLock) = 0;
  // Lets go; the session lives on. Call it on every way out.
  virtual void Detach() noexcept = 0;

  // Takes the write lock and gives the version's present moment. E_LOCK_CONFLICT: another session writes.
  virtual Moment StartSessionEditing() = 0;
  // Without `save` everything since the start is undone, reconciles included. The read lock stays.
  virtual void StopSessionEditing(bool save) = 0;
  // Removes the session's edits after the moment. E_SESSION_NOT_EDITING.
  virtual void UndoTo(Moment moment) = 0;
  // The next edit operation carries the moment of the session's last one, so that undo takes both as one step.
  virtual void ContinueOperation() = 0;
  virtual SessionState GetState() = 0;
};

}  // namespace kelvo
