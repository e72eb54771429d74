// What only the running program shows: a kill, foreign pages, and edits that come from an address.

#include <future>

#include "support/running_program.h"
#include "support/well_field.h"

namespace kelvo::test {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;

const Parameters kNorth = {{"layers", "0"}, {"geometry", "0,0,10,10"}, {"replicaName", "north"}};

// The state folder outlives a single program, so a second one started in the same test meets what
// the first left behind. The creation rule gives a replica its own version, which the tests look
// up.
class ReplicasOverHttp : public testing::Test {
 protected:
  // `members` stand first in the host configuration, each with its comma.
  std::vector<String> Arguments(std::string_view members = "") const {
    const path host = data.Folder() / "host.json";
    WriteWholeFile(host, Format(R"({%s "services": [{"name": "test", "map": "test.gpkg", "extensions": {"Orvane":
        {"capabilities": "%s", "properties": {"syncBranchVersionCreationRule": "versionPerDownloadedMap"}}}}]})",
                                members, kOfflineCapabilities));
    return {"--state", state.Path(), "--log-level", "100", host};
  }

  const WellField data;
  const TempFolder state;
};

// The trigger counts the product of six copies of sqlite_master: 20 entries already give 64
// million rows, which leaves time to kill the program in the middle.
TEST_F(ReplicasOverHttp, AKillLeavesNoRecordNoVersionAndNoFile) {
  const auto files = [&] { return FilesBelow(state.Path() / "output"); };
  // Stalls when the rows are copied and the version made.
  data.Sql(R"(CREATE TRIGGER stall AFTER UPDATE OF for_replica ON kelvo_version BEGIN
      SELECT count(*) FROM sqlite_master a, sqlite_master b, sqlite_master c, sqlite_master d, sqlite_master e,
                           sqlite_master f; END)");
  {
    RunningProgram program(Arguments());
    auto request = std::async([&] { return program.Service("test").Post("/createReplica", kNorth); });
    // Polls until the log tells of the version. If the request ends early, the assertion stops the
    // test and shows its body, instead of waiting for a line that may not come.
    while (program.Log().find("Created version") == String::npos) {
      ASSERT_EQ(request.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout) << request.get().body;
    }
    // Makes sure that there is something to clean up, or the later check for an empty folder would
    // prove nothing.
    ASSERT_FALSE(files().empty());
    // The kill has to come before the block ends: the future is destroyed before the program, and
    // its destructor waits for the stalled request.
    program.Stop(SIGKILL);
  }
  data.Sql("DROP TRIGGER stall");
  const RunningProgram program(Arguments());
  EXPECT_EQ(program.Service("test").Get("/replicas").body, "[]");
  EXPECT_THAT(data.Sql("SELECT name FROM kelvo_version WHERE id > 0"), IsEmpty());
  EXPECT_THAT(files(), IsEmpty());
  EXPECT_EQ(program.Service("test").Post("/createReplica", kNorth).status, 200);
}

// The state folder is kept across the starts, and a round sends the generations told in the one
// before. Hiding a field leaves the rows the same, so they stay good; dropping b = 2 lets in other
// rows, so they are refused. The last round keeps its map and is answered again. The first has no
// generations to send, and its empty expectation matches any body.
TEST(ChangesOverHttp, AreToldAnewOnceTheMapShowsOtherRows) {
  const WellField data;
  const path map = data.Folder() / "wells.map.json", state = data.Folder() / "state";
  String generations;
  const struct {
    const char *layer, *answer;
  } starts[] = {{R"("definition": "b = 2")", ""},
                {R"("definition": "b = 2", "fields": [{"name": "a", "visible": false}])", "adds"},
                {R"("name": "All")", "come to show other rows"},
                {R"("name": "All")", "adds"}};
  for (const auto& [layer, expected] : starts) {
    WriteWholeFile(
        map,
        Format(R"({"kelvoMap": 1, "database": "test.gpkg", "layers": [{"id": 0, "source": "wells", %s}]})", layer));
    const RunningProgram program({map, "--state", state});
    HttpClient client = program.Service("wells");
    const HttpResult changes =
        client.Post("/extractChanges", {{"layers", "0"}, {"layerServerGens", generations}, {"returnIdsOnly", "true"}});
    EXPECT_THAT(changes.body, testing::HasSubstr(expected)) << layer;
    generations = client.Post("", {{"returnUpdates", "true"}}).At("changeTrackingInfo/layerServerGens");
  }
}

TEST_F(ReplicasOverHttp, AForeignPageNeitherMakesNorUnregistersOne) {
  const RunningProgram program(Arguments());
  HttpClient page = program.Service("test");
  page.headers = {"Origin: https://foe.example"};
  EXPECT_EQ(page.Post("/createReplica", kNorth).status, 403);
  const String id = program.Service("test").Post("/createReplica", kNorth).At("replicaID");
  EXPECT_EQ(page.Post("/unregisterReplica", {{"replicaID", id}}).status, 403);
  // The foreign page may still read, and the id in the list shows that the replica is registered
  // as before.
  EXPECT_THAT(page.Get("/replicas").body, HasSubstr(id));
}

TEST_F(ReplicasOverHttp, EditsAreFetchedFromAnAddressOnlyWhereTheHostAllowsIt) {
  for (const bool isAllowed : {false, true}) {
    const RunningProgram program(Arguments(isAllowed ? R"("downloadHosts": ["127.0.0.1"],)" : ""));
    HttpClient client = program.Service("test");
    const HttpResult made = client.Post("/createReplica", {{"layers", "1"}, {"geometry", "0,0,10,10"}});
    // The program itself serves this file from its output folder, so what differs between the two
    // rounds is downloadHosts alone.
    WriteWholeFile(state.Path() / "output/test/edits.json",
                   Format(R"([{"id": 1, "features": {"adds": [{"attributes": {"name": "Elm", "global_id": "%s"},
                                   "geometry": {"type": "Point", "coordinates": [5, 5]}}]}}])",
                          GuidText(NewGuid())));
    const HttpResult answer =
        client.Post("/synchronizeReplica", {{"replicaID", made.At("replicaID")},
                                            {"replicaServerGen", made.At("replicaServerGen")},
                                            {"editsUploadId", program.Url() + "/output/test/edits.json"},
                                            {"editsUploadFormat", "json"}});
    EXPECT_EQ(answer.status == 200, isAllowed) << answer.body;
    // The id comes in braces, so the 36 characters after the first are the bare GUID. The edits go
    // to the replica's own version, so the count has to be taken there.
    const String version = client.Get("/replicas/" + made.At("replicaID").substr(1, 36)).At("replicaVersion");
    EXPECT_EQ(client.Get("/1/query", {{"where", "name = 'Elm'"}, {"returnCountOnly", "true"}, {"gdbVersion", version}})
                  .At("count"),
              isAllowed ? "1" : "0");
  }
}

}  // namespace
}  // namespace kelvo::test
