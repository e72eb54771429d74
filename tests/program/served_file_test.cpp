// What other programs, the system and foreign pages do to a server that runs.

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <future>

#include "base/deadline.h"
#include "base/hash.h"
#include "base/sqlite.h"
#include "program/outside.h"
#include "program/small_disk.h"
#include "support/gdal.h"
#include "support/running_program.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class ServedFileTest : public ::testing::Test {
 protected:
  ServedFileTest() {
    Insert(data.Create(Class("notes").Text("text")), {{"text", "first"}});
    file = UnopenedCopy(data, "diary.gpkg");
  }

  static HttpResult Add(HttpClient& client, int rows = 1, size_t letters = 1) {
    const String row = Format(R"({"attributes": {"text": "%s"}})", String(letters, 'x'));
    return client.Post("/0/addFeatures", {{"features", "[" + Join(std::vector<String>(rows, row), ",") + "]"}});
  }
  static String Count(HttpClient& client) {
    return client.Get("/0/query", {{"where", "text <> ''"}, {"returnCountOnly", "true"}}).At("count");
  }
  static std::vector<String> Judge(const String& judged) {
    return Spatialite(judged, "PRAGMA integrity_check; SELECT count(*) FROM notes");
  }

  TestGeodatabase data;
  String file;
};

TEST_F(ServedFileTest, ABackupThatIsMovedOverItStaysWhole) {
  enum class Next { Stop, Wait, Edit };
  for (const Next next : {Next::Stop, Next::Wait, Next::Edit}) {
    const String served = UnopenedCopy(data, Format("%d.gpkg", next)), old = served + ".old";
    const String backup = served + ".backup";
    Spatialite(served, Format("VACUUM INTO '%s'", backup));
    RunningProgram program({served});
    HttpClient client = program.Service(Format("%d", next));
    ASSERT_EQ(Add(client, 200, 500).status, 200);
    std::filesystem::rename(served, old);
    std::filesystem::rename(backup, served);

    if (next == Next::Edit) {
      EXPECT_EQ(Add(client).At("addResults/0/objectId"), "2");
    } else if (next == Next::Wait) {
      for (int i = 0; i < 3000 && std::filesystem::exists(served + "-wal"); ++i) usleep(10'000);
      EXPECT_THAT(Judge(served), ElementsAre("ok", "1"));
    }
    EXPECT_EQ(program.Stop(), 0);
    EXPECT_THAT(Judge(served), ElementsAre("ok", next == Next::Edit ? "2" : "1"));
    EXPECT_THAT(Judge(old), ElementsAre("ok", "201")) << "The file that was put aside keeps its edits.";
  }
}

TEST_F(ServedFileTest, ADamagedFileIsCalledSoAndNotMixedWithTheLogBesideIt) {
  {
    RunningProgram program({file});
    HttpClient client = program.Service("diary");
    ASSERT_EQ(Add(client).status, 200);
    program.Stop(SIGKILL);
  }
  const auto sizes = [&] {
    return std::pair(std::filesystem::file_size(file), std::filesystem::file_size(file + "-wal"));
  };
  std::filesystem::resize_file(file, 10'000);
  const auto before = sizes();
  RunningProgram program({file});
  EXPECT_EQ(program.Stop(), 1);
  EXPECT_THAT(program.Log(), HasSubstr("The file is damaged, or the log beside it (-wal) is that of another file"));
  EXPECT_EQ(sizes(), before);
}

TEST_F(ServedFileTest, EditsAreRefusedAndNoneIsLostWhenSomebodyDeletesTheLog) {
  const auto judge = [&](std::initializer_list<const char*> deleted) {
    const String served = UnopenedCopy(data, Format("%s.gpkg", deleted.size()));
    RunningProgram program({served});
    HttpClient client = program.Service(std::to_string(deleted.size()));
    int rows = 1 + (Add(client).status == 200);
    for (const char* log : deleted) std::filesystem::remove(served + log);
    for (int i = 0; i < 8; ++i) {
      rows += Add(client).status == 200;
      // A job is another process, which would begin a log of its own.
      const HttpResult job = client.Post(
          "/applyEdits", {{"edits", R"([{"id": 0, "adds": [{"attributes": {"text": "job"}}]}])"}, {"async", "true"}});
      if (job.status == 200) rows += AwaitJob(job.At("statusUrl")).At("status") == "Completed";
    }
    EXPECT_EQ(program.Stop(), 0);
    EXPECT_THAT(program.Log(), HasSubstr("was deleted while it was in use. Restart the server."));
    EXPECT_THAT(Judge(served), ElementsAre("ok", std::to_string(rows)));
  };
  judge({"-wal"});
  judge({"-wal", "-shm"});
}

TEST_F(ServedFileTest, AClosedTerminalEndsTheServerInOrderUnlessNohupKeepsIt) {
  {
    // The test may run under nohup itself.
    RunningProgram program({file}, {"/usr/bin/env", "--default-signal=HUP"});
    HttpClient client = program.Service("diary");
    ASSERT_EQ(Add(client).status, 200);
    EXPECT_EQ(program.Stop(SIGHUP), 0);
    EXPECT_FALSE(std::filesystem::exists(file + "-wal"));
  }
  RunningProgram kept({file}, {"/usr/bin/nohup"});
  kill(kept.ProcessId(), SIGHUP);
  usleep(200'000);
  HttpClient client = kept.Service("diary");
  EXPECT_EQ(Add(client).status, 200);
  EXPECT_EQ(kept.Stop(), 0);
}

TEST_F(ServedFileTest, FollowersAreToldOfABackupThatComesBackElsewhere) {
  Insert(data.Create(Class("places").Text("text").History(Registration::ArchivingOnly)), {{"text", "kept"}});
  const auto path = [&](const char* name) { return (data.Folder() / name).native(); };
  const auto ask = [](HttpClient& client, const String& generation) {
    return client.Get("/extractChanges",
                      {{"layers", "[1]"}, {"serverGens", Format("[%s]", generation)}, {"returnIdsOnly", "true"}});
  };
  const String first = UnopenedCopy(data, "first.gpkg"), backup = path("backup.gpkg");
  String told;
  {
    const RunningProgram program({"--state", path("state"), first});
    HttpClient client = program.Service("first");
    told = client.Get("/", {{"returnUpdates", "true"}}).At("changeTrackingInfo/layerServerGens/1/serverGen");
    Spatialite(first, Format("VACUUM INTO '%s'", backup));
  }
  String newest = told;
  const struct {
    const char *state, *name;
    bool isBackup, isBackedUp = false;
  } ways[] = {{"state", "first", true},       {"new machine", "first", true}, {"new machine", "second", true},
              {"new machine", "third", true}, {"state", "third", false},      {"newer machine", "last", false, true},
              {"state", "third", true}};
  String served = first;
  for (const auto& [state, name, isBackup, isBackedUp] : ways) {
    SCOPED_TRACE(Format("%s, %s", state, name));
    const String file = path(name) + ".gpkg";
    if (isBackup) {
      std::filesystem::copy_file(backup, file, std::filesystem::copy_options::overwrite_existing);
    } else if (file != served) {
      std::filesystem::rename(served, file);
    }
    served = file;
    const RunningProgram program({"--state", path(state), file});
    HttpClient client = program.Service(name);
    ASSERT_EQ(client.Post("/1/addFeatures", {{"features", R"([{"attributes": {"text": "new"}}])"}}).status, 200);
    EXPECT_EQ(ask(client, newest).status, isBackup && newest != told ? 400 : 200);
    const HttpResult known = ask(client, told);
    EXPECT_EQ(known.status, 200) << known.body;
    newest = known.At("layerServerGens/0/serverGen");
    if (!isBackedUp) continue;
    std::filesystem::remove(backup);
    Spatialite(file, Format("VACUUM INTO '%s'", backup));
    told = std::exchange(newest, ask(client, newest).At("layerServerGens/0/serverGen"));
  }
}

TEST_F(ServedFileTest, FollowersAreToldOfOtherRowsWhateverHappensToFileAndNames) {
  Insert(data.Create(Class("places").Text("text").History(Registration::ArchivingOnly)), {{"text", "kept"}});
  const String served = UnopenedCopy(data, "land.gpkg"), backup = data.Folder() / "backup.gpkg";
  const path state = data.Folder() / "state";
  const auto renameTable = [&](const char* from, const char* to) {
    Spatialite(served, Format("ALTER TABLE %s RENAME TO %s; UPDATE gpkg_contents SET table_name = '%s' "
                              "WHERE table_name = '%s'",
                              from, to, to, from));
  };
  const auto forgetAsOlderPrograms = [&] {
    Spatialite(served, "DROP TABLE kelvo_shown");
    Spatialite(state / "host.sqlite", "INSERT OR REPLACE INTO shown VALUES('town', 0, 'spots: text > ''b''')");
  };
  const char *const all = "", *const some = R"(, "definition": "text > 'b'")";
  const struct {
    const char *happens, *service, *table, *shown, *answer;
    std::function<void()> change;
  } starts[] = {
      {"the first", "land", "places", all, "adds", [] {}},
      {"nobody asks", "land", "places", some, nullptr, [&] { std::filesystem::copy_file(served, backup); }},
      {"a backup", "land", "places", some, "come to show other rows", [&] { std::filesystem::rename(backup, served); }},
      {"another service", "town", "places", some, "adds", [] {}},
      {"another table name", "town", "spots", some, "adds", [&] { renameTable("places", "spots"); }},
      {"an update", "town", "spots", some, "adds", forgetAsOlderPrograms},
      {"an update with another map", "town", "spots", all, "come to show other rows", forgetAsOlderPrograms},
      {"the former map", "town", "spots", some, "come to show other rows", [] {}},
  };
  String generations;
  const auto tell = [](HttpClient& client) {
    return client.Get("/", {{"returnUpdates", "true"}}).At("changeTrackingInfo/layerServerGens");
  };
  const auto follow = [&](HttpClient& client) {
    const Parameters since = {{"layers", "0"}, {"layerServerGens", generations}, {"returnIdsOnly", "true"}};
    return client.Post("/extractChanges", since).body;
  };
  for (const auto& start : starts) {
    SCOPED_TRACE(start.happens);
    start.change();
    const path map = data.Folder() / Format("%s.map.json", start.service);
    WriteWholeFile(map, Format(R"({"kelvoMap": 1, "database": "land.gpkg", "tables": [{"id": 0, "source": "%s"%s}]})",
                               start.table, start.shown));
    const RunningProgram program({map, "--state", state});
    if (!start.answer) continue;
    HttpClient client = program.Service(start.service);
    if (generations.empty()) generations = tell(client);
    EXPECT_THAT(follow(client), HasSubstr(start.answer));
    generations = tell(client);
  }

  const RunningProgram program({data.Folder() / "town.map.json", "--state", state});
  HttpClient client = program.Service("town");
  for (const char* step :
       {"CREATE TABLE kept AS SELECT * FROM spots; DROP TABLE spots", "ALTER TABLE kept RENAME TO spots"}) {
    Spatialite(served, step);
    EXPECT_NE(tell(client), "");
  }
  String changes;
  for (int pauses = 0; pauses < 1000 && changes.find("adds") == String::npos; ++pauses, SleepFor(20)) {
    changes = follow(client);
  }
  EXPECT_THAT(changes, HasSubstr("adds")) << "It is the same table, though another program has made it anew.";
  EXPECT_THAT(Spatialite(served, "SELECT count(*) FROM gpkg_extensions WHERE table_name = 'kelvo_shown'"),
              ElementsAre("1"));
}

TEST_F(ServedFileTest, ALinkThatIsTurnedToAnotherFileIsFollowed) {
  const String next = UnopenedCopy(data, "next.gpkg"), link = data.Folder() / "link.gpkg", turned = link + ".new";
  std::filesystem::create_symlink(file, link);
  std::filesystem::create_symlink(next, turned);
  RunningProgram program({link});
  HttpClient client = program.Service("link");
  ASSERT_EQ(Add(client).status, 200);
  std::filesystem::rename(turned, link);
  EXPECT_EQ(Add(client, 3).status, 200);
  EXPECT_EQ(Count(client), "4");
  EXPECT_EQ(program.Stop(), 0);
  EXPECT_THAT(Judge(file), ElementsAre("ok", "2"));
  EXPECT_THAT(Judge(next), ElementsAre("ok", "4"));
}

TEST_F(ServedFileTest, ABackupThatMayNotBeWrittenTakesEditsOnceItMay) {
  const String backup = UnopenedCopy(data, "backup.gpkg");
  RunningProgram program({file});
  HttpClient client = program.Service("diary");
  ASSERT_EQ(Add(client).status, 200);
  std::filesystem::permissions(backup, std::filesystem::perms(0444));
  std::filesystem::rename(backup, file);
  EXPECT_EQ(Add(client).status, 500);
  EXPECT_THAT(program.Log(), HasSubstr("the server may not write to the new one"));
  std::filesystem::permissions(file, std::filesystem::perms(0644));
  EXPECT_EQ(Add(client).status, 200);
  EXPECT_EQ(Count(client), "2");
}

TEST_F(ServedFileTest, AChangedMapDefinitionWaitsForTheNextStart) {
  const String map = data.Folder() / "map.json";
  const auto define = [&](const char* condition) {
    WriteWholeFile(map, Format(R"({"kelvoMap": 1, "database": "%s",
        "tables": [{"id": 0, "source": "notes", "definition": "%s"}]})",
                               file, condition));
  };
  define("text = 'first'");
  const RunningProgram program({map});
  HttpClient client = program.Service("map");
  ASSERT_EQ(Add(client).status, 200);
  define("1 = 1");

  // So many at once need new workers.
  std::vector<std::future<String>> counts;
  for (int i = 0; i < 16; ++i) {
    counts.push_back(std::async(std::launch::async, [&] {
      HttpClient own = program.Service("map");
      return Count(own);
    }));
  }
  for (std::future<String>& count : counts) EXPECT_EQ(count.get(), "1");
  const HttpResult job = client.Post("/createReplica", {{"layers", "0"},
                                                        {"layerQueries", R"({"0": {"queryOption": "useFilter"}})"},
                                                        {"syncModel", "none"},
                                                        {"dataFormat", "csv"},
                                                        {"async", "true"}});
  const String rows = HttpClient().Get(AwaitJob(job.At("statusUrl")).At("resultUrl")).body;
  EXPECT_THAT(rows, HasSubstr("first"));
  EXPECT_EQ(std::ranges::count(rows, '\n'), 2) << rows;
}

TEST_F(ServedFileTest, ALimitOnItsSizeFailsTheEditAndNothingElse) {
  RunningProgram program({file});
  HttpClient client = program.Service("diary");
  const rlimit limit{1 << 20, 1 << 20};
  ASSERT_EQ(prlimit(program.ProcessId(), RLIMIT_FSIZE, &limit, nullptr), 0);
  EXPECT_THAT(Add(client, 300, 10'000).At("error/message"), HasSubstr("File too large"));
  EXPECT_EQ(Count(client), "1");
  EXPECT_EQ(Add(client).At("addResults/0/success"), "true");
  EXPECT_EQ(program.Stop(), 0);
}

TEST_F(ServedFileTest, ShorteningItFailsTheQueryAndNothingElse) {
  const auto length = std::filesystem::file_size(file);
  Spatialite(file,
             "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 12000) "
             "INSERT INTO notes(text, global_id) SELECT printf('%.2000c', 'x'), printf('{%036d}', i) FROM n");
  RunningProgram program({file});
  HttpClient client = program.Service("diary");
  ASSERT_EQ(Count(client), "12001");
  std::filesystem::resize_file(file, length);
  EXPECT_EQ(Count(client), "absent");
  EXPECT_EQ(Count(client), "absent") << "The zeros that stand in for the lost pages are no rows.";
  EXPECT_EQ(program.Stop(), 0);
}

TEST_F(ServedFileTest, TheWaitForItsJournalModeEndsInTimeAndIsTold) {
  Spatialite(file, "PRAGMA journal_mode = DELETE");
  SqliteConnection reader;
  reader.Open(file, SqliteOpen::readOnly);
  reader.Execute("BEGIN; SELECT * FROM notes");
  CapturedLog log;
  const DeadlineScope limits({.lockMilliseconds = 2000});
  EXPECT_EQ(Guarded([&] { OpenWorkspace(kNullGuid, file); }), E_DATA_LOCKED);
  EXPECT_THAT(log.Texts(2), Contains(HasSubstr("for another program to let go of " + file)));

  // As for the next layer of the same start.
  log.Clear();
  EXPECT_EQ(Guarded([&] { OpenWorkspace(kNullGuid, file); }), E_DATA_LOCKED);
  EXPECT_THAT(log.Texts(2), ElementsAre());
}

TEST_F(ServedFileTest, ResultsGiveWayToNewOnesAndLeaveTheLastTenthOfTheDisk) {
  const path disk = data.Folder() / "disk";
  if (!MayMountDisk(disk)) GTEST_SKIP() << "This user may not mount a small disk.";
  RunningProgram program({file, "--state", disk / "state"}, OnSmallDisk(disk, ":"));
  HttpClient client = program.Service("diary");
  ASSERT_EQ(Add(client, 300, 10'000).status, 200);
  const auto extract = [&] {
    return client.Post("/createReplica",
                       {{"syncModel", "none"}, {"layers", "0"}, {"layerQueries", R"({"0": {"queryOption": "all"}})"}});
  };
  std::vector<String> urls;
  for (int i = 0; i < 30; ++i) {
    const HttpResult made = extract();
    ASSERT_EQ(made.status, 200) << made.body;
    urls.push_back(made.At("URL"));
  }
  EXPECT_EQ(HttpClient().Get(urls.front()).status, 404);
  EXPECT_EQ(HttpClient().Get(urls.back()).status, 200);

  // Uploads do not give way, so there comes one that has no room; results go on taking each other's.
  const FilePart upload{"file", "a", "text/plain", String(2'000'000, 'a')};
  HttpResult refused;
  for (int i = 0; i < 40 && refused.status != 503; ++i) {
    refused = client.PostFile("/uploads/upload", upload);
    EXPECT_EQ(extract().status, 200);
  }
  EXPECT_THAT(refused.At("error/message"), HasSubstr("last tenth is kept free for edits"));
  EXPECT_EQ(Add(client).At("addResults/0/success"), "true");
}

TEST_F(ServedFileTest, WhileAReaderHoldsTheLogEditsEndBeforeTheDiskIsFullAndThenGoOn) {
  const path disk = data.Folder() / "disk";
  if (!MayMountDisk(disk)) GTEST_SKIP() << "This user may not mount a small disk.";
  const path words = data.Folder() / "words";
  ASSERT_EQ(mkfifo(words.c_str(), 0600), 0);
  RunningProgram program(
      {disk / "diary.gpkg"},
      OnSmallDisk(disk, Format("cp '%s' \"$0\" && (sqlite3 \"$0/diary.gpkg\" < '%s' &)", file, words.native())));
  HttpClient client = program.Service("diary");
  std::ofstream reader(words);
  reader << "BEGIN; SELECT * FROM notes;" << std::endl;

  HttpResult last;
  for (int i = 0; i < 100 && (i == 0 || last.status == 200); ++i) last = Add(client, 1, 1'000'000);
  EXPECT_EQ(last.status, 503) << last.body;
  EXPECT_THAT(last.At("error/message"), HasSubstr("The disk of the geodatabase is nearly full"));
  reader.close();
  for (int i = 0; i < 30 && last.status == 503; ++i) last = Add(client, 1, 1'000'000);
  EXPECT_EQ(last.status, 200) << last.body;

  // Without a reader the reason is another.
  for (int i = 0; i < 100 && last.status == 200; ++i) last = Add(client, 1, 1'000'000);
  EXPECT_THAT(last.At("error/message"), HasSubstr("full")) << last.body;
  EXPECT_THAT(last.body, Not(HasSubstr("others read")));
}

TEST_F(ServedFileTest, AForeignPageReadsAndEditsOnlyWithATokenOrFromANamedOrigin) {
  const path host = data.Folder() / "host.json";
  WriteWholeFile(host, Format(R"({"publicUrl": "https://gis.example", "allowedOrigins": ["*", "https://friend.example"],
      "accounts": [{"user": "ann", "tokenSha256": "%s"}], "services": [{"map": "diary.gpkg"}]})",
                              Sha256Hex("a")));
  const RunningProgram program({host});
  const std::pair<std::vector<String>, bool> cases[] = {
      {{}, true},
      {{"Origin: " + program.Url(), "Sec-Fetch-Site: same-origin"}, true},
      {{"Origin: https://friend.example", "Sec-Fetch-Site: cross-site"}, true},
      {{"Origin: https://foe.example", "Authorization: Bearer a"}, true},
      {{"Origin: https://foe.example"}, false},
      {{"Origin: null"}, false},
      {{"Origin: http://127.0.0.1:1"}, false},
      {{"Sec-Fetch-Site: cross-site"}, false},
      {{"Sec-Fetch-Site: same-site"}, false},
      // Names that pages have bound to this machine, and those that are its own.
      {{"Host: foe.example:8080"}, false},
      {{"Host: 127.0.0.1.foe.example"}, false},
      {{"Host: foe.example", "Authorization: Bearer a"}, true},
      {{"Host: LOCALHOST:1"}, true},
      {{"Host: [::1]:1"}, true},
      {{"Host: friend.example:1"}, true},
      {{"Host: gis.example"}, true},
  };
  int rows = 1;
  for (const auto& [headers, mayEdit] : cases) {
    SCOPED_TRACE(Join(headers, ", "));
    HttpClient page = program.Service("diary");
    page.headers = headers;
    EXPECT_EQ(page.Get("/0/ADDFeatures", {{"features", R"([{"attributes": {"text": "x"}}])"}}).status,
              mayEdit ? 200 : 403);
    EXPECT_EQ(page.PostFile("/uploads/upload", {"file", "a", "text/plain", "a"}).status, mayEdit ? 200 : 403);
    EXPECT_EQ(Count(page), std::to_string(rows += mayEdit));
  }

  RawConnection connection(program.Port());
  connection.Send("HEAD /rest/services/diary/Orvane/0/deleteFeatures?where=1=1&token=a HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_THAT(connection.Finish(), HasSubstr(" 403 "));
  // A link in a mail, and the address bar.
  HttpClient client = program.Service("diary");
  client.headers = {"Sec-Fetch-Site: none", "Sec-Fetch-Mode: navigate"};
  EXPECT_EQ(client.Get("/0/deleteFeatures", {{"where", "1=1"}}).status, 403);
  EXPECT_EQ(Count(client), std::to_string(rows));
  EXPECT_EQ(client.Get("/0/deleteFeatures", {{"where", "1=1"}, {"token", "a"}}).status, 200);
  EXPECT_EQ(Count(client), "0");
}

}  // namespace
}  // namespace kelvo::test
