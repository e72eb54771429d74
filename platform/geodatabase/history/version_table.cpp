/*
 * Reads and writes the records of versions, and judges by the current caller who may see, write or
 * alter them. Lookups run through ReadVersions, which adds the two latest ancestors to a record;
 * FindVersion and ListVersions then drop what the caller may not see, while ReadVersion takes an
 * id and leaves rights to whoever calls it. Names are compared through upper-case keys, so a write
 * has to set a name and its key together. Creation and deletion reach beyond the record to
 * ancestors and images, which must change with it in one unit of work.
 */
#include "geodatabase/history/version_table.h"

#include <algorithm>

#include "base/caller.h"
#include "base/text.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/schema/catalogue_sql.h"

namespace kelvo {

// The full stop has to stay out because Candidates splits owner and name at the last one. Letters
// are taken as unsigned, so the bytes of UTF-8 beyond ASCII pass and do not count as control
// characters.
bool HasInvalidVersionNameChars(std::string_view name) {
  return std::any_of(name.begin(), name.end(), [](unsigned char letter) {
    return letter < ' ' || letter == 0x7F || std::string_view(".'\";").find(static_cast<char>(letter)) != String::npos;
  });
}

// Callers without a user name share this one, and so own each other's versions.
String CallerName() {
  const String& user = CurrentCaller().user;
  return user.empty() ? "anonymous" : user;
}

namespace history {
namespace {

constexpr size_t kLongestName = 62;

template <class... Values>
std::vector<VersionInfo> ReadVersions(SqliteConnection& connection, std::string_view where, const Values&... values) {
  // Columns are read by position below. With ancestors (since 100, moment 100) and (since 250,
  // moment 240), columns 10 to 12 are 250, 240 and 100. With the first alone, column 12 is null:
  // that row dates from the creation, so `reconciled` is 0.
  SqliteStatement rows(connection,
                       Fill(R"(
      SELECT id, guid, owner, name, description, access, hidden, created, modified, evaluated,
        (SELECT max(since) FROM kelvo_ancestor WHERE version = id),
        (SELECT moment FROM kelvo_ancestor WHERE version = id ORDER BY since DESC LIMIT 1),
        (SELECT moment FROM kelvo_ancestor WHERE version = id ORDER BY since DESC LIMIT 1 OFFSET 1)
      FROM kelvo_version WHERE $where ORDER BY id)",
                            {{"where", where}}),
                       values...);
  std::vector<VersionInfo> versions;
  while (rows.Next()) {
    versions.push_back({.id = rows.Integer(0),
                        .guid = GuidOf(rows.Text(1)).value_or(kNullGuid),
                        .name = String(rows.Text(2)) + "." + String(rows.Text(3)),
                        .owner = String(rows.Text(2)),
                        .description = String(rows.Text(4)),
                        .access = rows.Integer32(5),
                        .isDefault = rows.Integer(0) == 0,
                        .isHidden = rows.Integer(6) != 0,
                        .created = rows.Integer(7),
                        .modified = rows.Integer(8),
                        .reconciled = rows.IsNull(12) ? 0 : rows.Integer(10),
                        .ancestor = rows.Integer(11),
                        .previousAncestor = rows.Integer(12),
                        .evaluated = rows.Integer(9)});
  }
  return versions;
}

// DEFAULT's owner is no account, whatever somebody calls himself.
bool CallerOwns(const VersionInfo& version) { return !version.isDefault && EqualNoCase(version.owner, CallerName()); }

bool Has(const VersionInfo& version, VersionAccess access) { return version.access == static_cast<int32_t>(access); }

bool CallerMayEditRows() {
  const Caller& caller = CurrentCaller();
  // The flags matter only where privileges are in force; without them everybody may edit.
  return !caller.hasPrivileges || caller.isOwner || caller.mayEdit || caller.mayEditFully || caller.mayEditIndoors;
}

bool Contains(std::string_view text, std::string_view part) { return ToUpper(text).find(ToUpper(part)) != text.npos; }

// An owner may have full stops in its name, a version has none.
std::vector<VersionInfo> Candidates(SqliteConnection& connection, std::string_view text) {
  // A text that reads as a GUID is looked up as nothing else, which is why CheckName refuses such
  // names.
  if (const std::optional<Guid> guid = GuidOf(text)) return ReadVersions(connection, "guid = ?", GuidText(*guid));
  // "a.b.Draft" is the version Draft of the owner a.b. Without a stop the versions of all owners
  // that bear the name come back, and FindVersion has to choose.
  const size_t stop = text.rfind('.');
  if (stop == text.npos) return ReadVersions(connection, "name_key = ?", ToUpper(text));
  return ReadVersions(connection, "name_key = ? AND owner_key = ?", ToUpper(text.substr(stop + 1)),
                      ToUpper(text.substr(0, stop)));
}

// `id` is the version that shall bear the name.
void CheckName(SqliteConnection& connection, int64_t id, std::string_view owner, std::string_view name) {
  if (name.empty() || Trim(name) != name || CountChars(name) > kLongestName || HasInvalidVersionNameChars(name) ||
      GuidOf(name)) {
    Fail(E_VERSION_NAME, Format("\"%s\" is no valid name for a version.", name));
  }
  // A name is unique per owner, but that of DEFAULT (id 0) is closed to all. The version itself is
  // left out, so it can change the case of its own name.
  if (QueryNumber(connection,
                  "SELECT 1 FROM kelvo_version WHERE name_key = ? AND (owner_key = ? OR id = 0) AND id <> ?",
                  ToUpper(name), ToUpper(owner), id)) {
    Fail(E_VERSION_EXISTS, Format("The version %s.%s exists already.", owner, name));
  }
}

// The oldest moment at which a child of `parent` can begin.
Moment FirstMoment(SqliteConnection& connection, int64_t parent) {
  // A version begins with its first ancestor, and a child cannot start before that. DEFAULT
  // reaches back to the earliest history of a dataset that is not merely archived or, where there
  // is none, to its own creation.
  if (parent != 0) return QueryNumber(connection, "SELECT min(since) FROM kelvo_ancestor WHERE version = ?", parent);
  return QueryNumber(connection, R"(
      SELECT coalesce(min(history_since), (SELECT created FROM kelvo_version WHERE id = 0))
      FROM kelvo_dataset WHERE history_since > 0 AND registration <> ?)",
                     Registration::ArchivingOnly);
}

}  // namespace

bool CallerMayAlter(const VersionInfo& version) { return CurrentCaller().isOwner || CallerOwns(version); }

// Protected versions can be seen by everybody; it is the writing that CallerMayWrite keeps to the
// owner and the owner of the data.
bool CallerMaySee(const VersionInfo& version) {
  return version.isDefault || !Has(version, VersionAccess::Private) || CallerMayAlter(version);
}

// DEFAULT is also written for those who only read, as when their replica is registered: the service guards its rows.
bool CallerMayWrite(const VersionInfo& version) {
  // Even the owner of a version needs the right to edit rows.
  if (!version.isDefault && !CallerMayEditRows()) return false;
  return Has(version, VersionAccess::Public) || CallerMayAlter(version);
}

std::string_view PlainName(const VersionInfo& version) {
  // Cuts by the length of the owner, which may itself hold stops: with the owner a.b, "a.b.Draft"
  // loses four characters. The result points into the version's name and must not outlive it.
  return std::string_view(version.name).substr(version.owner.size() + 1);
}

VersionInfo ReadVersion(SqliteConnection& connection, int64_t id) {
  std::vector<VersionInfo> found = ReadVersions(connection, "id = ?", id);
  if (found.empty()) Fail(E_NO_SUCH_VERSION, "The version does not exist any more.");
  return std::move(found.front());
}

VersionInfo FindVersion(SqliteConnection& connection, std::string_view text) {
  std::vector<VersionInfo> found = Candidates(connection, text);
  // Filtered before anything is reported, so another user's private version gives the same error
  // as one that does not exist, and does not make a name ambiguous.
  std::erase_if(found, [](const VersionInfo& version) { return !CallerMaySee(version); });
  // The caller's own version wins: if two owners have a Draft, each of them gets his own by the
  // bare name, and a third user must name the owner.
  if (const auto own = std::find_if(found.begin(), found.end(), CallerOwns); own != found.end()) return *own;
  if (found.empty()) Fail(E_NO_SUCH_VERSION, Format("There is no version %s.", text));
  if (found.size() > 1) Fail(E_NO_SUCH_VERSION, Format("Several owners have a version %s; name the owner.", text));
  return std::move(found.front());
}

std::vector<VersionInfo> ListVersions(SqliteConnection& connection, const VersionFilter& filter) {
  // The flag is bound as the first operand: true lets hidden versions through as well.
  std::vector<VersionInfo> versions = ReadVersions(connection, "? OR NOT hidden", filter.includeHidden);
  std::erase_if(versions, [&](const VersionInfo& version) {
    // The name is compared with its owner in front, so a filter on the name can match the owner
    // too. An empty filter matches everything.
    return !CallerMaySee(version) || !Contains(version.owner, filter.owner) || !Contains(version.name, filter.name);
  });
  return versions;
}

int64_t CreateVersion(HistoryState& state, int64_t parent, const NewVersion& wanted) {
  SqliteConnection& connection = state.store.Connection();
  const Caller& caller = CurrentCaller();
  if (caller.hasPrivileges && !caller.isOwner && !caller.mayEdit && !caller.mayEditFully && !caller.mayManageVersions) {
    Fail(E_NO_PERMISSION, "The user may not create versions.");
  }
  // Called for its failure alone: a parent that was deleted must not get a child.
  ReadVersion(connection, parent);
  const String owner = CallerName();
  // No version has the id -1, so no existing record is exempt from the check for duplicates.
  CheckName(connection, -1, owner, wanted.name);
  const Moment now = state.TakeMoment();
  // With now at 500, a wish of 0 gives 500, 900 is cut down to 500, and 300 stays if the parent's
  // history reaches back that far.
  const Moment at = wanted.at <= 0 ? now : std::min(wanted.at, now);
  if (at < FirstMoment(connection, parent)) Fail(E_HISTORY_MISSING, "The history does not reach back to that moment.");

  connection.Execute(R"(
      INSERT INTO kelvo_version(guid, owner, owner_key, name, name_key, access, created, modified, description)
      VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7, ?8))",
                     GuidText(NewGuid()), owner, ToUpper(owner), wanted.name, ToUpper(wanted.name), wanted.access, now,
                     String(wanted.description));
  const int64_t id = connection.LastInsertId();
  // This first row marks the start of the version, on which FirstMoment relies for children of its
  // own.
  connection.Execute("INSERT INTO kelvo_ancestor VALUES (?1, ?2, " + AncestorAt("?3", "?2") + ")", id, at, parent);
  // Every version stands on DEFAULT: the child of another one starts with a copy of its images.
  for (const ClassHistoryPtr& history : parent == 0 ? std::vector<ClassHistoryPtr>() : state.VersionedClasses()) {
    // Takes the images that held at that moment: one from 100 to 300 is copied for 299 but not for
    // 300, where its successor begins. Copies begin at the new version's start, and marks of
    // deletion come along, or rows deleted in the parent would show again.
    connection.Execute(history->Sql(R"(
        INSERT INTO $H(h_version, h_from, h_deleted, h_base, h_own, fid $columns)
        SELECT ?1, ?2, h_deleted, h_base, h_own, fid $columns FROM $H WHERE h_version = ?3 AND h_from <= ?2 AND h_to > ?2)",
                                    {{"columns", history->Each(", $image")}}),
                       id, at, parent);
    IndexNewImages(connection, *history, id, at);
  }
  // What this unit of work writes from here on is after the version's beginning.
  state.TakeMoment();
  return id;
}

void RenameVersion(SqliteConnection& connection, int64_t id, std::string_view owner, std::string_view name) {
  if (owner.empty()) Fail(E_INVALIDARG, "A version needs an owner.");
  // Also runs when the owner changes, as the new owner may have a version of that name already.
  CheckName(connection, id, owner, name);
  connection.Execute("UPDATE kelvo_version SET owner = ?, owner_key = ?, name = ?, name_key = ? WHERE id = ?", owner,
                     ToUpper(owner), name, ToUpper(name), id);
}

void CheckHasNoReplica(SqliteConnection& connection, const VersionInfo& version) {
  // A file need not have this table; without it there is no replica to protect.
  if (!schema::IsTable(connection, "kelvo_replica")) return;
  // Keep this text away from Fill, which would take the $ of the JSON path for a placeholder and
  // fail.
  SqliteStatement replica(connection,
                          "SELECT name FROM kelvo_replica WHERE json_extract(facts, '$.versionId') = ? LIMIT 1",
                          GuidText(version.guid));
  if (!replica.Next()) return;
  Fail(E_VERSION_IN_USE, Format("The replica %s works in the version %s. Synchronise and unregister it first.",
                                replica.Text(0), version.name));
}

void DeleteVersion(HistoryState& state, const VersionInfo& version) {
  SqliteConnection& connection = state.store.Connection();
  for (const VersionLock& lock : LiveLocks(connection, version.id)) {
    // The caller's own sessions do not stand in the way; they are deleted along with the version.
    if (!EqualNoCase(lock.owner, CallerName())) {
      Fail(E_VERSION_IN_USE, Format("The version %s is in use by %s.", version.name, lock.owner));
    }
  }
  for (const ClassHistoryPtr& history : state.VersionedClasses()) {
    DeleteImages(connection, *history, version.id, 0);
  }
  // Some of these tables may not exist in a file. Rows left behind would pass for those of a later
  // version if its id were given out again.
  for (const char* table : {"kelvo_ancestor", "kelvo_session", "kelvo_conflict", "kelvo_rewritten"}) {
    if (!schema::IsTable(connection, table)) continue;
    connection.Execute(Fill("DELETE FROM $table WHERE version = ?", {{"table", table}}), version.id);
  }
  connection.Execute("DELETE FROM kelvo_version WHERE id = ?", version.id);
  // The joined session lives in memory, where the deletes above do not reach it.
  state.joinedSessions.erase(version.id);
}

}  // namespace history
}  // namespace kelvo
