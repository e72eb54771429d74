/*
 * Keeps the replicas of a geodatabase in the table kelvo_replica, one row for each, and decides
 * who may change or remove them. The public functions wrap their work in Guarded, which turns what
 * the helpers throw into a result code. Altering and unregistering start an atomic change first,
 * then read the record, check owner and service, write, and commit last. The table is made when
 * the first replica is stored, so reading treats its absence as an empty list.
 */
#include "geodatabase/replicas/registry.h"

#include <algorithm>

#include "base/caller.h"
#include "base/time.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/sessions.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/schema_change.h"

namespace kelvo {
namespace replicas {
namespace {

// NOCASE on the name governs both its uniqueness and the comparisons with it below, so Roads and
// ROADS are one name. The guid has no such rule and must be given in the spelling that was stored.
constexpr std::string_view kRegistry = R"(CREATE TABLE kelvo_replica(guid TEXT PRIMARY KEY,
  name TEXT UNIQUE COLLATE NOCASE, owner TEXT, version TEXT, service_url TEXT, created INTEGER, synced INTEGER, facts TEXT))";
constexpr std::string_view kServiceItems = R"(CREATE TABLE kelvo_service_items(type INTEGER, id INTEGER, name TEXT,
  json TEXT, drawing TEXT, PRIMARY KEY(type, id)))";

// `where` becomes part of the statement's text, so it has to be fixed SQL, with anything variable
// bound through `values`.
template <class... Values>
std::vector<Replica> ReadReplicas(Store& store, std::string_view where, const Values&... values) {
  std::vector<Replica> replicas;
  if (!schema::HasTable(store.Connection(), "kelvo_replica")) return replicas;
  SqliteStatement rows(store.Connection(),
                       Fill("SELECT guid, name, owner, version, service_url, created, synced, facts FROM kelvo_replica "
                            "WHERE $where ORDER BY created, rowid",
                            {{"where", where}}),
                       values...);
  while (rows.Next()) {
    Replica& replica = replicas.emplace_back();
    replica.id = rows.Text(0);
    replica.name = rows.Text(1);
    replica.owner = rows.Text(2);
    replica.version = rows.Text(3);
    replica.serviceUrl = rows.Text(4);
    replica.created = rows.Integer(5);
    replica.synced = rows.Integer(6);
    ReadFacts(rows.Text(7), &replica);
  }
  return replicas;
}

bool IsCallers(const Replica& replica) {
  return CurrentCaller().isOwner || EqualNoCase(replica.owner, CurrentCaller().user);
}

// Compares the version with version 0 at the present moment, and stops at the first class that
// differs.
bool HoldsChanges(HistoryState& state, int64_t version) {
  return std::ranges::any_of(state.VersionedClasses(), [&](const history::ClassHistoryPtr& history) {
    return !history::ReadDifferences(state, *history, version, 0, history::kPresent).empty();
  });
}

void Remove(Store& store, const Replica& replica) {
  SqliteConnection& connection = store.Connection();
  // The row must go first: the query below looks for other replicas that use the same version, and
  // would otherwise find this one.
  connection.Execute("DELETE FROM kelvo_replica WHERE guid = ?", replica.id);
  const int64_t version = QueryNumber(connection, R"(
      SELECT id FROM kelvo_version WHERE guid = ?1 AND for_replica
        AND NOT EXISTS (SELECT 1 FROM kelvo_replica WHERE json_extract(facts, '$.versionId') = ?1))",
                                      replica.versionId);
  HistoryState& state = store.History().State();
  // The version outlives its replica while it holds changes or somebody has a live lock on it. 0
  // means that there is none to delete, or that another replica still needs it.
  if (version == 0 || HoldsChanges(state, version) || !history::LiveLocks(connection, version).empty()) return;
  history::DeleteVersion(state, history::ReadVersion(connection, version));
}

// What is left of an address when scheme, and perhaps the domain with the path that a proxy adds, do not count.
std::string_view Essential(std::string_view url, bool ignoreDomain) {
  // With ignoreDomain, host/proxy/rest/services/Roads/ shrinks to rest/services/Roads; without it,
  // only the outer slashes go. An address without this marker loses its scheme and all up to the
  // next slash instead.
  if (const size_t services = url.find("/rest/services/"); ignoreDomain && services != url.npos) {
    url.remove_prefix(services);
  }
  if (const auto [scheme, rest] = SplitOnce(url, "://"); rest.data()) {
    url = ignoreDomain ? SplitOnce(rest, '/').second : rest;
  }
  while (url.starts_with('/')) url.remove_prefix(1);
  while (url.ends_with('/')) url.remove_suffix(1);
  return url;
}

void TakeChoiceOfRows(const ReplicaDescription& from, ReplicaDescription* to) {
  // A description without datasets leaves the stored choice as it was, the area included.
  if (from.datasets.empty()) return;
  to->area = from.area;
  // Stored datasets that are not named keep their choice, and given names that are not stored add
  // nothing.
  for (ReplicaDataset& dataset : to->datasets) {
    for (const ReplicaDataset& given : from.datasets) {
      if (!EqualNoCase(given.datasetName, dataset.datasetName)) continue;
      dataset.rows = given.rows;
      dataset.useGeometry = given.useGeometry;
      // A dataset's own area is dropped, as the common one was just replaced.
      dataset.area = nullptr;
      dataset.includeRelated = given.includeRelated;
    }
  }
}

}  // namespace

void NeedTable(IWorkspace& workspace, std::string_view name, std::string_view definition) {
  // This spares a schema change when the table is there. The second look, after Start, covers a
  // table that another connection made in between.
  if (schema::HasTable(workspace.GetStore().Connection(), name)) return;
  schema::SchemaChange change(workspace);
  change.Start();
  if (!schema::HasTable(change.Connection(), name)) change.Connection().Execute(definition);
  change.Commit();
}

IWorkspace& NeedWorkspace(IWorkspace* workspace) {
  if (!workspace) Fail(E_POINTER, "A geodatabase is needed.");
  return *workspace;
}

Replica ReadReplica(Store& store, std::string_view key) {
  if (!store.GetCatalogue()->isOurs) Fail(E_NOINTERFACE, "The geodatabase cannot hold replicas.");
  std::vector<Replica> found;
  // GuidText brings the key into the stored spelling. A key that looks like a GUID but matches
  // none is still tried as a name.
  if (const std::optional<Guid> id = GuidOf(key)) found = ReadReplicas(store, "guid = ?", GuidText(*id));
  if (found.empty()) found = ReadReplicas(store, "name = ?", key);
  if (found.empty()) Fail(E_NO_SUCH_REPLICA, Format("There is no replica %s.", key));
  return std::move(found.front());
}

void CheckNameIsFree(Store& store, std::string_view name, std::string_view id) {
  if (!store.GetCatalogue()->isOurs) Fail(E_NOINTERFACE, "The geodatabase cannot hold replicas.");
  if (name.empty()) Fail(E_INVALIDARG, "A replica needs a name.");
  // The replica's own row is left out, so that it can be stored again under the name it has.
  if (!ReadReplicas(store, "name = ? AND guid <> ?", name, id).empty()) {
    Fail(E_REPLICA_EXISTS, Format("A replica named %s exists already.", name));
  }
}

void StoreReplica(IWorkspace& workspace, const Replica& replica) {
  Store& store = workspace.GetStore();
  AtomicChange change(store);
  change.Start();
  // This works before the table exists, since ReadReplicas then finds no rival.
  CheckNameIsFree(store, replica.name, replica.id);
  NeedTable(workspace, "kelvo_replica", kRegistry);
  // For a known guid only name, version, synced and facts change. Owner, service address and
  // creation time stay as first stored, whatever the given replica says.
  store.Execute(R"(INSERT INTO kelvo_replica VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)
      ON CONFLICT(guid) DO UPDATE SET name = ?2, version = ?4, synced = ?7, facts = ?8)",
                replica.id, replica.name, replica.owner, replica.version, replica.serviceUrl, replica.created,
                replica.synced, FactsOf(replica));
  change.Commit();
}

// The answers may be newer than both other moments: serverGen 40, handedOut 60 and answers at 55
// and 75 give 75.
Moment NewestGiven(const Replica& replica) {
  Moment newest = std::max(replica.serverGen, replica.handedOut);
  for (const Moment answer : replica.answers) newest = std::max(newest, answer);
  return newest;
}

void CheckWasGiven(const Replica& replica, Moment generation) {
  // Without a record of what was handed out, nothing is refused. With handedOut 60 and an answer
  // at 75, the generations 58 and 75 pass and 70 fails.
  if (replica.handedOut <= 0 || generation <= replica.handedOut || std::ranges::count(replica.answers, generation) > 0)
    return;
  Fail(E_INVALIDARG,
       "The server's data was replaced by a backup that is older than this replica. Take a new replica, bring into it "
       "the rows of the old one that it lacks, and hand in the edits of the old one for it.");
}

}  // namespace replicas

using namespace replicas;

HRESULT FindReplica(IWorkspace* workspace, std::string_view key, Replica* replica) {
  // No key is no error: S_FALSE leaves *replica untouched.
  if (key.empty()) return S_FALSE;
  return Guarded([&] {
    *replica = ReadReplica(NeedWorkspace(workspace).GetStore(), key);
    return S_OK;
  });
}

HRESULT ListReplicas(IWorkspace* workspace, std::vector<Replica>* list) {
  // Cleared before anything can fail, so that a failure leaves no old entries.
  list->clear();
  return Guarded([&] {
    *list = ReadReplicas(NeedWorkspace(workspace).GetStore(), "1");
    return S_OK;
  });
}

HRESULT AlterReplica(IWorkspace* workspace, const Replica& replica, std::string_view serviceUrl) {
  return Guarded([&] {
    Store& store = NeedWorkspace(workspace).GetStore();
    AtomicChange change(store);
    change.Start();
    // Only the name and the choice of rows are taken from the caller's replica; the rest comes
    // from the record, so an outdated copy cannot set back its generations. Renaming needs the id,
    // since without it the name is what finds the record.
    Replica stored = ReadReplica(store, replica.id.empty() ? replica.name : replica.id);
    if (!MaySynchronize(stored, serviceUrl)) Fail(E_NOT_OWNER, "The replica is another user's or another service's.");
    if (!replica.name.empty()) stored.name = replica.name;
    TakeChoiceOfRows(replica.description, &stored.description);
    StoreReplica(*workspace, stored);
    return change.Commit();
  });
}

HRESULT UnregisterReplica(IWorkspace* workspace, std::string_view key, std::string_view serviceUrl, bool ignoreDomain) {
  const HRESULT result = Guarded([&] {
    Store& store = NeedWorkspace(workspace).GetStore();
    AtomicChange change(store);
    change.Start();
    const Replica replica = ReadReplica(store, key);
    if (!IsCallers(replica)) Fail(E_NOT_OWNER, "Only its owner or an administrator may unregister a replica.");
    if (!SameService(replica.serviceUrl, serviceUrl, ignoreDomain)) {
      Fail(E_NOT_OWNER, "The replica belongs to another service.");
    }
    Remove(store, replica);
    return change.Commit();
  });
  // A geodatabase that cannot hold replicas has none by this key, so the caller hears the same as
  // for an unknown one.
  if (result == E_NOINTERFACE) return E_NO_SUCH_REPLICA;
  constexpr HRESULT kTold[] = {E_NO_SUCH_REPLICA, E_NOT_OWNER, E_DATA_LOCKED};
  // Failures other than those told apart here become E_NOT_UNREGISTERED.
  return Succeeded(result) || std::ranges::count(kTold, result) > 0 ? result : E_NOT_UNREGISTERED;
}

// Removes the replicas of all users, as it checks the service but not the owner. One change spans
// them all, and none is started when there is nothing to remove.
HRESULT UnregisterReplicasOf(IWorkspace* workspace, std::string_view serviceUrl) {
  return Guarded([&] {
    Store& store = NeedWorkspace(workspace).GetStore();
    std::vector<Replica> all = ReadReplicas(store, "1");
    std::erase_if(all, [&](const Replica& replica) { return !SameService(replica.serviceUrl, serviceUrl, true); });
    if (all.empty()) return;
    AtomicChange change(store);
    change.Start();
    for (const Replica& replica : all) Remove(store, replica);
    return change.Commit();
  });
}

bool MaySynchronize(const Replica& replica, std::string_view serviceUrl) {
  return IsCallers(replica) && SameService(replica.serviceUrl, serviceUrl, true);
}

// Case does not count. An empty address equals only one of which nothing is left either, so a
// replica stored without a service is not matched by a caller that names one.
bool SameService(std::string_view url, std::string_view other, bool ignoreDomain) {
  return EqualNoCase(Essential(url, ignoreDomain), Essential(other, ignoreDomain));
}

// %04d pads the digits, so 7 becomes 0007. The name is not reserved by this; StoreReplica checks
// it again.
HRESULT UniqueReplicaName(IWorkspace* workspace, std::string_view prefix, String* name) {
  return Guarded([&] {
    Store& store = NeedWorkspace(workspace).GetStore();
    // The random digits keep apart requests of the same millisecond, none of which is registered yet.
    do {
      *name = Format("%s_%d%04d", prefix, NowMoment(), std::hash<Guid>()(NewGuid()) % 10'000);
    } while (!ReadReplicas(store, "name = ?", *name).empty());
    return S_OK;
  });
}

HRESULT AddServiceItem(IWorkspace* file, int32_t type, int32_t id, std::string_view name, std::string_view json,
                       std::string_view drawing) {
  return Guarded([&] {
    NeedTable(*file, "kelvo_service_items", kServiceItems);
    // Type and id form the primary key, so adding the same item again replaces its row.
    file->GetStore().Execute("INSERT OR REPLACE INTO kelvo_service_items VALUES(?, ?, ?, ?, ?)", type, id, name, json,
                             drawing);
  });
}

}  // namespace kelvo
