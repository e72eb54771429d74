/*
 * Keeps the sessions of clients on versions as rows of kelvo_session, each with no lock, a read
 * lock or a write lock, and can take back what a session wrote. A request brings its sessions in
 * state.joinedSessions, where most functions look them up by version. A session goes through
 * StartSession, StartEditing, StopEditing and StopSession in that order, and a step fails when the
 * lock it needs is not there. StartEditing records the moment behind which an undo does not reach.
 * An undo changes a past that others may have read, so it leaves a span in kelvo_rewritten for
 * IsRewritten to find.
 */
#include "geodatabase/history/sessions.h"

#include <algorithm>

#include "base/caller.h"
#include "base/text.h"
#include "base/time.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/store/class_edits.h"

namespace kelvo::history {
namespace {

constexpr int32_t kLockHours = 24;
// The SQL below writes it as a plain 0, so the two must stay equal.
constexpr int32_t kNoLock = 0;

struct Session {
  String guid;
  int64_t version = 0;
  String owner;
  int32_t lock = kNoLock;
  Moment editStart = 0;
};

std::optional<Session> ReadSession(SqliteConnection& connection, const Guid& guid) {
  SqliteStatement row(connection, "SELECT guid, version, owner, lock, edit_start FROM kelvo_session WHERE guid = ?",
                      GuidText(guid));
  if (!row.Next()) return std::nullopt;
  return Session{String(row.Text(0)), row.Integer(1), String(row.Text(2)), row.Integer32(3), row.Integer(4)};
}

// Empty when this request has joined none.
String JoinedGuid(const HistoryState& state, int64_t version) {
  const auto joined = state.joinedSessions.find(version);
  return joined == state.joinedSessions.end() ? String() : GuidText(joined->second);
}

// Without lock when there is none, or when it has ended meanwhile.
Session JoinedSession(HistoryState& state, int64_t version) {
  const auto joined = state.joinedSessions.find(version);
  if (joined == state.joinedSessions.end()) return {};
  return ReadSession(state.store.Connection(), joined->second).value_or(Session{});
}

void CheckIsCallers(const Session& session, int64_t version) {
  if (session.version != version || !EqualNoCase(session.owner, CallerName())) {
    Fail(E_ACCESSDENIED, "The session belongs to another user or another version.");
  }
}

template <class... Values>
std::vector<VersionLock> ReadLocks(SqliteConnection& connection, std::string_view where, const Values&... values) {
  // The access is bound first and `values` after it, so the placeholders of `where` must stand in
  // that order. A lock allows posting if its owner was an administrator when the session was made,
  // or if DEFAULT is public now.
  SqliteStatement rows(connection,
                       Fill(R"(
      SELECT version, lock, hours, owner, guid, locked,
        administrator OR (SELECT access FROM kelvo_version WHERE id = 0) = ?
      FROM kelvo_session WHERE lock <> 0 AND $where ORDER BY locked, rowid)",
                            {{"where", where}}),
                       VersionAccess::Public, values...);
  std::vector<VersionLock> locks;
  while (rows.Next()) {
    locks.push_back({.version = rows.Integer(0),
                     .type = rows.Integer32(1),
                     .hours = rows.Integer32(2),
                     .owner = String(rows.Text(3)),
                     .session = String(rows.Text(4)),
                     .date = rows.Integer(5),
                     .canPost = rows.Integer(6) != 0});
  }
  return locks;
}

// Also sets `locked` to now, so each change of the lock starts its hours afresh.
void SetLock(SqliteConnection& connection, std::string_view guid, int32_t lock, Moment editStart) {
  connection.Execute("UPDATE kelvo_session SET lock = ?, locked = ?, edit_start = ? WHERE guid = ?", lock, NowMoment(),
                     editStart, guid);
}

// The first change of the version after `moment`; 0 for none.
Moment FirstChangeAfter(HistoryState& state, int64_t version, Moment moment) {
  // Looks for reconciles, images that began and images that ended. After 100, an image from 90 to
  // 130 and another from 120 give 120. min() over nothing is null, hence the test for more than 0.
  Moment first = kPresent;
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    const Moment at = QueryNumber(state.store.Connection(), history->Sql(R"(SELECT min(at) FROM (
        SELECT since AS at FROM kelvo_ancestor WHERE version = ?1 AND since > ?2
        UNION ALL SELECT min(h_from) FROM $H WHERE h_version = ?1 AND h_from > ?2
        UNION ALL SELECT min(h_to) FROM $H WHERE h_version = ?1 AND h_to > ?2 AND h_to < $LIVE))"),
                                  version, moment);
    if (at > 0) first = std::min(first, at);
  }
  return first == kPresent ? 0 : first;
}

// Images that began later go, and those that they ended live again; reconciles are taken back likewise.
void Undo(HistoryState& state, int64_t version, Moment moment) {
  SqliteConnection& connection = state.store.Connection();
  // The version may have become somebody else's since the session began.
  state.BeginWriting(version);
  // Must come before the deletions, which remove the very changes it looks for. The span begins at
  // the first change and not at `moment`, since what was read between the two is still true.
  if (const Moment first = FirstChangeAfter(state, version, moment); first > 0) NoteRewritten(state, version, first);
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    // With moment 100, an image from 80 to 120 was followed by one from 120: the later one is
    // deleted here, then the earlier one gets $LIVE as its end again. Deleting first leaves only
    // images that began by then to be reopened.
    int64_t changes = DeleteImages(connection, *history, version, moment);
    connection.Execute(history->Sql("UPDATE $H SET h_to = $LIVE WHERE h_version = ? AND h_to > ? AND h_to < $LIVE"),
                       version, moment);
    changes += connection.Changes();
    if (changes > 0) state.store.Edits().NoteChange(history->id, 0, {});
  }
  connection.Execute("DELETE FROM kelvo_ancestor WHERE version = ? AND since > ?", version, moment);
  connection.Execute("DELETE FROM kelvo_conflict WHERE version = ? AND found > ?", version, moment);
  state.held.reset();
}

}  // namespace

// Includes locks whose hours have run out, which LiveLocks leaves aside.
std::vector<VersionLock> AllLocks(SqliteConnection& connection) { return ReadLocks(connection, "1"); }

std::vector<VersionLock> LiveLocks(SqliteConnection& connection, int64_t version) {
  // Moments are in milliseconds: 24 hours are 86,400,000, so a lock taken at 1,000 is live until
  // just before 86,401,000. DropExpiredLocks tests the exact opposite.
  return ReadLocks(connection, "version = ? AND locked + hours * 3600000 > ?", version, NowMoment());
}

bool IsLockedByOther(HistoryState& state, int64_t version) {
  const std::vector<VersionLock> locks = LiveLocks(state.store.Connection(), version);
  const String joined = JoinedGuid(state, version);
  return std::any_of(locks.begin(), locks.end(),
                     [&](const VersionLock& lock) { return lock.type == kWriteLock && lock.session != joined; });
}

// Does not look at the hours: a session whose time has run out goes on editing until somebody
// drops its lock.
bool IsEditing(HistoryState& state, int64_t version) { return JoinedSession(state, version).lock == kWriteLock; }

// A request that joined no session passes the first test and needs only that nobody else is
// writing. One that did join fails if its lock was purged or dropped meanwhile, even when the
// version is free.
void CheckLocks(HistoryState& state, const VersionInfo& version) {
  if (state.joinedSessions.contains(version.id) && JoinedSession(state, version.id).lock == kNoLock)
    Fail(E_NO_SESSION_LOCK);
  if (IsLockedByOther(state, version.id)) {
    Fail(E_LOCK_CONFLICT, Format("Another session is editing the version %s.", version.name));
  }
}

// Spares the caller's own session, which may thus continue after its hours. `locked` stays as it
// was, so the next StartSession can delete the rows at once.
void DropExpiredLocks(HistoryState& state, int64_t version) {
  state.store.Connection().Execute(
      "UPDATE kelvo_session SET lock = 0 WHERE version = ? AND guid <> ? AND locked + hours * 3600000 <= ?", version,
      JoinedGuid(state, version), NowMoment());
}

// Takes the locks of all sessions on the version, the caller's too. What they have written stays.
void PurgeLocks(SqliteConnection& connection, const VersionInfo& version) {
  if (!CallerMayWrite(version)) Fail(E_ACCESSDENIED, Format("The version %s may not be edited.", version.name));
  connection.Execute("UPDATE kelvo_session SET lock = ? WHERE version = ?", kNoLock, version.id);
}

void EndSessionsOf(SqliteConnection& connection, int64_t version, std::string_view owner) {
  // The list is read to its end before the first update, so no open statement runs over the rows
  // being changed. Owners are compared here to ignore case as CheckIsCallers does.
  for (const VersionLock& lock : ReadLocks(connection, "version = ?", version)) {
    if (EqualNoCase(lock.owner, owner))
      connection.Execute("UPDATE kelvo_session SET lock = ? WHERE guid = ?", kNoLock, lock.session);
  }
}

void StartSession(HistoryState& state, int64_t version, const Guid& session) {
  SqliteConnection& connection = state.store.Connection();
  if (session == kNullGuid) Fail(E_INVALIDARG, "A session needs an id.");
  if (!CallerMaySee(ReadVersion(connection, version))) Fail(E_ACCESSDENIED, "The version is private.");
  // Must precede the insert, whose ON CONFLICT branch would otherwise renew a session of somebody
  // else.
  if (const std::optional<Session> known = ReadSession(connection, session)) CheckIsCallers(*known, version);
  // Clients that never stop would leave their rows for ever; one without lock answers like an unknown one.
  connection.Execute("DELETE FROM kelvo_session WHERE lock = 0 AND locked + hours * 3600000 <= ?", NowMoment());
  // Starting a known session again renews its time. max() lets one that is editing keep its write
  // lock, which requires that lock to have the greater number; a lock that was dropped becomes a
  // read lock again.
  connection.Execute(R"(
      INSERT INTO kelvo_session(guid, version, owner, administrator, lock, locked, hours) VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT(guid) DO UPDATE SET lock = max(lock, excluded.lock), locked = excluded.locked)",
                     GuidText(session), version, CallerName(), CurrentCaller().isOwner, kReadLock, NowMoment(),
                     kLockHours);
}

void CheckSession(SqliteConnection& connection, int64_t version, const Guid& session) {
  const std::optional<Session> known = ReadSession(connection, session);
  // Comes first, so that somebody else's session is denied whether or not it still has a lock. An
  // unknown session and one without lock then fail alike.
  if (known) CheckIsCallers(*known, version);
  if (!known || known->lock == kNoLock) Fail(E_NO_SESSION_LOCK);
}

void RenewSession(SqliteConnection& connection, const Guid& session) {
  connection.Execute("UPDATE kelvo_session SET locked = ? WHERE guid = ?", NowMoment(), GuidText(session));
}

void StopSession(HistoryState& state, int64_t version) {
  if (!state.joinedSessions.contains(version)) Fail(E_NO_SESSION_LOCK);
  // If the row is gone meanwhile, this is an empty session without lock: the deletion finds
  // nothing and the call still succeeds.
  const Session session = JoinedSession(state, version);
  if (session.lock == kWriteLock) Fail(E_SESSION_EDITING, "The session is still editing.");
  state.store.Connection().Execute("DELETE FROM kelvo_session WHERE guid = ?", session.guid);
}

Moment StartEditing(HistoryState& state, int64_t version) {
  const Session session = JoinedSession(state, version);
  if (session.lock == kNoLock) Fail(E_NO_SESSION_LOCK);
  state.store.History().CheckWrite({.branch = version});
  DropExpiredLocks(state, version);
  // Read before TakeMoment, because Undo takes back only what is later than edit_start: the
  // session's own writes must come after this moment.
  const Moment now = state.LastMoment();
  // A second start keeps the first beginning. With edit_start at 100 and a call at 150, 100 stays
  // stored while 150 is returned, so the whole session can still be undone.
  SetLock(state.store.Connection(), session.guid, kWriteLock, session.lock == kWriteLock ? session.editStart : now);
  // What this unit of work goes on to write is the session's.
  state.TakeMoment();
  return now;
}

void StopEditing(HistoryState& state, int64_t version, bool save) {
  const Session session = JoinedSession(state, version);
  if (session.lock != kWriteLock) Fail(E_NO_SESSION_LOCK);
  if (!save) Undo(state, version, session.editStart);
  // The session stays open with a read lock, so it can edit again or be stopped.
  SetLock(state.store.Connection(), session.guid, kReadLock, 0);
}

void UndoSessionTo(HistoryState& state, int64_t version, Moment moment) {
  const Session session = JoinedSession(state, version);
  if (session.lock != kWriteLock) Fail(E_SESSION_NOT_EDITING);
  // Never reaches behind the session's start: with edit_start 100, a moment of 60 becomes 100 and
  // 130 stays 130. A moment of 0 undoes nothing, though the lock is still required.
  if (moment > 0) Undo(state, version, std::max(moment, session.editStart));
}

void NoteRewritten(HistoryState& state, int64_t version, Moment since) {
  SqliteConnection& connection = state.store.Connection();
  if (!schema::IsTable(connection, "kelvo_rewritten")) {
    // The file was prepared by an earlier release.
    connection.Execute(kRewrittenTable);
    state.store.NoteSchemaChange();
  }
  // Spans that begin at `since` or later lie within the new one. With 50 to 80 and 120 to 150 on
  // record, a call for 100 at moment 200 deletes the second and adds 100 to 200.
  connection.Execute("DELETE FROM kelvo_rewritten WHERE version = ? AND since >= ?", version, since);
  connection.Execute("INSERT INTO kelvo_rewritten VALUES (?, ?, ?)", version, since, state.LastMoment());
}

bool IsRewritten(SqliteConnection& connection, int64_t version, Moment moment) {
  // Without the table nothing was rewritten, and the query, which would fail, is not run. A span
  // holds its beginning but not its end: of 100 to 200, 100 counts and 200 does not.
  return schema::IsTable(connection, "kelvo_rewritten") &&
         QueryNumber(connection, "SELECT 1 FROM kelvo_rewritten WHERE version = ?1 AND since <= ?2 AND until > ?2",
                     version, moment) != 0;
}

Moment LastSessionEdit(HistoryState& state, int64_t version) {
  SqliteConnection& connection = state.store.Connection();
  const Session session = JoinedSession(state, version);
  if (session.lock != kWriteLock) return 0;
  Moment last = 0;
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    // A restore only ends an image.
    for (const char* newest : {"SELECT max(h_from) FROM $H WHERE h_version = ?",
                               "SELECT max(h_to) FROM $H WHERE h_version = ? AND h_to < $LIVE"}) {
      last = std::max(last, QueryNumber(connection, history->Sql(newest), version));
    }
  }
  // Changes up to the last reconcile do not count: with edit_start 100 and a reconcile at 140, a
  // last change at 130 gives 0 and one at 150 gives 150.
  return last > std::max(session.editStart, ReadVersion(connection, version).reconciled) ? last : 0;
}

}  // namespace kelvo::history
