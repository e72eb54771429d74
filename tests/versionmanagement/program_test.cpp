// What needs the real program: which services get this server, and its jobs.

#include <gmock/gmock.h>

#include "base/hash.h"
#include "support/geodatabase.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr char kType[] = "VersionManagementServer";

HttpResult Await(const HttpResult& submitted) { return AwaitJob(submitted.At("statusUrl")); }

// Three services over two files: plain and named share the data with branches, while archive has
// history without branches. Plain gets the server by itself; named does not, since its
// configuration lists extensions and this server is not among them.
TEST(VersionProgram, IsOfferedWhereTheDataHasBranchesUnlessAConfigurationNamesOthers) {
  TestGeodatabase branches, archive;
  branches.Create(Class("wells").Points().History(Registration::BranchVersioned));
  archive.Create(Class("wells").Points().History(Registration::ArchivingOnly));
  const path configuration = branches.Folder() / "host.json";
  // The first placeholder occurs twice, so plain and named open the same file and differ in their
  // configuration alone.
  WriteWholeFile(configuration,
                 Format(R"({"services": [{"name": "plain", "map": "%1"}, {"name": "archive", "map": "%2"},
      {"name": "named", "map": "%1", "extensions": {"Orvane": {}}}]})",
                        branches.Path(), archive.Path()));
  const RunningProgram program({configuration});
  EXPECT_EQ(program.Service("plain", kType).Get("/").status, 200);
  for (const char* name : {"archive", "named"}) {
    const HttpResult missing = program.Service(name, kType).Get("/");
    EXPECT_EQ(missing.status, 404) << name;
    // Both refusals carry the same hint, which names the history setting.
    EXPECT_THAT(missing.At("error/details/0"), HasSubstr(R"("history": "branches")")) << name;
  }
}

// Takes one session through editing and posting with operations that run as jobs. A submission
// answers with an address, and whether the operation worked shows in what Await returns for it.
TEST(VersionProgram, RunsOperationsAsJobsInTheCallersSession) {
  TestGeodatabase data;
  const auto wells = data.Create(Class("wells").Text("name").History(Registration::BranchVersioned));
  const RunningProgram program({data.Path()});
  HttpClient server = program.Service("test", kType), features = program.Service("test");
  const String session = GuidText(NewGuid());
  const String version =
      "/versions/" + server.Post("/create", {{"versionName", "plan"}}).At("versionInfo/versionGuid").substr(1, 36);
  // Adds the session to each operation, as locks belong to the session and not to the job that
  // runs for it.
  const auto ask = [&](const char* operation, Parameters form = {}) {
    form.insert(form.end(), {{"sessionId", session}, {"async", "true"}});
    return server.Post(version + "/" + operation, form);
  };

  const HttpResult submitted = ask("differences");
  EXPECT_THAT(submitted.body,
              StartsWith(Format(R"({"statusUrl":"%s/rest/services/test/%s/jobs/)", program.Url(), kType)));
  EXPECT_THAT(Await(submitted).body, StartsWith(R"({"status":"Completed","submissionTime":)"));
  // A job belongs to the server it was submitted to; under the name of another one its address is
  // refused.
  EXPECT_EQ(HttpClient(Replace(submitted.At("statusUrl"), kType, "Orvane")).Get("").status, 403);
  // The session has no lock yet. The submission is still taken, and the job then fails and carries
  // the error code.
  const HttpResult failed = Await(ask("reconcile"));
  EXPECT_EQ(failed.At("status"), "Failed");
  EXPECT_EQ(failed.At("error/extendedCode"), std::to_string(E_NO_SESSION_LOCK));

  ask("startReading");
  ask("startEditing");
  features.Post("/0/applyEdits", {{"gdbVersion", "plan"},
                                  {"sessionId", session},
                                  {"adds", R"([{"attributes": {"name": "one"}}, {"attributes": {"name": "two"}}])"}});
  // The session is editing this version, so an edit without its id is turned away. Row 1 has to
  // survive this for the last check.
  EXPECT_EQ(features.Post("/0/applyEdits", {{"gdbVersion", "plan"}, {"deletes", "[1]"}}).status, 409);
  // Row 2 alone is posted, so DEFAULT shows "two" while "one" still waits in the version.
  EXPECT_THAT(Await(ask("partialPost", {{"rows", R"([{"layerId": 0, "objectIds": [2]}])"}})).body,
              StartsWith(R"({"hasConflicts":false,"moment":)"));
  EXPECT_EQ(Join(Rows(wells, "name"), ","), "two");
  EXPECT_THAT(Await(ask("reconcile")).body, HasSubstr(R"("didPost":false,"status":"Completed")"));
  // A gateway may put its names into the address, but these rows were chosen there: all others would be posted, too.
  for (const char* name : {"objectIds", "fid"}) {
    EXPECT_THAT(server.Post(Format("%s/post?apikey=7&%s=1", version, name), {{"sessionId", session}}).body,
                HasSubstr(Format("'%s' is not known here.", name)));
  }
  // The full post adds what the partial one left behind, so both names are in DEFAULT now, and
  // "two" is not there twice.
  EXPECT_EQ(Await(ask("post")).At("status"), "Completed");
  EXPECT_EQ(Join(Rows(wells, "name"), ","), "one,two");
}

TEST(VersionProgram, GivesAVersionOnlyToAUserWhoHasAnAccount) {
  TestGeodatabase data;
  data.Create(Class("wells").History(Registration::BranchVersioned));
  const path configuration = data.Folder() / "host.json";
  WriteWholeFile(configuration, Format(R"({"accounts": [{"user": "ann", "tokenSha256": "%s"},
      {"user": "bob", "tokenSha256": "%s"}], "services": [{"map": "test.gpkg"}]})",
                                       Sha256Hex("ann"), Sha256Hex("bob")));
  const RunningProgram program({configuration});
  HttpClient server = program.Service("test", kType);
  const HttpResult made = server.Post("/create", {{"token", "ann"}, {"versionName", "plan"}});
  // Ann made the version and sends both requests, so the one that gives it away to bob has to come
  // last.
  const auto give = [&](const char* owner) {
    return server.Post("/versions/" + made.At("versionInfo/versionGuid").substr(1, 36) + "/alter",
                       {{"token", "ann"}, {"ownerName", owner}});
  };
  // The accounts list no bop, so the version must not go there; bob has an entry and gets it.
  EXPECT_THAT(give("bop").body, HasSubstr("There is no user bop."));
  EXPECT_EQ(give("bob").status, 200);
}

}  // namespace
}  // namespace kelvo::test
