#pragma once

#include <vector>

#include "geodatabase/history/statements.h"
#include "geodatabase/versions.h"

// The sessions on versions and their locks, as rows of the file.
namespace kelvo {
struct HistoryState;
}

// Sessions of branches and their locks. Functions throw; those that change something run inside a unit of work.
namespace kelvo::history {

std::vector<VersionLock> AllLocks(SqliteConnection& connection);
std::vector<VersionLock> LiveLocks(SqliteConnection& connection, int64_t version);
bool IsLockedByOther(HistoryState& state, int64_t version);
bool IsEditing(HistoryState& state, int64_t version);

// Throws unless the locks let this request write the version.
void CheckLocks(HistoryState& state, const VersionInfo& version);
// For whoever has written the version: a session that slept through it must not come back and undo it.
void DropExpiredLocks(HistoryState& state, int64_t version);
// For those who may write the version.
void PurgeLocks(SqliteConnection& connection, const VersionInfo& version);
// When the version goes to somebody else.
void EndSessionsOf(SqliteConnection& connection, int64_t version, std::string_view owner);

void StartSession(HistoryState& state, int64_t version, const Guid& session);
// Throws unless the caller may join it.
void CheckSession(SqliteConnection& connection, int64_t version, const Guid& session);
void RenewSession(SqliteConnection& connection, const Guid& session);

// Of the session that this request has joined.
void StopSession(HistoryState& state, int64_t version);
Moment StartEditing(HistoryState& state, int64_t version);
void StopEditing(HistoryState& state, int64_t version, bool save);
void UndoSessionTo(HistoryState& state, int64_t version, Moment moment);
inline constexpr std::string_view kRewrittenTable =
    "CREATE TABLE kelvo_rewritten(version INTEGER, since INTEGER, until INTEGER NOT NULL, "
    "PRIMARY KEY(version, since)) WITHOUT ROWID";
// An undo, and an edit that carries the moment of an earlier one, change the past of a version: what it was like from
// `since` until now cannot be told any more.
void NoteRewritten(HistoryState& state, int64_t version, Moment since);
// Whether the version's state at that moment has changed later.
bool IsRewritten(SqliteConnection& connection, int64_t version, Moment moment);
// The moment of its last edit; 0 when there is none since its start, the last reconcile or the last post.
Moment LastSessionEdit(HistoryState& state, int64_t version);

}  // namespace kelvo::history
