/*
 * Starts the program on prepared files and judges it from outside: by its HTTP answers, its log,
 * its exit code and what lies in the folder afterwards. The tests cover what a service offers,
 * which edits it refuses, which files it will not start on, and how it ends while edits are under
 * way. Those that look at a file or its folder stop the program first, so they see the final
 * state.
 */
#include <gmock/gmock.h>

#include <future>
#include <latch>

#include "program/outside.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

class CommandLine : public ::testing::Test {
 protected:
  // Copies of this geodatabase start with one row, which later tests expect by name or count as
  // the first of all rows.
  CommandLine() { Insert(data.Create(Class("wells").Points().Text("name")), {{"name", "Old well"}}); }

  // Directory entries come in no promised order, so this suits comparisons with a single expected
  // name: any companion left behind shows up as an extra entry.
  static std::vector<String> NamesBeside(const path& file) {
    std::vector<String> names;
    for (const auto& entry : std::filesystem::directory_iterator(file.parent_path())) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  const Parameters newWell = {{"features", R"([{"attributes": {"name": "New well"}}])"}};
  TestGeodatabase data;
};

TEST(PlainRun, OffersReplicasAndChangesOnlyWhereTheyWork) {
  using enum Registration;
  const struct {
    Registration first, second;
    // The two are independent: BranchVersioned beside ArchivingOnly tells changes but cannot sync,
    // while Versioned beside VersionedWithArchiving syncs but tells no changes.
    bool syncs, tellsChanges;
  } cases[] = {
      {BranchVersioned, BranchVersioned, true, true},
      {BranchVersioned, ArchivingOnly, false, true},
      {Versioned, VersionedWithArchiving, true, false},
      {ArchivingOnly, NotVersioned, false, false},
  };
  for (const auto& [first, second, syncs, tellsChanges] : cases) {
    SCOPED_TRACE(Format("%d and %d", first, second));
    TestGeodatabase town;
    town.Create(Class("wells").Points().History(first));
    town.Create(Class("pumps").Points().History(second));
    const RunningProgram program({town.Path()});
    const HttpResult root = program.Service("test").Get("/");
    EXPECT_EQ(root.At("capabilities").find("Sync") != String::npos, syncs);
    EXPECT_EQ(root.At("syncEnabled"), syncs ? "true" : "false");
    EXPECT_EQ(root.At("capabilities").find("ChangeTracking") != String::npos, tellsChanges);
    // The reason names pumps alone, since the ArchivingOnly of wells counts as history. The second
    // case has no Sync either, but must not give this reason.
    const String reason = "There are no replicas, since these have no history: pumps.";
    EXPECT_EQ(program.Log().find(reason) != String::npos, second == NotVersioned);
  }
}

TEST_F(CommandLine, AGeodatabaseFolderIsOnlyRead) {
  const path file = UnopenedCopy(data, "county.gdb/geodatabase.gpkg");
  // Each edit that got through would show in the query at the end: as a second name, as no name,
  // or as x.
  const std::pair<const char*, Parameters> edits[] = {
      {"/layers/0/addFeatures", newWell},
      {"/layers/0/deleteFeatures", {{"where", "1=1"}}},
      {"/layers/0/calculate", {{"where", "1=1"}, {"calcExpression", R"([{"field": "name", "value": "'x'"}])"}}},
      {"/applyEdits", {{"edits", R"([{"id": 0, "deletes": [1]}])"}}},
  };
  // As a shell completes the name of a folder.
  RunningProgram program({file.parent_path() / ""});
  // The path ends in a separator, so its last component is empty. The service must still be called
  // county, after the folder and not after the file in it.
  HttpClient client = program.Service("county");
  EXPECT_EQ(client.Get("/").At("capabilities"), "Query,Extract");
  EXPECT_EQ(client.Get("/layers/0/features/1").At("feature/attributes/name"), "Old well");
  for (const auto& [address, form] : edits) {
    const HttpResult answer = client.Post(address, form);
    EXPECT_THAT(answer.At("error/code"), ::testing::AnyOf("400", "403")) << address << answer.body;
  }
  EXPECT_EQ(program.Stop(), 0);
  // SQLite can leave companions beside a database even when nothing is edited, so the folder is
  // compared as well as the rows.
  EXPECT_THAT(NamesBeside(file), ElementsAre("geodatabase.gpkg"));
  EXPECT_THAT(Spatialite(file, "SELECT name FROM wells"), ElementsAre("Old well"));
}

TEST_F(CommandLine, ANameInUseIsRefusedWhateverKindOfFileHasIt) {
  const String file = UnopenedCopy(data, "north/wells.gpkg");
  // The same file twice, a name that differs only in case, and a folder whose stem is wells: each
  // would claim the name that the first file has.
  const String rivals[] = {file, UnopenedCopy(data, "south/WELLS.gpkg"),
                           path(UnopenedCopy(data, "wells.gdb/geodatabase.gpkg")).parent_path()};
  for (const String& rival : rivals) {
    RunningProgram program({file, rival});
    EXPECT_EQ(program.Stop(), 1) << rival;
    EXPECT_THAT(program.Log(), HasSubstr("is already in use"));
    EXPECT_THAT(NamesBeside(file), ElementsAre("wells.gpkg"));
  }
}

TEST_F(CommandLine, AFileOfTilesIsRefusedInWords) {
  const auto tiles = TestGeodatabase::Foreign(ForeignTable("notes", "text TEXT"));
  // The table keeps its plain texts; data_type in gpkg_contents alone makes it count as tiles.
  tiles.Sql("UPDATE gpkg_contents SET data_type = 'tiles'");
  RunningProgram program({tiles.Path()});
  EXPECT_EQ(program.Stop(), 1);
  EXPECT_THAT(program.Log(), HasSubstr("holds only tiles"));
}

// What somebody does in the first hour, and the words that lead on.
TEST_F(CommandLine, OrdinaryMistakesNameTheirCause) {
  const TempFolder folder;
  data.Create(Class("kinds").Text("name"));
  // The maps name wells.gpkg without a folder, so it has to lie beside them. The copy is taken
  // after kinds was created, because the last map asks for that table.
  CopyFileTo(UnopenedCopy(data, "other/wells.gpkg"), folder.Path() / "wells.gpkg");
  const struct {
    // The log only has to contain said. In host.json the second line starts with a space, so its
    // opening bracket is character 14 and the stray brace character 15, counted from 1.
    const char *name, *content, *said;
  } cases[] = {
      {"torn.gpkg", "SQLite form", "It is damaged, or no GeoPackage."},
      {"host.json", "{\"port\": 1,\n \"services\": [}", "host.json: Line 2, column 15: this is no JSON."},
      {"twice.map.json", R"({"kelvoMap": 1, "name": "a", "name": "b"})", "'name' stands twice"},
      {"typo.map.json", R"({"kelvoMap": 1, "database": "wells.gpkg", "layers": [{"id": 0, "source": "well"}]})",
       "orvane: typo: 'well' is left out: There is no dataset 'well'."},
      {"fields.map.json",
       R"({"kelvoMap": 1, "database": "wells.gpkg",
           "layers": [{"id": 0, "source": "wells", "fields": [{"name": "nmae", "visible": false}]}]})",
       "orvane: fields: 'wells' is left out: Layer wells names the field nmae, which its table lacks."},
      {"definition.map.json",
       R"({"kelvoMap": 1, "database": "wells.gpkg",
           "layers": [{"id": 0, "source": "wells", "definition": "nmae = 'x'"}]})",
       "orvane: definition: Layer 0 (wells): its 'definition' cannot be used"},
      {"renderer.map.json",
       R"({"kelvoMap": 1, "database": "wells.gpkg",
           "layers": [{"id": 0, "source": "wells", "renderer": {"type": "uniqueValues", "fields": ["nmae"], "classes": []}}]})",
       "orvane: renderer: 'wells' is left out: Its renderer names the field nmae, which the table lacks."},
      {"tables.map.json",
       R"({"kelvoMap": 1, "database": "wells.gpkg",
           "layers": [{"id": 0, "source": "kinds"}]})",
       "In a map, what has no shapes stands under 'tables'.\n"},
  };
  for (const auto& [name, content, said] : cases) {
    const path file = folder.Path() / name;
    WriteWholeFile(file, content);
    RunningProgram program({file});
    program.Stop();
    EXPECT_THAT(program.Log(), HasSubstr(said)) << name;
  }
}

TEST_F(CommandLine, SigtermAmongEditsLeavesOneFileWithAllThatWasAnswered) {
  constexpr int kClients = 6, kEditsBeforeTheSignal = 3;
  const String file = UnopenedCopy(data, "served/wells.gpkg");
  // Workers that close the file at the same time may each leave the last step to another, so once is not enough.
  int stored = 1;
  // Each round goes on with the file of the round before, so stored keeps growing: from 1 to at
  // least 1 + 6 * 3 = 19 after the first.
  for (int round = 0; round < 10; ++round) {
    RunningProgram program({file});
    std::latch allAtWork(kClients);
    const auto edit = [&](HttpClient client) {
      int added = 0;
      try {
        while (client.Post("/layers/0/addFeatures", newWell).At("addResults/0/success") == "true") {
          // Equality makes a client count down once, however many edits follow.
          if (++added == kEditsBeforeTheSignal) allAtWork.count_down();
        }
      } catch (const std::exception&) {
        // The program has closed its door.
      }
      // A client that fails early must count down too, or the wait for the latch would never end.
      // The check after this then reports it.
      if (added < kEditsBeforeTheSignal) allAtWork.count_down();
      EXPECT_GE(added, kEditsBeforeTheSignal);
      return added;
    };
    // Declared after the latch and the program, so destroyed before them: a future from std::async
    // waits in its destructor for its thread, which may still use both.
    std::vector<std::future<int>> clients;
    // Without launch::async a client might be deferred until get, which comes after the wait for
    // the latch that it has to release.
    for (int i = 0; i < kClients; ++i)
      clients.push_back(std::async(std::launch::async, edit, program.Service("wells")));
    allAtWork.wait();
    EXPECT_EQ(program.Stop(), 0) << program.Log();
    for (auto& client : clients) stored += client.get();
    ASSERT_THAT(NamesBeside(file), ElementsAre("wells.gpkg"));
    // The count must match exactly: a lost answered edit makes it too low, an edit stored without
    // a success answer too high.
    ASSERT_THAT(Spatialite(file, "SELECT count(*) FROM wells"), ElementsAre(std::to_string(stored)));
  }
}

}  // namespace
}  // namespace kelvo::test
