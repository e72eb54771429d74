/*
 * Keeps finished answers in a SQLite database and finds them again by service, layer, extension,
 * request and time of the last edit. An answer is stored and served only while its layer has a row
 * in the policy table, which also says for how many seconds it holds. MakeRequestKey and
 * IsCacheable prepare and judge a request, Put and Get work on the rows. The last two functions
 * serve clients that keep answers themselves and ask with a date.
 */
#include <sqlite3.h>

#include "base/disk_room.h"
#include "base/hash.h"
#include "base/text.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/http/http_date.h"
#include "host/rest.h"
#include "host/state/databases.h"
#include "host/stores.h"
#include "json/parameters.h"
#include "json/writer.h"

namespace kelvo::ResponseCache {
namespace {

// Compared without regard to case. A request that gives one of these is not cached.
constexpr std::string_view kPersonalMembers[] = {"gdbVersion", "historicMoment", "sessionID"};

SqliteConnection& OpenCache() { return OpenCacheDatabase(CacheDatabaseFile(CurrentHost())); }

// Two programs may share a state folder and publish different maps under one name. A restart may have brought another
// map too, and so other answers from the same rows.
String StoredRequest(const CacheKey& key) {
  const ServiceDefinition* service = RequestScope::Service();
  return service ? Format("%s %d %s", key.request, service->startedAt, service->map) : key.request;
}

// The keys and pointers lead into the object, so the map must not outlive it. Of members with the
// same name the last one stays.
std::map<std::string_view, JSONNode*> SortedMembers(IJSONObject* object) {
  std::map<std::string_view, JSONNode*> members;
  for (auto& [key, node] : object->Members()) members[key] = &node;
  return members;
}

void WriteSorted(const JSONName& name, const Variant& value, JSONWriter& writer);

// What still lies in its text is taken as the client has written it.
void WriteSorted(const JSONName& name, JSONNode& node, JSONWriter& writer) {
  // Members inside unread text keep their order and spacing, so two spellings of one request may
  // get different keys. That costs a second row, not a wrong answer.
  node.Unread().empty() ? WriteSorted(name, node.Value(), writer) : writer.WriteRaw(name, node.Unread());
}

void WriteSorted(const JSONName& name, const Variant& value, JSONWriter& writer) {
  if (const auto object = query<IJSONObject>(value.Object())) {
    writer.StartObject(name);
    for (const auto& [key, member] : SortedMembers(object)) WriteSorted(key, *member, writer);
    writer.EndObject();
  } else if (const auto array = query<IJSONArray>(value.Object())) {
    writer.StartArray(name);
    for (int32_t i = 0; i < array->Count(); ++i) WriteSorted({}, array->GetVariant(i), writer);
    writer.EndArray();
  } else {
    writer.Write(name, value);
  }
}

// The user, or the present date and time.
bool NamesTheCircumstances(std::string_view text) { return ToLower(text).find("current_") != String::npos; }

constexpr int64_t kLargestCache = 256 << 20;

// Free pages are left out, because deleting rows does not by itself make the file smaller. Were
// they counted, Put would go on forgetting without ever seeing an effect.
int64_t UsedBytes(SqliteConnection& database) {
  return QueryNumber(database,
                     "SELECT (page_count - freelist_count) * page_size "
                     "FROM pragma_page_count, pragma_freelist_count, pragma_page_size");
}

bool ForgetOlderHalf(SqliteConnection& database) {
  // Rounded up, so that a single row goes too: of 5 rows 3 are deleted, of 1 row that one. With no
  // rows nothing changes, and the false result ends the loop in Put.
  database.Execute(
      "DELETE FROM answer WHERE rowid IN "
      "(SELECT rowid FROM answer ORDER BY stored LIMIT (SELECT count(*) + 1 FROM answer) / 2)");
  return database.Changes() > 0;
}

// An edit has its time before it is saved, and so long an answer may lack it.
constexpr Moment kLongestSaving = 10'000;

// An HTTP date has whole seconds: this is the first one that an edit cannot lie behind.
Moment SecondAfter(Moment edited) { return (edited / 1000 + 1) * 1000; }

}  // namespace

String MakeRequestKey(IJSONObject* input, std::string_view format) {
  JSONWriter writer;
  writer.StartObject();
  for (const auto& [key, member] : SortedMembers(input)) {
    // Without the token, requests that differ only in it share one answer. Sorting does the same
    // for a different order of members. The input must not be null.
    if (!EqualNoCase(key, "token")) WriteSorted(key, *member, writer);
  }
  writer.EndObject();
  return Sha256Hex(writer.TakeText() + ToLower(format));
}

bool IsCacheable(IJSONObject* input, std::string_view definition, bool tracksEditors, bool ownershipControl) {
  if (!input || tracksEditors || ownershipControl) return false;
  for (const JSONMember& member : input->Members()) {
    if (!IsGiven(input, member.key)) continue;
    for (std::string_view personal : kPersonalMembers) {
      if (EqualNoCase(member.key, personal)) return false;
    }
  }
  // The same text with such a word can give another answer to another user or at another time. The
  // search covers the whole text, so a chance match merely leaves an answer uncached.
  return !NamesTheCircumstances(definition) && !NamesTheCircumstances(input->ToText());
}

void SetLayerPolicies(std::string_view service, const std::map<int32_t, int>& secondsByLayer) {
  SqliteConnection& database = OpenCache();
  // In one transaction, so that other connections do not see the service without policies in
  // between. Answers of layers that keep a policy stay, and the new seconds apply to them at once,
  // since Get reads them from the policy.
  SqliteTransaction transaction(database);
  database.Execute("DELETE FROM policy WHERE service = ?", service);
  for (const auto& [layer, seconds] : secondsByLayer) {
    database.Execute("INSERT INTO policy VALUES(?, ?, ?)", service, layer, seconds);
  }
  database.Execute(
      "DELETE FROM answer WHERE service = ?1 AND layer NOT IN (SELECT layer FROM policy WHERE service = ?1)", service);
  transaction.Commit();
}

// With no policies left, the last DELETE finds each answer of the service outside the empty list
// and removes it.
void Forget(std::string_view service) { SetLayerPolicies(service, {}); }

std::optional<CachedAnswer> Get(const CacheKey& key, Moment edited) {
  SqliteConnection& database = OpenCache();
  // Compiling it would be most of what a miss costs.
  thread_local SqliteStatement row;
  // A statement works only on the connection that prepared it. On a thread's first call there is
  // none yet, the handles differ, and it is prepared.
  if (sqlite3_db_handle(row.Handle()) != database.Handle()) {
    row = SqliteStatement(
        database,
        "SELECT bytes, content_type, tag FROM answer JOIN policy USING (service, layer) WHERE service = ? "
        "AND layer = ? AND extension = ? AND request = ? AND edited = ? AND stored + seconds * 1000 > ?");
  }
  row.Bind(key.service, key.layer, key.extension, StoredRequest(key), edited, NowMoment());
  std::optional<CachedAnswer> answer;
  // The values are taken before the reset, since SQLite's column memory does not last beyond it.
  // The reset itself ends the read, which would otherwise stay open with the thread's statement.
  if (row.Next()) answer = {String(row.Blob(0)), String(row.Text(1)), String(row.Text(2))};
  row.Reset();
  return answer;
}

bool Put(const CacheKey& key, Moment edited, const CachedAnswer& answer) {
  SqliteConnection& database = OpenCache();
  const auto size = std::ssize(answer.bytes);
  if (ReachesLastTenth(CurrentHost().StateFolder(), 2 * answer.bytes.size())) return false;
  // SQLite uses the pages again.
  while (UsedBytes(database) + size > kLargestCache && ForgetOlderHalf(database)) {
  }
  // Selecting from the policy makes the check and the insertion one step: without a row for the
  // layer nothing is inserted, and Put returns false.
  database.Execute(
      "REPLACE INTO answer SELECT service, layer, ?, ?, ?, ?, ?, ?, ? FROM policy WHERE service = ? AND layer = ?",
      key.extension, StoredRequest(key), edited, NowMoment(), answer.contentType, answer.tag, SqliteBlob{answer.bytes},
      key.service, key.layer);
  return database.Changes() > 0;
}

bool IsNotModified(std::string_view tag, std::string_view since, Moment edited, IJSONObject* properties) {
  const std::optional<Moment> known = ParseHttpDate(since);
  // A request with a tag is not judged by its date. For an edit at 12,345 ms the first date that
  // counts is 13 s; a client with 12 s gets the full answer, as the edit may have come later in
  // that second. Dates in the future prove nothing.
  if (!tag.empty() || edited <= 0 || !known || *known < SecondAfter(edited) || *known > NowMoment()) return false;
  if (properties) properties->Put(kRestNotModified, true);
  AddLastModified(edited, properties);
  return true;
}

void AddLastModified(Moment edited, IJSONObject* properties) {
  // For an edit at 12,345 ms the date 13 s is sent from 23,000 ms on. Sent earlier, it could make
  // a client keep an answer that lacks an edit still being saved.
  if (!properties || edited <= 0 || SecondAfter(edited) + kLongestSaving > NowMoment()) return;
  properties->Put(kRestLastModified, HttpDate(SecondAfter(edited)));
}

}  // namespace kelvo::ResponseCache
