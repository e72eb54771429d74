// Field workers and an editor at the server edit at random, while answers get lost, requests are repeated, the server
// is killed, and its map leaves out tables, fields and rows for a time. In the end every copy equals the server, and
// every edit stands once. A backup that is put back takes edits away; then those who had them have been told.

#include <gmock/gmock.h>

#include <future>
#include <random>
#include <set>
#include <thread>

#include "base/caller.h"
#include "geodatabase/attachments.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "support/field_copy.h"
#include "support/running_program.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

// Rounds of random edits run over three offline copies and one served file, while a model in
// memory records what must come out. In a round four edits are made, one worker synchronises with
// a possible mishap, and now and then the map changes, a version is posted or a listener asks for
// changes. The model, the copies and the server share one counter and one random sequence. After
// the last round the whole map is published, all workers synchronise twice, and tables, model and
// listener are compared. The editor is actor 3, one past the last worker, so actor n owns column
// by&lt;n>.
constexpr int kWorkers = 3, kEditor = kWorkers, kRounds = 45;

struct Setting {
  const char* name;
  Registration history;
  const char* model;
  bool hasOwnVersions = false;
  bool putsBackupBack = false;
};

// GoogleTest finds this by argument lookup and prints the name in a failure, not the bytes of the
// struct.
void PrintTo(const Setting& setting, std::ostream* out) { *out << setting.name; }

// Each of the four has a column of the wells to itself, whose last value must stand. All write "note".
class Convergence : public ::testing::TestWithParam<Setting> {
 protected:
  Convergence() {
    const Registration history = GetParam().history;
    const auto wells = m_data.Create(
        Class("wells").Points().Integer("by0").Integer("by1").Integer("by2").Integer("by3").Text("note").History(
            history));
    const auto readings =
        m_data.Create(Class("readings").Add("well", FieldType::GUID).Integer("level").History(history));
    m_data.Relate("well_readings", wells, readings, "well", true);
    m_data.EnableAttachments(wells);
    // Ids and written values come from the same counter, so no two edits write the same value. The
    // first six wells take 1 to 6, and the first random edit gets 7.
    while (m_lastId < 6) {
      Insert(wells, {{"global_id", Id(++m_lastId)}});
      m_wells[Id(m_lastId)];
    }
    WriteWholeFile(
        m_host,
        Format(R"({"state": "state", "services": [{"name": "field", "map": "office.map.json", "extensions": {"Orvane": {
        "capabilities": "Query,Create,Update,Delete,Editing,Uploads,Sync", "properties": {"syncBranchVersionCreationRule": "%s"}}}}]})",
               GetParam().hasOwnVersions ? "versionPerDownloadedMap" : "none"));
    // The order matters: this writes the map and starts the program with the host file just
    // written, and taking copies and listening need a program that answers.
    Publish(true);
    for (int worker = 0; worker < kWorkers; ++worker) m_copies.push_back(TakeOffline());
    HearAll();
  }

  // The server makes a replica, and its file becomes the worker's copy. All rows are asked for
  // because the square ends at 9 while edits put points at x = value, which passes 9 from the
  // fourth edit on.
  std::unique_ptr<FieldCopy> TakeOffline() {
    return std::make_unique<FieldCopy>(Fetch(Client().Post(
        "/createReplica", {{"layers", "0,1"},
                           {"syncModel", GetParam().model},
                           {"geometry", "0,0,9,9"},
                           {"returnAttachments", "true"},
                           {"layerQueries", R"({"0": {"queryOption": "all"}, "1": {"queryOption": "all"}})"}})));
  }

  // Each start gets the same state folder, so a restarted program finds what the one before it
  // left there.
  void Start() { m_program.emplace(std::vector<String>{m_host, "--state", m_data.Folder() / "state"}); }

  // Unless the map is to be whole, it lacks a table or hides some fields or rows.
  void Publish(bool whole) {
    // Of the four outcomes 0 leaves out the wells, 1 leaves out the readings, and 2 and 3 keep
    // both.
    const int left = whole ? 3 : Below(4);
    m_showsWells = left != 0;
    // In a partial map a field stays visible two times out of three. by1 and by2 are not passed
    // through here, as the listener reads them and its rows must stay comparable.
    const auto hide = [&](const char* field) {
      return Format(R"({"name": "%s", "visible": %s})", field, whole || Below(3) > 0 ? "true" : "false");
    };
    // Half of the partial maps show just the wells that worker 1 has not written to, so a well can
    // drop out of the layer through an edit.
    const String definition = whole || Below(2) ? "" : "by1 IS NULL";
    // The exchange stores the new definition and yields the old one. The flag stays set even if a
    // later map goes back to the earlier definition, until the listener reads everything again.
    m_showsOtherRows |= definition != std::exchange(m_definition, definition);
    const String wells = Format(R"({"id": 0, "source": "wells", "definition": "%s", "fields": [%s, %s, %s]})",
                                definition, hide("by0"), hide("by3"), hide("note"));
    const String readings = Format(R"({"id": 1, "source": "readings", "fields": [%s]})", hide("level"));
    // The program is gone before its map is rewritten and comes back afterwards, so it does not
    // run across the change.
    m_program.reset();
    WriteWholeFile(
        m_data.Folder() / "office.map.json",
        Format(R"({"kelvoMap": 1, "database": "test.gpkg", "spatialReference": 3857, "layers": [%s], "tables": [%s]})",
               left == 0 ? "" : wells, left == 1 ? "" : readings));
    Start();
  }
  HttpClient Client() const { return m_program->Service("field"); }
  // Gives 0 to limit - 1; the limit must be positive, or the remainder divides by zero. Each call
  // advances the shared generator, so one call more or less changes all choices after it for the
  // same seed.
  int Below(int limit) { return static_cast<int>(m_random() % static_cast<unsigned>(limit)); }

  // Empty when the answer has no file.
  path Fetch(const HttpResult& answer) {
    // A refusal becomes an exception, so one that the caller has not dealt with beforehand fails
    // the test.
    if (answer.status != 200) throw std::runtime_error(answer.body);
    if (answer.At("URL").empty()) return {};
    // A fresh number for every download keeps a repeated answer from overwriting the file of the
    // first.
    const path file = m_data.Folder() / Format("fetched%d", ++m_fetches);
    WriteWholeFile(file, HttpClient().Get(answer.At("URL")).body);
    return file;
  }

  // The editor writes straight into the served file, as another program would.
  void Run(int actor, std::string_view sql) { actor == kEditor ? void(m_data.Sql(sql)) : m_copies[actor]->Run(sql); }
  // An actor sees what his own side holds: the editor the served file, a worker his copy with
  // edits the server may not have yet.
  std::vector<String> Read(int actor, std::string_view sql) const {
    return actor == kEditor ? m_data.Sql(sql) : m_copies[actor]->Rows(sql);
  }

  // Makes one random change on the actor's side and notes in the model what must come of it. Of
  // twelve choices, 0 to 2 insert a well, 3 to 7 update one, 8 adds a reading, 9 an attachment, 10
  // changes readings, and 11 deletes.
  void Edit(int actor) {
    const std::vector<String> seen = Read(actor, "SELECT global_id FROM wells ORDER BY 1");
    // Without any well to pick, the choice is forced to an insert; this also keeps Below from
    // getting a limit of zero further down.
    const int choice = seen.empty() ? 0 : Below(12), value = ++m_lastId;
    const String well = choice < 3 ? Id(value) : seen[Below(static_cast<int>(seen.size()))];
    Well& model = m_wells[well];
    // The statements pick their arguments by number. For actor 3 and value 21 an update sets by3 =
    // 21 and note = 'n21' and, 21 being odd, moves the well to (21, 3); with 20 the shape would
    // stay.
    const auto run = [&](const char* sql) {
      Run(actor,
          Format(sql, QuoteText(well), value, actor, Quoted(value), ShapeLiteral(Point(value, actor), kTestReference)));
    };
    if (choice < 3) {
      run("INSERT INTO wells(global_id, by%3, shape) VALUES(%1, %2, %5)");
    } else if (choice < 8) {
      run("UPDATE wells SET by%3 = %2, note = 'n%2', shape = CASE WHEN %2 & 1 THEN %5 ELSE shape END WHERE global_id = "
          "%1");
    } else if (choice == 8) {
      run("INSERT INTO readings(global_id, well, level) VALUES(%4, %1, %2)");
      model.parts.insert(Id(value));
    } else if (choice == 9) {
      run("INSERT INTO wells_attachments(global_id, parent_global_id, name, data) VALUES(%4, %1, 'f%2', "
          "randomblob(9))");
      model.parts.insert(Id(value));
    } else if (choice == 10) {
      // This may touch no reading or several. The model does not follow levels; they are compared
      // between copy and server at the end.
      run("UPDATE readings SET level = %2 WHERE well = %1");
    } else {
      // A deletion is final in the model: whoever updates the well later in a copy that still has
      // it does not bring it back.
      run("DELETE FROM wells WHERE global_id = %1");
      if (actor == kEditor) run("DELETE FROM wells_attachments WHERE parent_global_id = %1");
      model.isDeleted = true;
    }
    // Inserts and updates alone write the actor's column, so the other choices leave its expected
    // value as it was.
    if (choice < 8) model.values[actor] = std::to_string(value);
  }

  // Uploads the copy's edits first and puts the resulting item id into the request. The request is
  // then a fixed set of strings, and sending it again repeats the same upload from the same
  // generation.
  Parameters RequestOf(FieldCopy& copy, const char* direction, bool reconciles) {
    const String bytes = ReadWholeFile(copy.MakeUpload());
    return {{"replicaID", copy.Id()},
            {"replicaServerGen", std::to_string(copy.Generation())},
            {"syncLayers", copy.SyncLayers()},
            {"syncDirection", direction},
            {"reconcileBranchVersion", reconciles ? "true" : "false"},
            {"editsUploadFormat", "sqlite"},
            {"editsUploadId", Client().PostFile("/uploads/upload", {"file", "up.gpkg", "", bytes}).At("item/itemID")}};
  }

  path Ask(int worker, const Parameters& request) {
    // The time taken here tells KillDuring how long a request lasts, so that its kill falls within
    // one.
    const auto start = std::chrono::steady_clock::now();
    const HttpResult answer = Client().Post("/synchronizeReplica", request);
    m_usualTime = std::chrono::steady_clock::now() - start;
    // After a backup was put back, this one refusal is expected: the worker starts over and gets
    // no file. Any other refusal goes to Fetch, which throws.
    if (answer.status == 200 || !m_hasLostEdits || answer.body.find("replaced by a backup") == String::npos)
      return Fetch(answer);
    BeginAnew(worker);
    return {};
  }

  // A client without a replica, who keeps the wells and asks what has changed.
  struct Listener {
    // The generation of layer 0 up to which the kept wells are right; the next question for
    // changes starts from it.
    String generation;
    std::map<String, String> wells;
  };

  // Reads the rows chosen by a where clause or by object ids and puts them over the kept ones. It
  // does not remove any; "absent" is what a missing path in the answer gives, and it ends the
  // loop.
  void Hear(const char* key, const String& value) {
    const HttpResult found = Client().Post("/0/query", {{key, value}, {"outFields", "object_id,by1,by2"}});
    for (int i = 0;; ++i) {
      const String row = Format("features/%d/attributes", i), id = found.At(row + "/object_id");
      if (id == "absent") break;
      m_listener.wells[id] = found.At(row);
    }
  }

  // The generation is fetched before the rows. An edit between the two would then be reported once
  // more later; the other way round it would be missed.
  void HearAll() {
    m_listener = {
        .generation =
            Client().Post("", {{"returnUpdates", "true"}}).At("changeTrackingInfo/layerServerGens/0/serverGen")};
    Hear("where", "1=1");
    m_showsOtherRows = false;
  }

  void HearChanges() {
    // Without layer 0 in the map there is nothing to ask, and the old generation is kept for a
    // later call.
    if (!m_showsWells) return;
    const HttpResult changes = Client().Post(
        "/extractChanges", {{"layers", "0"},
                            {"layerServerGens", Format(R"([{"id": 0, "serverGen": %s}])", m_listener.generation)},
                            {"returnIdsOnly", "true"},
                            {"returnInserts", "true"},
                            {"returnUpdates", "true"},
                            {"returnDeletes", "true"}});
    // The two flags permit a refusal but do not demand one. Once refused, the listener cannot go
    // on from his generation and reads everything anew.
    if (changes.status != 200) {
      EXPECT_TRUE(m_hasLostEdits || m_showsOtherRows);
      EXPECT_THAT(changes.body, testing::AnyOf(testing::HasSubstr("replaced by a backup"),
                                               testing::HasSubstr("come to show other rows")));
      return HearAll();
    }
    m_listener.generation = changes.At("layerServerGens/0/serverGen");
    // The list arrives with its brackets: "[4,7]" becomes "4,7", and "[]" becomes empty and is not
    // queried below.
    const auto idsOf = [&](const char* kind) {
      const String list = changes.At(Format("edits/0/objectIds/%s", kind));
      return list.substr(1, list.size() - 2);
    };
    for (const String& id : Split(idsOf("deletes"), ",")) m_listener.wells.erase(id);
    for (const char* kind : {"adds", "updates"}) {
      if (const String ids = idsOf(kind); !ids.empty()) Hear("objectIds", ids);
    }
  }

  // Moves the backup over the served file while the program is down. The editor is forgotten at
  // once because his edits live just in that file; a worker is forgotten when he is told.
  void PutBack(const path& backup) {
    m_program.reset();
    m_data->Seal();
    rename(backup, m_data.Path());
    Start();
    m_hasLostEdits = true;
    Forget(kEditor);
  }

  // One who was told that the server has lost what he knows.
  void BeginAnew(int worker) {
    // The map must be whole first, or the new copy would lack the tables, fields or rows hidden at
    // the moment.
    Publish(true);
    Forget(worker);
    m_copies[worker] = TakeOffline();
  }

  // From now on the server's rows count for him. His deletions may be lost too.
  void Forget(int actor) {
    // Brings the model down to what the server still holds. A part or a new well that another
    // worker has yet to send is dropped from it too, which makes the final check ask for less but
    // not for something wrong.
    const std::vector<String> parts = Parts();
    for (auto& [id, well] : m_wells) {
      const std::vector<String> stored =
          m_data.Sql(Format("SELECT by%d FROM wells WHERE global_id = %s", actor, QuoteText(id)));
      // A well that is gone, or whose deletion may have been undone by the backup, is no longer
      // judged. The &= keeps it so for good.
      well.isKnown &= !stored.empty() && !well.isDeleted;
      if (!stored.empty()) well.values[actor] = stored[0];
      std::erase_if(well.parts, [&](const String& part) { return std::ranges::count(parts, part) == 0; });
    }
  }

  std::vector<String> Parts() const {
    return m_data.Sql("SELECT global_id FROM readings UNION ALL SELECT global_id FROM wells_attachments");
  }

  // Sends the request from a second thread and kills the program 0 to 99 percent into the last
  // measured time: with 40 ms and a draw of 25, after 10 ms. The wait comes before returning since
  // the thread holds a reference to the request.
  void KillDuring(const Parameters& request) {
    auto answer = std::async(std::launch::async,
                             [&, client = Client()]() mutable { client.Post("/synchronizeReplica", request); });
    std::this_thread::sleep_for(m_usualTime * Below(100) / 100);
    m_program->Stop(SIGKILL);
    answer.wait();
    Start();
  }

  // False when the copy has learnt from it that the server has lost what it knows.
  bool Apply(int worker, const path& download) {
    try {
      m_copies[worker]->Apply(download);
      return true;
    } catch (const HResultError& refusal) {
      // The copy itself may refuse a download after a backup. Anything else is thrown on and fails
      // the test.
      if (!m_hasLostEdits || String(refusal.what()).find("replaced by a backup") == String::npos) throw;
      BeginAnew(worker);
      return false;
    }
  }

  // Mishap 0 kills the server, 1 and 2 lose the answer, 3 repeats the request after an edit by the
  // editor, 4 applies the download twice, and 5 to 7 go well.
  void SynchroniseWithMishaps(int worker) {
    constexpr const char* kDirections[] = {"upload", "download", "bidirectional", "bidirectional"};
    const char* const direction = kDirections[Below(4)];
    // Kept to notice that Ask has replaced the copy. The new copy is made before the old one is
    // freed, so the addresses differ.
    const FieldCopy* const copy = m_copies[worker].get();
    const Parameters request = RequestOf(*m_copies[worker], direction, Below(2));
    const int mishap = Below(8);
    if (mishap == 0) return KillDuring(request);
    path download = Ask(worker, request);
    const bool hasBegunAnew = m_copies[worker].get() != copy;
    // With the answer lost, the server may have taken edits that the copy still holds as unsent.
    // They go up again next time and must still stand once.
    if (mishap <= 2 || hasBegunAnew) return;
    if (mishap == 3) {
      Edit(kEditor);
      download = Ask(worker, request);
    }
    // These edits come after the upload was made, so applying the download must not wipe them out.
    for (int edits = Below(3); edits > 0; --edits) Edit(worker);
    if (!download.empty() && Apply(worker, download) && mishap == 4) Apply(worker, download);
  }

  void Synchronise(int worker) {
    const path download = Ask(worker, RequestOf(*m_copies[worker], "bidirectional", true));
    if (!download.empty()) Apply(worker, download);
  }

  // Carries a worker's own version into the default one, reconciling before posting. The version's
  // name is read from his copy.
  void Post(int worker) {
    if (!GetParam().hasOwnVersions) return;
    SetCaller({.isOwner = true});
    const ComPtr<IWorkspace> data = m_data.Connect();
    const ComPtr<IVersion> version =
        query<IVersion>(data)->FindVersion(m_copies[worker]->Value("SELECT version FROM kelvo_replica"));
    EditGuard edit(query<IWorkspace>(version));
    edit.Start();
    version->Reconcile(kDefaultVersionName, false, true);
    version->Post(kDefaultVersionName);
    edit.Commit();
    SetCaller({});
  }

  void CheckAgainstModel() const {
    const std::vector<String> parts = Parts();
    for (const auto& [id, well] : m_wells) {
      if (!well.isKnown) continue;
      const std::vector<String> stored =
          m_data.Sql("SELECT by0, by1, by2, by3 FROM wells WHERE global_id = " + QuoteText(id));
      // In a conflict of versions an update brings a deleted row back.
      if (well.isDeleted && GetParam().hasOwnVersions) continue;
      // The expected row is the four last values joined, such as "12|null|null|40". A deleted well
      // must give no row, and a well stored twice gives two and fails.
      EXPECT_EQ(stored, well.isDeleted ? std::vector<String>() : std::vector{Join(well.values, "|")}) << id;
      if (well.isDeleted) continue;
      EXPECT_THAT(parts, testing::IsSupersetOf(well.parts)) << id;
    }
  }

  struct Well {
    // One value per actor, the editor's last; "null" is how a column reads that nobody has
    // written.
    std::vector<String> values = std::vector<String>(kWorkers + 1, "null");
    std::set<String> parts;
    bool isDeleted = false;
    bool isKnown = true;
  };

  // Declared first because the host path is built from its folder, and destroyed last, after the
  // copies and the program that use it.
  TestGeodatabase m_data;
  const path m_host = m_data.Folder() / "host.json";
  std::optional<RunningProgram> m_program;
  std::vector<std::unique_ptr<FieldCopy>> m_copies;
  std::map<String, Well> m_wells;
  std::mt19937 m_random{Seed(1)};
  std::chrono::steady_clock::duration m_usualTime{};
  int m_lastId = 0, m_fetches = 0;
  bool m_hasLostEdits = false, m_showsWells = true, m_showsOtherRows = false;
  String m_definition;
  Listener m_listener;
};

TEST_P(Convergence, EveryCopyEndsLikeTheServerAndEveryEditStandsOnce) {
  const path backup = m_data.Folder() / "backup.gpkg";
  // Soon enough that not all workers have synchronised in between.
  const int backedUp = GetParam().putsBackupBack ? kRounds / 3 : -1, putBack = backedUp + 1 + Below(6);
  for (int round = 0; round < kRounds; ++round) {
    if (round == backedUp) m_data.Sql("VACUUM INTO " + QuoteText(backup.native()));
    // With 45 rounds the backup is made in round 15 and put back in one of rounds 16 to 21.
    // Without a backup putBack is 0 to 5, a round that does come, hence the second condition.
    if (round == putBack && backedUp > 0) PutBack(backup);
    if (Below(8) == 0) Publish(Below(2));
    for (int edits = 0; edits < 4; ++edits) Edit(Below(kWorkers + 1));
    SynchroniseWithMishaps(Below(kWorkers));
    if (Below(4) == 0) Post(Below(kWorkers));
    if (Below(6) == 0) HearChanges();
  }
  Publish(true);
  for (int worker = 0; worker < kWorkers; ++worker) {
    Synchronise(worker);
    Post(worker);
  }
  // A second pass is needed: worker 0 synchronised before the edits of workers 1 and 2 had
  // arrived.
  for (int worker = 0; worker < kWorkers; ++worker) {
    Synchronise(worker);
    for (const char* sql : {"SELECT global_id, by0, by1, by2, by3, note, hex(shape) FROM wells ORDER BY 1",
                            "SELECT global_id, well, level FROM readings ORDER BY 1",
                            "SELECT global_id, parent_global_id, name, hex(data) FROM wells_attachments ORDER BY 1"}) {
      EXPECT_EQ(Read(worker, sql), Read(kEditor, sql)) << "worker " << worker;
    }
    // No logged change may be left, or the copy would still hold something as unsent.
    EXPECT_THAT(Read(worker, "SELECT * FROM kelvo_change"), testing::IsEmpty());
  }
  CheckAgainstModel();
  // What the listener pieced together from changes must equal what a full reading gives now, so
  // his wells are set aside before HearAll replaces them.
  HearChanges();
  const auto heard = std::exchange(m_listener.wells, {});
  HearAll();
  EXPECT_EQ(heard, m_listener.wells);
}

INSTANTIATE_TEST_SUITE_P(
    , Convergence,
    ::testing::Values(Setting{"PerReplica", Registration::BranchVersioned, "perReplica"},
                      Setting{"PerLayer", Registration::ArchivingOnly, "perLayer"},
                      Setting{"OwnVersions", Registration::BranchVersioned, "perReplica", true},
                      Setting{"PerReplicaAndABackup", Registration::BranchVersioned, "perReplica", false, true},
                      Setting{"PerLayerAndABackup", Registration::ArchivingOnly, "perLayer", false, true}),
    [](const auto& test) { return test.param.name; });

}  // namespace
}  // namespace kelvo::test
