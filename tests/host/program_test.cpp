/*
 * The tests run the program as a process of its own and judge it from outside, by its output, log,
 * exit code, HTTP answers and files. The fixture creates a geodatabase with the class "wells" for
 * each test, and Write puts further files beside it, so that maps and host files can name
 * "test.gpkg" without a path.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/hash.h"
#include "base/text.h"
#include "support/geodatabase.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;

class ProgramTest : public ::testing::Test {
 protected:
  ProgramTest() { data.Create(Class("wells").Points()); }

  String Write(const char* name, std::string_view text) {
    WriteWholeFile(data.Folder() / name, text);
    return data.Folder() / name;
  }

  TestGeodatabase data;
};

TEST_F(ProgramTest, TellsFilesApartByContentAndEndsCleanly) {
  // The endings mislead on purpose: a map is called .gpkg and a host file .map, so only their
  // content can tell them apart. The service is still named after the file, "streets".
  const String map =
      Write("streets.gpkg",
            R"({"kelvoMap": 1, "database": "test.gpkg", "layers": [{"id": 4, "name": "Deep", "source": "wells"}]})");
  const String host = Write("host.map", R"({"port": 1, "services": [{"name": "city/wells", "map": "test.gpkg"}]})");
  RunningProgram program({data.Path(), map, host});
  EXPECT_THAT(program.Output(), HasSubstr(program.Url() + "/rest/services"));
  EXPECT_EQ(program.Service("test", "MapServer").Get("/layers/0").At("name"), "wells");
  EXPECT_EQ(program.Service("streets", "MapServer").Get("/layers/4").At("name"), "Deep");
  EXPECT_EQ(program.Service("city/wells", "MapServer").Get("/layers/0").At("name"), "wells");

  // Stays open and silent while the program is stopped, which must neither wait for it nor leave
  // it behind.
  const RawConnection idle(program.Port());
  EXPECT_EQ(program.Stop(), 0);
  EXPECT_THAT(program.Log(), ::testing::Not(HasSubstr("still alive")));
}

TEST_F(ProgramTest, OffersOnlyReadingOnAFileThatIsNotToBeWritten) {
  data->Seal();
  // 0444 lets everybody read and nobody write, though root is not bound by it.
  chmod(data.Path().c_str(), 0444);
  const RunningProgram program({data.Path()});
  EXPECT_EQ(program.Service("test").Get("/").At("capabilities"), "Query,Extract");
  EXPECT_THAT(program.Output(), HasSubstr("the server may not write to " + String(data.Path())));
  EXPECT_EQ(program.Service("test").Post("/0/addFeatures", {{"features", "[{}]"}}).status, 403);
  // Extracting is a POST as well, but it leaves the data alone and so must still work.
  const HttpResult extract = program.Service("test").Post("/createReplica", {{"layers", "0"}, {"syncModel", "none"}});
  EXPECT_EQ(extract.status, 200) << extract.body;
  // Shows that the refused addFeatures left no row.
  EXPECT_EQ(program.Service("test").Get("/0/query", {{"where", "1=1"}, {"returnCountOnly", "true"}}).At("count"), "0");
}

TEST_F(ProgramTest, KeepsTokensOffTheDiskAndItsFilesFromOtherUsers) {
  constexpr char kToken[] = "open-sesame";
  const path state = data.Folder() / "state";
  // The host file holds only the hash, so the token itself reaches the program through the
  // requests alone.
  const String host = Write("host.json", Format(R"({"accounts": [{"user": "ann", "tokenSha256": "%s"}],
      "services": [{"map": "test.gpkg", "access": "accounts"}]})",
                                                Sha256Hex(kToken)));
  const RunningProgram program({host, "--state", state, "--log-level", "100"});
  const String status = program.Service("test").Post("/0/append", {{"token", kToken}}).At("statusUrl");
  // The status address does not carry the token: it is refused as it stands and works when the
  // token is added.
  EXPECT_EQ(HttpClient().Get(status).status, 401);
  EXPECT_EQ(HttpClient().Get(status, {{"token", kToken}}).status, 200);

  // Gathers the detailed log and the files directly in the state folder, to search them all for
  // the token at the end.
  String stored = program.Log();
  for (const auto& entry : std::filesystem::directory_iterator(state)) {
    using std::filesystem::perms;
    // Any bit for group or others fails: 0600 passes, 0640 does not.
    EXPECT_EQ(entry.status().permissions() & (perms::group_all | perms::others_all), perms::none) << entry.path();
    if (entry.is_regular_file()) stored += ReadWholeFile(entry);
  }
  EXPECT_EQ(stored.find(kToken), stored.npos);
}

TEST_F(ProgramTest, SaysWhyItDoesNotStart) {
  // Keeps its port occupied for the last case, which asks for the same one.
  const RunningProgram first({data.Path()});
  // Mistakes on the command line end with 2, trouble with files, services or the port with 1.
  const struct {
    std::vector<String> arguments;
    int exitCode;
    const char* complaint;
  } cases[] = {
      {{}, 2, "Usage:"},
      {{"--prot", "1", data.Path()}, 2, "Unknown option --prot"},
      {{data.Path(), "--port=x"}, 2, "--port needs a number"},
      {{"absent.gpkg"}, 1, "absent.gpkg: there is no such file"},
      {{Write("notes.txt", "no map")}, 1, "No service could be started"},
      {{Write("host.json", R"({"services": 1})")}, 1, "host.json: services must be a list"},
      {{data.Path(), Write("test.json", "{}")}, 1, "'test' is already in use"},
      {{data.Path(), "--port", std::to_string(first.Port())}, 1, "Cannot listen on 127.0.0.1"},
  };
  for (const auto& [arguments, exitCode, complaint] : cases) {
    RunningProgram program(arguments);
    // These programs end by themselves; Stop serves to get their exit code.
    EXPECT_EQ(program.Stop(), exitCode) << complaint;
    EXPECT_THAT(program.Log(), HasSubstr(complaint));
  }
}

}  // namespace
}  // namespace kelvo::test
