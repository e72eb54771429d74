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
  OutputFile first, second;
  ASSERT_OK(NameOutputFile("/out/town/", "http://h/output/", "_opx_qv", "json", &first));
  ASSERT_OK(NameOutputFile("/out/town", "http://h/output/", "_opx_qv", ".json", &second));
  EXPECT_THAT(first.path, MatchesRegex("/out/town/_opx_qv[0-9a-f]{32}\\.json"));
  EXPECT_EQ(second.url, "http://h/output/" + path(second.path).filename().native());
  EXPECT_EQ(first.path.size(), second.path.size());
  EXPECT_NE(first.path, second.path);
}

TEST(OutputFiles, OnlyFilesInsideTheDirectoryHaveAnAddress) {
  String url;
  ASSERT_OK(GetOutputFileUrl("/out/town/", "http://h/o/", "/out/town/sub/a.zip", &url));
  EXPECT_EQ(url, "http://h/o/sub/a.zip");
  for (const char* file : {"/out/town", "/out/town/", "/out/town2/a.zip", "/out/town/../a.zip", "/etc/some/passwd"}) {
    EXPECT_EQ(GetOutputFileUrl("/out/town/", "http://h/o/", file, &url), E_FAIL) << file;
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

  UploadItem Upload(std::string_view name, std::string_view bytes) {
    const path file = state.Path() / "sent";
    Must(WriteWholeFile(file, bytes));
    UploadItem item;
    Must(StoreUpload(file.native(), name, &item));
    return item;
  }

  TempFolder state;
  HostConfiguration host{.state = state.Path()};
  ServiceDefinition service{.name = "town"};
  RequestScope request{Environment(), &host, &service};
};

TEST_F(Uploads, EditsAreReadFromTheirFile) {
  ComPtr<IJSONObject> edits;
  uint64_t size = 0;
  ASSERT_OK(OpenUploadedJson(Upload("edits.json", R"({"deletes":[1]})").id, edits.Out(), &size));
  EXPECT_EQ(edits->Kind("deletes"), JSONKind::array);
  EXPECT_EQ(size, 15u);
}

TEST_F(Uploads, EditsThatCannotBeReadAreNotNoEdits) {
  const UploadItem gone = Upload("edits.json", "{}");
  Must(RemoveTree(path(gone.folder) / gone.fileName));
  for (const String& id : {gone.id, Upload("a.json", "").id, Upload("a.json", R"({"adds":[)").id, String("unknown"),
                           String("../sent"), String("http://localhost/edits.json")}) {
    ComPtr<IJSONObject> edits;
    EXPECT_TRUE(Failed(OpenUploadedJson(id, edits.Out()))) << id;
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
  std::unique_ptr<HttpServer> server;
  ASSERT_OK(HttpServer::Start({.port = 0}, portal, &server));
  host.portalUrl = Format("http://127.0.0.1:%d", server->Port());
  UploadedItemData item;
  portal.name = "folder/..";
  EXPECT_EQ(FetchPortalItem("a1", &item), E_FAIL);

  portal.name = "../../wells.csv";
  ASSERT_OK(FetchPortalItem("a1", &item));
  const path file = item.localPath;
  EXPECT_EQ(file, item.folder->Path() / "wells.csv");
  EXPECT_EQ(item.size, 4u);
  item = {};
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(Uploads, AZipGivesItsGeodatabase) {
  const path source = state.Path() / "data.gdb", note = state.Path() / "a.txt";
  Must(WriteWholeFile(source / "content", "rows"));
  Must(WriteWholeFile(note, "note"));
  Must(Zip(state.Path() / "data.ZIP", std::vector<path>{note, source}));

  const TempFolder unpacked(state.Path() / "not.gdb");
  path found;
  EXPECT_EQ(UnpackUploadedZip(note, unpacked), E_FAIL);
  EXPECT_EQ(FindGdbFolder(unpacked.Path(), &found), S_FALSE);
  ASSERT_OK(UnpackUploadedZip(state.Path() / "data.ZIP", unpacked));
  ASSERT_OK(FindGdbFolder(unpacked.Path(), &found));
  EXPECT_EQ(found, unpacked.Path() / "data.gdb");
}

}  // namespace
}  // namespace orvane
