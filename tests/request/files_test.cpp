/*
 * Checks how files that a service writes or receives are named, found and removed. The output
 * tests work on paths alone. The upload tests run inside a RequestScope whose host keeps its state
 * in a temporary folder: they store a file and open it by its id, fetch an item from a small HTTP
 * server, or unpack an archive.
 */
#include <gmock/gmock.h>

#include "base/archive.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/http/server.h"
#include "host/uploads.h"
#include "request/output_files.h"
#include "request/uploads.h"
#include "support/published_wells.h"

namespace orvane {
namespace {

using namespace test;
using ::testing::MatchesRegex;

TEST(OutputFiles, GetNewNamesUnderTheVirtualDirectory) {
  // A slash after the directory and a dot before the extension may be there or not; the two calls
  // differ in both, and the paths still have the same length.
  const OutputFile first = NameOutputFile("/out/town/", "http://h/output/", "_opx_qv", "json");
  const OutputFile second = NameOutputFile("/out/town", "http://h/output/", "_opx_qv", ".json");
  EXPECT_THAT(first.path, MatchesRegex("/out/town/_opx_qv[0-9a-f]{32}\\.json"));
  EXPECT_EQ(second.url, "http://h/output/" + path(second.path).filename().native());
  EXPECT_EQ(first.path.size(), second.path.size());
  EXPECT_NE(first.path, second.path);
}

TEST(OutputFiles, OnlyFilesInsideTheDirectoryHaveAnAddress) {
  EXPECT_EQ(GetOutputFileUrl("/out/town/", "http://h/o/", "/out/town/sub/a.zip"), "http://h/o/sub/a.zip");
  // Refused are the directory itself, a neighbour that merely begins with the same letters, and a
  // path that leaves through "..".
  for (const char* file : {"/out/town", "/out/town/", "/out/town2/a.zip", "/out/town/../a.zip", "/etc/some/passwd"}) {
    EXPECT_THROW(GetOutputFileUrl("/out/town/", "http://h/o/", file), HResultError) << file;
  }
}

// Runs inside a request to a service of a host.
class Uploads : public ::testing::Test {
 protected:
  static ComPtr<IPropertySet> Environment() {
    ComPtr<IPropertySet> environment;
    Must(CreatePropertySet(environment.Out()));
    Must(environment->SetProperty(kServiceNameKey, "town"));
    return environment;
  }

  // Each call overwrites the same "sent" file, so what is stored must not depend on it afterwards.
  UploadItem Upload(std::string_view name, std::string_view bytes) {
    const path file = state.Path() / "sent";
    WriteWholeFile(file, bytes);
    return StoreUpload(file.native(), name);
  }

  // The order matters: the host takes its path from the folder, and the request points to host and
  // service, so it is built last and destroyed first.
  TempFolder state;
  HostConfiguration host{.state = state.Path()};
  ServiceDefinition service{.name = "town"};
  RequestScope request{Environment(), &host, &service};
};

TEST_F(Uploads, EditsAreReadFromTheirFile) {
  const String id = Upload("edits.json", R"({"deletes":[1]})").id;
  EXPECT_EQ(OpenUploadedJson(id)->Kind("deletes"), JSONKind::array);
  uint64_t size = 0;
  OpenUpload(id, &size);
  EXPECT_EQ(size, 15u);
}

TEST_F(Uploads, EditsThatCannotBeReadAreNotNoEdits) {
  const UploadItem gone = Upload("edits.json", "{}");
  // The id stays known while its file is gone.
  RemoveTree(path(gone.folder) / gone.fileName);
  // Next come an empty file, JSON that breaks off, and three ids that no upload has given out.
  // Each must throw, as an empty result would pass for a request without edits.
  for (const String& id : {gone.id, Upload("a.json", "").id, Upload("a.json", R"({"adds":[)").id, String("unknown"),
                           String("../sent"), String("http://localhost/edits.json")}) {
    EXPECT_THROW(OpenUploadedJson(id), HResultError) << id;
  }
}

// An item's name is what the test wants; its data is "rows".
struct Portal : HttpResponder {
  HttpAnswer Answer(HttpRequest& request) const override {
    const bool isData = request.Target().ends_with("/data");
    return {200, {}, "text/plain", Variant::FromBytes(isData ? "rows" : Format(R"({"name": "%s"})", name))};
  }
  HttpAnswer Refusal(int32_t status) const override { return {status}; }

  String name;
};

TEST_F(Uploads, APortalItemStaysInItsFolderAndGoesWithIt) {
  Portal portal;
  // Port 0 lets the system pick a free one, which the next line asks for. The server answers from
  // the portal, which therefore has to outlive it.
  const auto server = HttpServer::Start({.port = 0}, portal);
  host.portalUrl = Format("http://127.0.0.1:%d", server->Port());
  // The last part of this name is "..", which cannot name a file; the later name is cut down to
  // its last part.
  portal.name = "folder/..";
  EXPECT_THROW(FetchPortalItem("a1"), HResultError);

  portal.name = "../../wells.csv";
  UploadedItemData item = FetchPortalItem("a1");
  const path file = item.localPath;
  EXPECT_EQ(file, item.folder->Path() / "wells.csv");
  EXPECT_EQ(item.size, 4u);
  // Letting go of the item removes its folder, so the path was copied before.
  item = {};
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(Uploads, AZipGivesItsGeodatabase) {
  const path source = state.Path() / "data.gdb", note = state.Path() / "a.txt";
  WriteWholeFile(source / "content", "rows");
  WriteWholeFile(note, "note");
  Zip(state.Path() / "data.ZIP", std::vector<path>{note, source});

  // The target itself ends in ".gdb", yet only a folder inside it may be found.
  const TempFolder unpacked(state.Path() / "not.gdb");
  EXPECT_THROW(UnpackUploadedZip(note, unpacked), HResultError);
  EXPECT_EQ(FindGdbFolder(unpacked.Path()), std::nullopt);
  UnpackUploadedZip(state.Path() / "data.ZIP", unpacked);
  EXPECT_EQ(FindGdbFolder(unpacked.Path()), unpacked.Path() / "data.gdb");
}

}  // namespace
}  // namespace orvane
