// Random work of three users over HTTP, with kills between, against a model that copies whole tables. Streets own
// houses, and houses have attachments.

#include <gmock/gmock.h>

#include <random>
#include <set>

#include "base/hash.h"
#include "geodatabase/attachments.h"
#include "support/geodatabase.h"
#include "support/running_program.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

// The first two are the layer ids too.
enum Kind { kStreet, kHouse, kFile };
using Key = std::pair<int, int64_t>;
// Two values and the id of the whole; a file has the whole alone.
using Record = std::array<int64_t, 3>;
constexpr size_t kWhole = 2;
using Content = std::map<Key, Record>;

// A missing row gives nullopt, and two missing rows compare equal, so a deletion can be compared
// like a change of values.
std::optional<Record> Find(const Content& content, const Key& key) {
  return content.contains(key) ? std::optional(content.at(key)) : std::nullopt;
}

// Relies on the order of Kind: a file {kFile, 7} with whole 3 belongs to {kHouse, 3}. For a street
// the kind becomes -1 and the result means nothing, so callers test the kind.
Key WholeOf(const Content::value_type& row) { return {row.first.first - 1, row.second[kWhole]}; }

// Looks one level up: a file counts when its house is gone, but not yet when only the street of
// that house is. The order of the map puts houses before files.
std::vector<Content::value_type> Orphans(const Content& rows) {
  std::vector<Content::value_type> orphans;
  for (const auto& row : rows) {
    if (row.first.first != kStreet && !rows.contains(WholeOf(row))) orphans.push_back(row);
  }
  return orphans;
}

// One version as the server should show it. As a plain value it can be copied whole, which undo,
// an aborted reconcile and a refused post rely on.
struct Model {
  Content rows;
  // A deletion leaves the entry here, so the whole of a deleted part can still be found.
  Content last;  // of every row that was there
  // The edits of DEFAULT: so far, or as far as the branch knows. In DEFAULT also which one deleted each row last.
  int edits = 0;
  std::map<Key, int> deletes;
  // Branches only: DEFAULT as they know it, and the rows that they changed.
  Content known;
  std::set<Key> own;

  void Put(const Key& key, const std::optional<Record>& record) {
    record ? void(last[key] = rows[key] = *record) : void(rows.erase(key));
  }

  void Write(const Key& key, const std::optional<Record>& record, bool isDefault) {
    Put(key, record);
    if (!record) deletes[key] = edits;
    if (!isDefault) own.insert(key);
  }

  // What was saved as it was, or set back.
  void ForgetUnchanged() {
    // A deleted row stays in the set even if DEFAULT, as known here, lacks it too.
    std::erase_if(own, [&](const Key& key) { return rows.contains(key) && Find(rows, key) == Find(known, key); });
  }

  void DeleteOrphans(bool isDefault) {
    // Two rounds, as a deletion can make new orphans: without street 1, house 4 goes in the first
    // round and its file in the second. Orphans gives copies, so Write may erase rows meanwhile.
    for (int depth = kHouse; depth <= kFile; ++depth) {
      for (const auto& orphan : Orphans(rows)) Write(orphan.first, std::nullopt, isDefault);
    }
  }

  // Sets a row back to what the branch knows of DEFAULT; a row that the branch added vanishes.
  // Erasing the key from own first also ends the recursion, as a second call returns at once.
  void Restore(const Key& key) {
    if (!own.erase(key)) return;
    const bool wasThere = rows.contains(key);
    Put(key, Find(known, key));
    if (!rows.contains(key)) return;
    // A house that comes back from deletion brings its deleted files, found by their last record.
    // This loop leaves deleted houses of a street alone. It needs a copy, because the inner calls
    // erase from own.
    for (const Key& other : std::set(own)) {
      if (!wasThere && other.first == kFile && !rows.contains(other) && WholeOf({other, last[other]}) == key)
        Restore(other);
    }
    // Climbs until a whole is there, as a file may need its house and that house its street. A
    // whole that cannot be restored from DEFAULT is written with its last values, as a change of
    // the branch.
    for (Key part = key; part.first != kStreet && rows.contains(part);) {
      const Key whole = WholeOf({part, rows[part]});
      if (rows.contains(whole)) break;
      const Record asDeleted = last[whole];
      Restore(whole);
      if (!rows.contains(whole)) Write(whole, asDeleted, false);
      part = whole;
    }
  }
};

using Conflicts = std::map<Key, String>;

// What a branch becomes when it takes in DEFAULT.
Model Reconciled(Model mine, Model theirs, bool byColumn, Conflicts* conflicts) {
  mine.ForgetUnchanged();
  Model next{theirs.rows, mine.last, theirs.edits, {}, theirs.rows, {}};
  for (const auto& [key, record] : theirs.rows) {
    if (!mine.own.contains(key)) next.last[key] = record;
  }
  for (const Key& key : mine.own) {
    std::optional<Record> own = Find(mine.rows, key);
    const std::optional<Record> other = Find(theirs.rows, key), base = Find(mine.known, key);
    const bool collides = other != base;
    // Both sides came to the same row, or the branch neither has nor knew it: the state of DEFAULT
    // stands, and the row is no longer a change of the branch.
    if (collides && (own == other || (!own && !base))) continue;
    if (collides && (other || base)) {
      const bool merges = own && other && base && byColumn;
      bool clashes = !merges;
      // Columns that the branch left alone take the value of DEFAULT. With base {0, 1, 5}, own {2,
      // 1, 5} and other {0, 2, 5} the result is {2, 2, 5} without a clash. With other {1, 1, 5}
      // both changed the first column: that clashes, and the branch keeps its 2.
      for (size_t i = 0; merges && i < own->size(); ++i) {
        if ((*own)[i] == (*base)[i]) (*own)[i] = (*other)[i];
        clashes |= (*other)[i] != (*base)[i] && (*other)[i] != (*own)[i];
      }
      if (own && own == other) continue;
      // The first word is what the branch did, the second what DEFAULT did. A clash is only
      // reported; the row of the branch wins below.
      if (clashes) (*conflicts)[key] = !own ? "deleteUpdate" : !other ? "updateDelete" : "updateUpdate";
    }
    next.Write(key, own, false);
  }
  // A part that DEFAULT deleted with a whole that stays.
  const auto wentAlong = [&](const auto& row) {
    // Say the branch knows DEFAULT up to edit 10. If edit 12 deleted street 1 with house 4, both
    // numbers are 12 and the house went along. Had house 4 been deleted in edit 11, 11 >= 12 fails
    // and it stays deleted.
    const Key part = row.first, whole = WholeOf({part, theirs.last[part]});
    return part.first != kStreet && !next.rows.contains(part) && !conflicts->contains(part) &&
           next.rows.contains(whole) && !theirs.rows.contains(whole) && theirs.deletes[whole] > mine.edits &&
           theirs.deletes[part] >= theirs.deletes[whole];
  };
  while (true) {
    const auto orphans = Orphans(next.rows);
    // If the missing whole is among the changes of the branch, the branch deleted it, so the part
    // has to go as well.
    const auto doomed = std::ranges::find_if(orphans, [&](const auto& row) { return next.own.contains(WholeOf(row)); });
    const auto lost = std::ranges::find_if(mine.rows, wentAlong);
    const bool deletes = doomed != orphans.end();
    if (orphans.empty() && lost == mine.rows.end()) {
      // A row that no side has any more.
      std::erase_if(*conflicts, [&](const auto& conflict) {
        return !next.rows.contains(conflict.first) && !theirs.rows.contains(conflict.first);
      });
      return next;
    }
    // First go parts whose whole the branch deleted, then missing wholes come back, and last the
    // parts that went along. Taking the last orphan brings back the house of a file first; if that
    // house lacks its street, a later round sees it.
    const Key key = deletes ? doomed->first : orphans.empty() ? lost->first : WholeOf(orphans.back());
    next.Write(key, deletes ? std::nullopt : Find(theirs.last, key), false);
    (*conflicts)[key] = deletes ? "deleteUpdate" : "updateDelete";
  }
}

struct User {
  String name;
  String version = {}, address = {}, session = GuidText(NewGuid());
  Model model = {};
  // Since the start of editing or the last post; undo reaches no further.
  std::vector<std::pair<String, Model>> steps = {};

  bool IsDefault() const { return version.empty(); }
};

// Sends actions to the running program and makes the same changes in the models. Rows to act on
// are drawn from the models, so a model that is wrong once also misleads the steps after it.
class VersionModel : public ::testing::TestWithParam<int> {
 protected:
  void SetUp() override {
    const auto versioned = [](const char* name) {
      return Class(name).Integer("a").Integer("b").Integer("whole").History(Registration::BranchVersioned);
    };
    // Streets come first, as the requests use kStreet and kHouse, 0 and 1, as layer ids.
    const auto streets = m_data.Create(versioned("streets").Points(25832)), houses = m_data.Create(versioned("houses"));
    m_data.Relate("street_houses", streets, houses, "whole", true);
    m_data.EnableAttachments(houses);
    std::vector<String> accounts;
    for (const User& user : m_users) {
      accounts.push_back(Format(R"({"user": "%s", "tokenSha256": "%s"})", user.name, Sha256Hex(user.name)));
    }
    WriteWholeFile(m_configuration, Format(R"({"workers": 2, "accounts": [%s], "services": [{"map": "test.gpkg"}]})",
                                           Join(accounts, ",")));
    Start();
    for (int i = 0; i < 10; ++i) AddRow(Default());
    for (User& user : std::span(m_users).subspan(1)) {
      const HttpResult made = Manage(user, "/create", {{"versionName", "work"}});
      // Both branches ask for the same name, so the one to send later is taken from the answer.
      user.version = made.At("versionInfo/versionName");
      user.address = "/versions/" + made.At("versionInfo/versionGuid").substr(1, 36) + "/";
      user.model = Default().model;
      user.model.known = user.model.rows;
      Succeeding(InSession(user, "startReading"));
      StartEditing(user);
    }
  }

  void Start() {
    m_program.emplace(std::vector<String>{m_configuration});
    m_features = m_program->Service("test");
    m_versions = m_program->Service("test", "VersionManagementServer");
  }

  User& Default() { return m_users[0]; }
  int Below(size_t count) { return static_cast<int>(m_random() % count); }

  // A refused edit can come with status 200 and say so in the body. Throwing ends the test at
  // once, before model and server drift apart.
  static HttpResult Succeeding(HttpResult answer) {
    if (answer.status != 200 || answer.body.find(R"("success":false)") != String::npos)
      throw std::runtime_error(answer.body);
    return answer;
  }

  static Parameters From(const User& user, Parameters form) {
    form.insert(form.end(), {{"token", user.name},
                             {"sessionId", user.session},
                             {"gdbVersion", user.version},
                             {"returnEditMoment", "true"}});
    return form;
  }

  HttpResult Manage(const User& user, const String& path, const Parameters& form) {
    return m_versions.Post(path, From(user, form));
  }
  HttpResult InSession(const User& user, const char* operation, const Parameters& form = {}) {
    return Manage(user, user.address + operation, form);
  }
  HttpResult Use(const User& user, int layer, const char* operation, const Parameters& form) {
    return Succeeding(m_features.Post(Format("/%d/%s", layer, operation), From(user, form)));
  }

  // Copies the model, so it has to be called after the model has taken in the change that belongs
  // to the moment.
  void Remember(User& user, const String& moment) { user.steps.emplace_back(moment, user.model); }

  void StartEditing(User& user) {
    user.steps.clear();
    Remember(user, Succeeding(InSession(user, "startEditing")).At("moment"));
  }

  // 0 when the user sees none.
  int64_t AnyId(const User& user, int kind) {
    std::vector<int64_t> ids;
    for (const auto& [key, record] : user.model.rows) {
      if (key.first == kind) ids.push_back(key.second);
    }
    return ids.empty() ? 0 : ids[Below(ids.size())];
  }

  void AddRow(User& user) {
    // From two rows on, a quarter are streets, half houses and a quarter files. The loop steps
    // down while no whole exists: without any house, a file becomes a house.
    int kind = user.model.rows.size() < 2 ? kStreet : std::array{kStreet, kHouse, kHouse, kFile}[Below(4)];
    while (kind != kStreet && AnyId(user, kind - 1) == 0) --kind;
    Record record{Below(3), Below(3), AnyId(user, kind - 1)};
    if (kind == kFile) {
      record[0] = record[1] = 0;
      const HttpResult added =
          Succeeding(m_features.PostFile(Format("/%d/%d/addAttachment", int{kHouse}, record[kWhole]),
                                         {"attachment", "note.txt", "text/plain", "x"}, From(user, {})));
      user.model.Write({kind, LeadingInteger(added.At("addAttachmentResult/objectId"))}, record, user.IsDefault());
      return Remember(user, added.At("editMoment"));
    }
    const String place =
        kind == kStreet
            ? Format(R"(, "geometry": {"type": "Point", "coordinates": [%d.123, 5900000]})", 500000 + Below(99))
            : "";
    const String row =
        Format(R"([{"attributes": {"a": %d, "b": %d, "whole": %d}%s}])", record[0], record[1], record[kWhole], place);
    const HttpResult added = Use(user, kind, "applyEdits", {{"adds", row}});
    user.model.Write({kind, LeadingInteger(added.At("addResults/0/objectId"))}, record, user.IsDefault());
    Remember(user, added.At("editMoment"));
  }

  // As a form of a web client does that somebody has only looked at.
  void SaveAsItWas(User& user) {
    const int kind = Below(2);
    const Key key{kind, AnyId(user, kind)};
    if (key.second == 0) return;
    // The point of a street goes to another projection and back and may return slightly rounded.
    // The model holds the row for unchanged, so a server that took the rounding for an edit would
    // report conflicts that are not expected.
    const String features =
        Use(user, kind, "query", {{"objectIds", std::to_string(key.second)}, {"outFields", "*"}, {"outSR", "3857"}})
            .At("features");
    const String sent = Replace(features, R"("geometry":{)", R"("geometry":{"spatialReference":3857,)");
    const HttpResult saved = Use(user, kind, "applyEdits", {{"updates", sent}});
    user.model.Write(key, user.model.rows[key], user.IsDefault());
    Remember(user, saved.At("editMoment"));
  }

  void EditRow(User& user) {
    if (Below(4) == 0) return SaveAsItWas(user);
    const int kind = Below(2);
    const Key key{kind, AnyId(user, kind)};
    if (key.second == 0 || user.model.rows.size() < 8 || Below(4) == 0) return AddRow(user);
    Parameters form = {{"deletes", Format("[%d]", key.second)}};
    std::optional<Record> record;
    if (Below(4) > 0) {
      record = user.model.rows[key];
      // A house has a third column to change, its street. The street drawn may be the old one, and
      // then nothing is sent; the other values go round, 2 to 0, and always change.
      const size_t column = Below(kind == kHouse ? 3 : 2);
      (*record)[column] = column == kWhole ? AnyId(user, kStreet) : ((*record)[column] + 1) % 3;
      if (record == user.model.rows[key]) return;
      form = {{"updates", Format(R"([{"attributes": {"object_id": %d, "%s": %d}}])", key.second,
                                 std::array{"a", "b", "whole"}[column], (*record)[column])}};
    }
    user.model.Write(key, record, user.IsDefault());
    user.model.DeleteOrphans(user.IsDefault());
    Remember(user, Use(user, kind, "applyEdits", form).At("editMoment"));
  }

  void ExpectConflicts(User& user, const Conflicts& expected) {
    const HttpResult answer = Succeeding(InSession(user, "conflicts"));
    Conflicts found;
    for (int i = 0; answer.At(Format("conflicts/%d", i)) != "absent"; ++i) {
      const auto layer = static_cast<int>(LeadingInteger(answer.At(Format("conflicts/%d/layerId", i))));
      for (const char* category : {"updateUpdate", "updateDelete", "deleteUpdate"}) {
        // A row that the branch deleted is read from the state of DEFAULT, the others from that of
        // the branch. A negative layer id stands for attachments.
        const char* state = category[0] == 'u' ? "branchVersion" : "defaultVersion";
        for (int row = 0; answer.At(Format("conflicts/%d/%sConflicts/%d", i, category, row)) != "absent"; ++row) {
          const String id = answer.At(Format("conflicts/%d/%sConflicts/%d/%s/attributes/%s", i, category, row, state,
                                             layer < 0 ? "attachment_id" : "object_id"));
          if (id != "absent") found[{layer < 0 ? kFile : layer, LeadingInteger(id)}] = category;
        }
      }
    }
    EXPECT_EQ(found, expected);
  }

  void Reconcile(User& user) {
    const bool byColumn = Below(2), aborts = Below(4) == 0;
    Conflicts conflicts;
    // Worked out before the request and kept aside, as an abort must leave the branch as it was.
    Model next = Reconciled(user.model, Default().model, byColumn, &conflicts);
    const HttpResult answer = Succeeding(InSession(user, "reconcile",
                                                   {{"conflictDetection", byColumn ? "byAttribute" : "byObject"},
                                                    {"abortIfConflicts", aborts ? "true" : "false"}}));
    ASSERT_EQ(answer.At("hasConflicts"), conflicts.empty() ? "false" : "true");
    if (aborts && !conflicts.empty()) return;
    user.model = std::move(next);
    Remember(user, answer.At("moment"));
    ExpectConflicts(user, conflicts);
    if (Below(2)) Post(user, false);
  }

  // Some of the user's changes in one layer; gives them as the parameter "rows".
  String ChooseRows(const User& user, std::set<Key>* chosen) {
    const int kind = Below(2);
    // No row gets this id in 200 steps. The server has to cope with ids that are no changes, and
    // the list is never empty.
    std::vector<String> ids = {"999999"};
    for (const Key& key : user.model.own) {
      if (key.first == kind && Below(3) > 0) chosen->insert(key), ids.push_back(std::to_string(key.second));
    }
    return Format(R"([{"layerId": %d, "objectIds": [%s]}])", kind, Join(ids, ","));
  }

  void Post(User& user, bool onlySome) {
    // Rows saved as they were are no changes and must not make the post count as unreconciled.
    user.model.ForgetUnchanged();
    std::set<Key> chosen = onlySome ? std::set<Key>() : user.model.own;
    const String rows = onlySome ? ChooseRows(user, &chosen) : "";
    for (const Key& key : user.model.own) {
      // ChooseRows picks no files, so they go with their house; last also knows the house of a
      // deleted file.
      if (key.first == kFile && chosen.contains(WholeOf({key, user.model.last[key]}))) chosen.insert(key);
    }
    Model mine = user.model, theirs = Default().model;
    bool isUnseen = false;
    for (const Key& key : chosen) {
      // DEFAULT changed this row after the branch last took it in, and posting would overwrite
      // that, so a refusal is expected.
      isUnseen |= Find(mine.known, key) != Find(theirs.rows, key);
      const std::optional<Record> record = Find(mine.rows, key);
      if (record || theirs.rows.contains(key)) theirs.Write(key, record, true);
      // Branch and DEFAULT now agree on this row, so the next reconcile compares from here. Rows
      // that were not chosen stay changes.
      record ? void(mine.known[key] = *record) : void(mine.known.erase(key));
      mine.own.erase(key);
    }
    const HttpResult answer = InSession(user, "post", {{"rows", rows}});
    // A post must also fail if it would leave a part alone in DEFAULT, such as a new house without
    // its new street. The changed copies are then dropped.
    if (isUnseen || !Orphans(theirs.rows).empty()) {
      const HRESULT result = ResultOf(static_cast<int32_t>(LeadingInteger(answer.At("error/extendedCode"))));
      EXPECT_TRUE(result == E_NOT_RECONCILED || (result == E_INVALIDARG && onlySome && !isUnseen)) << answer.body;
      return;
    }
    user.model = std::move(mine);
    Default().model = std::move(theirs);
    user.steps.clear();
    Remember(user, Succeeding(answer).At("moment"));
  }

  void Restore(User& user) {
    std::set<Key> chosen;
    const HttpResult answer = Succeeding(InSession(user, "restoreRows", {{"rows", ChooseRows(user, &chosen)}}));
    for (const Key& key : chosen) user.model.Restore(key);
    // Restoring a street that the branch added removes it, and its houses go with it.
    user.model.DeleteOrphans(false);
    Remember(user, answer.At("moment"));
  }

  void Undo(User& user) {
    // Takes back 0 to 3 steps and keeps at least the first: of 5 steps, a draw of 2 leaves 3, and
    // the third is the state to return to. The list must not be empty, which StartEditing and Post
    // ensure.
    user.steps.resize(user.steps.size() - Below(std::min<size_t>(user.steps.size(), 4)));
    user.model = user.steps.back().second;
    Succeeding(InSession(user, "deleteForwardEdits", {{"moment", user.steps.back().first}}));
  }

  void StopAndStartEditing(User& user) {
    const bool saves = Below(2);
    Succeeding(InSession(user, "stopEditing", {{"saveEdits", saves ? "true" : "false"}}));
    if (!saves) user.model = user.steps.front().second;
    StartEditing(user);
  }

  void Act(User& user) {
    // Counted before the action runs, whoever acts, so deletions of one action share a number and
    // those of different actions differ.
    ++Default().model.edits;
    // DEFAULT is only edited. Of 20 draws a branch edits on 10, reconciles on 3, posts on 3 (13
    // whole, 14 and 15 in part), restores on 2, and undoes or stops editing on one each.
    const int choice = user.IsDefault() ? 0 : Below(20);
    if (choice < 10) return EditRow(user);
    if (choice < 13) return Reconcile(user);
    if (choice < 16) return Post(user, choice > 13);
    if (choice < 18) return Restore(user);
    return choice < 19 ? Undo(user) : StopAndStartEditing(user);
  }

  // Attachments are read from the file, where one without its house shows too.
  Content Read(const User& user) {
    Content rows;
    for (const int kind : {kStreet, kHouse}) {
      const auto features = *Member<ComPtr<IJSONArray>>(
          Use(user, kind, "query", {{"where", "1=1"}, {"outFields", "*"}}).Json(), "features");
      ComPtr<IJSONObject> feature;
      for (int32_t i = 0; features->Get(i, &feature); ++i) {
        const auto value = [&](const char* name) {
          return *Member<int64_t>(*Member<ComPtr<IJSONObject>>(feature, "attributes"), name);
        };
        rows[{kind, value("object_id")}] = {value("a"), value("b"), value("whole")};
      }
    }
    const ComPtr<ITable> files = m_data->At({.branch = &user - m_users})->OpenTable("houses_attachments");
    for (const String& row : Rows(files, "attachment_id, parent_object_id")) {
      rows[{kFile, LeadingInteger(row)}] = {0, 0, LeadingInteger(SplitOnce(row, '|').second)};
    }
    return rows;
  }

  // Declared before the program, so it is destroyed after it.
  TestGeodatabase m_data;
  String m_configuration = m_data.Folder() / "host.json";
  std::optional<RunningProgram> m_program;
  HttpClient m_features, m_versions;
  // Their places are the ids of their versions.
  User m_users[3] = {{"dora"}, {"ann"}, {"bob"}};
  std::mt19937 m_random{Seed(GetParam())};
};

// Each step checks the user who acted and one drawn at random, since a post changes DEFAULT too
// and other versions must stay as they were.
TEST_P(VersionModel, LosesNoUpdateAndLeavesNoPartWithoutItsWhole) {
  for (int step = 1; step <= 200 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    User& user = m_users[Below(std::size(m_users))];
    Act(user);
    if (step % 40 == 0) {
      // The program gets no chance to finish up. Edits, sessions and the moments for undo must
      // outlast this, because the test does not open them again.
      m_program->Stop(SIGKILL);
      Start();
    }
    for (const User* seen : {&user, &m_users[Below(std::size(m_users))]}) {
      const Content rows = Read(*seen);
      EXPECT_EQ(rows, seen->model.rows) << seen->name;
      EXPECT_THAT(Orphans(rows), ::testing::IsEmpty()) << seen->name;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, VersionModel, ::testing::Values(1, 18));

}  // namespace
}  // namespace kelvo::test
