#include <gmock/gmock.h>

#include <thread>

#include "base/process.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "plan/plan.h"
#include "program/outside.h"
#include "support/gdal.h"
#include "support/plans.h"
#include "support/running_program.h"

// A layer that another program has saved over itself is copied in portions, between which others write, or the server
// ends.
namespace kelvo::test {
namespace {

class SavedLayer : public ::testing::Test {
 protected:
  explicit SavedLayer(int rows = 50000) {
    const auto data = TestGeodatabase::Foreign(
        ForeignFeatures("sites", "POINT", "name TEXT, note TEXT") +
        Format(R"(WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < %d)
                  INSERT INTO sites SELECT i, %s, 'Site ' || i, NULL FROM n)",
               rows, ShapeLiteral(Point(9, 53))));
    Gdal({"ogr2ogr", next, data.Path()});
    Gdal({"ogr2ogr", file, data.Path()});
    PrepareFile(file, R"({"kelvoPlan": 1, "history": "branches"})");
    ids = Spatialite(file, kIds);
  }

  void Save() const { Gdal({"ogr2ogr", "-overwrite", "-unsetFid", "-nln", "sites", file, next, "-where", "fid > 1"}); }

  bool IsTakenIn() const {
    return !Spatialite(file, "SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND name = 'kelvo_h1_insert'").empty();
  }

  // Until the server has taken it in, while clients ask for it.
  void Await(const RunningProgram& program) const {
    HttpClient client = program.Service("data");
    for (int pauses = 0; !IsTakenIn(); ++pauses, SleepFor(50)) {
      ASSERT_LT(pauses, 1000) << program.Log();
      client.Get("/layers/0/query", {{"where", "1=1"}, {"returnCountOnly", "true"}, {"f", "json"}});
    }
  }

  static constexpr char kIds[] = "SELECT name, global_id FROM sites WHERE name <> 'Site 1' ORDER BY fid";

  const TempFolder folder;
  const String file = folder.Path() / "data.gpkg", next = folder.Path() / "next.gpkg";
  std::vector<String> ids;
};

TEST_F(SavedLayer, WhatOthersWriteMeanwhileStays) {
  const RunningProgram program({file});
  Save();
  std::thread writer([&] {
    for (int i = 1; i <= 20; ++i, SleepFor(50)) {
      Spatialite(file, Format("UPDATE sites SET note = 'seen' WHERE name = 'Site %d'", 2000 * i));
    }
  });
  Await(program);
  writer.join();
  EXPECT_THAT(Spatialite(file, "SELECT count(*), count(note) FROM sites"), ::testing::ElementsAre("49999|20"));
}

struct SmallSavedLayer : SavedLayer {
  SmallSavedLayer() : SavedLayer(10) {}
};

TEST_F(SmallSavedLayer, IsAwaitedByJobs) {
  const RunningProgram program({file});
  HttpClient client = program.Service("data");
  Save();
  // It is taken in a second after the last write.
  SqliteConnection other;
  other.Open(file, SqliteOpen::readWrite);
  other.Execute("CREATE TABLE scratch(note)");
  const HttpResult jobs[] = {
      client.Post(
          "/createReplica",
          {{"layers", "0"}, {"syncModel", "none"}, {"dataFormat", "csv"}, {"replicaName", "a"}, {"async", "true"}}),
      client.Post("/applyEdits",
                  {{"edits", R"([{"id": 0, "adds": [{"attributes": {"name": "New"}}]}])"}, {"async", "true"}})};
  for (const HttpResult& job : jobs) {
    const HttpResult ended = AwaitJob(job.At("statusUrl"));
    EXPECT_EQ(ended.At("status"), "Completed") << ended.body;
  }
  EXPECT_THAT(Spatialite(file, "SELECT count(*) FROM sites"), ::testing::ElementsAre("10"));
}

TEST_F(SavedLayer, AServerThatWasKilledOnTheWayLeavesNothingBehind) {
  for (int kill = 1; kill <= 3; ++kill) {
    Save();
    RunningProgram program({file});
    std::thread killer([&] {
      SleepFor(500 * kill);
      program.Stop(SIGKILL);
    });
    Ignore(Guarded([&] { Await(program); }));
    killer.join();
  }
  Save();
  Await(RunningProgram({file}));
  EXPECT_EQ(Spatialite(file, kIds), ids);
  EXPECT_THAT(Spatialite(file, "SELECT name FROM sqlite_master WHERE name GLOB 'kelvo_copy_*'"), ::testing::IsEmpty());
  EXPECT_EQ(GdalComplaints(file), "");
}

}  // namespace
}  // namespace kelvo::test
