// The program is killed inside createReplica and both halves of a synchronisation, asked at once and as jobs. The
// client does no more than try again.

#include <gmock/gmock.h>

#include "program/kills.h"
#include "program/outside.h"
#include "support/field_copy.h"

namespace kelvo::test {
namespace {

using ::testing::AnyOf;
using ::testing::IsEmpty;

constexpr int kKillsOfReplicas = 5, kReplicaRows = 150;

// In each round one side writes the round's number into all wells, deletes all readings and adds as many new ones.
// The parameter is "async".
class KilledOffline : public ::testing::TestWithParam<const char*> {
 protected:
  KilledOffline() {
    const auto wells = data.Create(Class("wells").Points().Integer("round").History(Registration::BranchVersioned));
    const auto readings = data.Create(Class("readings").Integer("round").History(Registration::BranchVersioned));
    for (int i = 0; i < kReplicaRows; ++i) {
      Insert(wells, {{"round", 0}, {"shape", Point(i, i)}});
      Insert(readings, {{"round", 0}});
    }
    file = UnopenedCopy(data, "data.gpkg");
  }

  // With a state folder that outlives the kills, as a real one does.
  std::vector<String> Arguments(const char* versionRule = "none") const {
    const path host = data.Folder() / "host.json";
    WriteWholeFile(host, Format(R"({"services": [{"name": "data", "map": "data.gpkg", "extensions": {"Orvane": {
        "capabilities": "Query,Create,Update,Delete,Uploads,Sync", "properties": {"syncBranchVersionCreationRule": "%s"}}}}]})",
                                versionRule));
    return {"--state", state.Path(), host};
  }

  // The file that the answer names; empty when it names none.
  path Fetch(const RunningProgram& program, const char* operation, Parameters form) {
    form.emplace_back("async", GetParam());
    HttpResult answer = program.Service("data").Post(operation, form);
    if (answer.At("statusUrl") != "absent") answer = AwaitJob(answer.At("statusUrl"));
    if (answer.At("error") != "absent") throw std::runtime_error(answer.body);
    const String url = answer.At(answer.At("URL") == "absent" ? "resultUrl" : "URL");
    if (!url.starts_with("http")) return {};
    const path fetched = data.Folder() / "fetched";
    WriteWholeFile(fetched, HttpClient().Get(url).body);
    return fetched;
  }

  void TakeOffline(const RunningProgram& program) {
    copy.emplace(Fetch(program, "/createReplica",
                       {{"replicaName", "field"},
                        {"layers", "0,1"},
                        {"geometry", "0,0,999,999"},
                        {"layerQueries", R"({"1": {"queryOption": "all"}})"}}));
  }

  void Synchronise(const RunningProgram& program) {
    const String bytes = ReadWholeFile(copy->MakeUpload());
    const HttpResult upload = program.Service("data").PostFile("/uploads/upload", {"file", "up.gpkg", "", bytes});
    const path download = Fetch(program, "/synchronizeReplica",
                                {{"replicaID", copy->Id()},
                                 {"replicaServerGen", std::to_string(copy->Generation())},
                                 {"editsUploadFormat", "sqlite"},
                                 {"editsUploadId", upload.At("item/itemID")}});
    if (!download.empty()) copy->Apply(download);
  }

  // What the last kill has left must come to an end by one more try.
  void CatchUp(const RunningProgram& program) {
    copy ? Synchronise(program) : TakeOffline(program);
    ExpectCopyEqualsServer();
  }

  void ExpectCopyEqualsServer() const {
    for (const char* sql : {"SELECT global_id, round, hex(shape) FROM wells ORDER BY 1",
                            "SELECT global_id, round FROM readings ORDER BY 1"}) {
      EXPECT_EQ(copy->Rows(sql), RowsOfFile(file, sql));
    }
    EXPECT_EQ(copy->Value(kSums), Sums(round));
    EXPECT_THAT(copy->Rows("SELECT * FROM kelvo_change"), IsEmpty());
  }

  void EditRound(const path& side) {
    Spatialite(side, Format(R"(BEGIN IMMEDIATE; UPDATE wells SET round = %1; DELETE FROM readings;
                              INSERT INTO readings(round) SELECT %1 FROM wells; COMMIT)",
                            ++round));
  }

  static String Sums(int ofRound) { return Format("%d|%d|%d", 2 * kReplicaRows, ofRound, ofRound); }

  // Whether the rows are all of this round. Else they must all be of the one before.
  bool HasRound(const path& side) const {
    const String sums = RowsOfFile(side, kSums).at(0);
    EXPECT_THAT(sums, AnyOf(Sums(round), Sums(round - 1)));
    return sums == Sums(round);
  }

  // Replicas and downloads are read without the write lock, into a work folder.
  bool IsMakingAFile() const {
    std::error_code gone;
    for (std::filesystem::recursive_directory_iterator entry(state.Path() / "output/data/_opx_work", gone), end;
         !gone && entry != end; entry.increment(gone)) {
      if (entry->path().extension() == ".geodatabase") return true;
    }
    return false;
  }

  // The service takes away what a kill has left before it answers.
  bool StillHasAFile(const RunningProgram& program) const {
    EXPECT_EQ(program.Service("data").Get("").status, 200);
    return IsMakingAFile();
  }

  static constexpr char kSums[] =
      "SELECT count(*), min(round), max(round) FROM (SELECT round FROM wells UNION ALL SELECT round FROM readings)";

  TestGeodatabase data;
  const TempFolder state;
  String file;
  std::optional<FieldCopy> copy;
  int round = 0;
};

TEST_P(KilledOffline, AnUploadIsStoredWholeAndOnce) {
  KillInside({.file = file,
              .arguments = Arguments(),
              .ready =
                  [&](const RunningProgram& program) {
                    CatchUp(program);
                    EditRound(copy->Path());
                  },
              .work = [&](const RunningProgram& program) { Synchronise(program); },
              .judge = [&](const RunningProgram&) { return HasRound(file); }},
             kKillsOfReplicas);
  CatchUp(RunningProgram(Arguments()));
}

TEST_P(KilledOffline, ADownloadLosesNoChange) {
  KillInside({.file = file,
              .arguments = Arguments(),
              .ready =
                  [&](const RunningProgram& program) {
                    CatchUp(program);
                    EditRound(file);
                  },
              .work = [&](const RunningProgram& program) { Synchronise(program); },
              .judge =
                  [&](const RunningProgram& program) {
                    EXPECT_FALSE(StillHasAFile(program));
                    return HasRound(copy->Path());
                  },
              .isInside = [&] { return IsMakingAFile(); }},
             kKillsOfReplicas);
  CatchUp(RunningProgram(Arguments()));
}

// A replica whose answer was lost holds its name until its owner unregisters it.
TEST_P(KilledOffline, AReplicaIsRegisteredWithItsVersionOrLeavesNothing) {
  const std::vector<String> arguments = Arguments("versionPerDownloadedMap");
  const auto giveUpReplica = [&](const RunningProgram& program) {
    if (copy) ExpectCopyEqualsServer();
    copy.reset();
    for (const String& id : RowsOfFile(file, "SELECT guid FROM kelvo_replica"))
      EXPECT_EQ(program.Service("data").Post("/unregisterReplica", {{"replicaID", id}}).status, 200);
  };
  TakeOffline(RunningProgram(arguments));
  KillInside({.file = file,
              .arguments = arguments,
              .ready = giveUpReplica,
              .work = [&](const RunningProgram& program) { TakeOffline(program); },
              .judge =
                  [&](const RunningProgram& program) {
                    const std::vector<String> versions =
                        RowsOfFile(file, "SELECT name FROM kelvo_version WHERE id > 0");
                    EXPECT_EQ(versions.size(), RowsOfFile(file, "SELECT name FROM kelvo_replica").size());
                    EXPECT_FALSE(StillHasAFile(program));
                    return !versions.empty();
                  },
              .isInside = [&] { return IsMakingAFile(); }},
             kKillsOfReplicas);
  const RunningProgram program(arguments);
  giveUpReplica(program);
  CatchUp(program);
}

INSTANTIATE_TEST_SUITE_P(AtOnceAndAsAJob, KilledOffline, ::testing::Values("false", "true"));

}  // namespace
}  // namespace kelvo::test
