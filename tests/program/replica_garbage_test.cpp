// Garbage in the requests about replicas and changes, in their uploaded files, and in layer packages.

#include <random>

#include "base/archive.h"
#include "com/class_table.h"
#include "faces/packages/layer_package.h"
#include "program/garbage.h"
#include "service/graphic_orvane.h"
#include "support/field_copy.h"
#include "support/seed.h"
#include "support/well_field.h"
#include "xml/namespaces.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// Each is cut off, or has a few bytes overwritten that are no mere filling.
std::vector<String> Damaged(const String& bytes, int count) {
  std::mt19937 random(Seed(1));
  std::vector<String> all(count, bytes);
  for (String& one : all) {
    for (int left = 3; left > 0;) {
      char& byte = one[random() % one.size()];
      if (byte != 0 && byte != '\xFF') byte = static_cast<char>(--left == 0 ? 0xFF : random());
    }
    if (random() % 8 == 0) one.resize(random() % one.size());
  }
  return all;
}

// No answer and no file that it names may hold a hidden value or the row outside of the definition.
class ReplicaGarbage : public ::testing::Test {
 protected:
  ReplicaGarbage() {
    // Whoever asks what time it is moves the file's clock on.
    for (const char* table : {"kelvo_geodatabase", "kelvo_told"}) feeder.unwatched.emplace_back(table);
    feeder.moreValues = {"secret LIKE 'h%'"};
    feeder.judge = [](const HttpResult& answer) {
      const String url = answer.At(answer.At("URL") == "absent" ? "resultUrl" : "URL");
      const HttpResult file = url.starts_with("http") ? HttpClient().Get(url) : answer;
      EXPECT_EQ(file.status, answer.status);
      EXPECT_THAT(file.body, Not(::testing::AnyOf(HasSubstr("hush"), HasSubstr("Unshown"))));
    };
  }

  void TearDown() override {
    EXPECT_EQ(data.Sql("SELECT group_concat(secret) FROM wells WHERE secret NOT NULL").at(0),
              "hushNear,hushOther,hushUnshown,hushFar");
    EXPECT_EQ(program.Stop(), 0);
  }

  String MakeHost() const {
    WriteWholeFile(data.Folder() / "map.json",
                   Replace(WellField::kMap, R"({"spatialR)", R"({"kelvoMap": 1, "database": "test.gpkg", "spatialR)"));
    const path host = data.Folder() / "host.json";
    WriteWholeFile(host, Format(R"({"services": [{"name": "test", "map": "map.json", "extensions": {"Orvane":
        {"capabilities": "%s"}}}]})",
                                kOfflineCapabilities));
    return host;
  }

  FieldCopy TakeOffline() {
    const HttpResult made = client.Post(
        "/createReplica",
        {{"layers", "0,3"}, {"geometry", "0,0,10,10"}, {"returnAttachments", "true"}, {"syncModel", "perLayer"}});
    WriteWholeFile(data.Folder() / "fetched", HttpClient().Get(made.At("URL")).body);
    return FieldCopy(data.Folder() / "fetched");
  }

  String Upload(const String& bytes) {
    return client.PostFile("/uploads/upload", {"file", "sent", "", bytes}).At("item/itemID");
  }

  static Request Synchronisation(const FieldCopy& copy) {
    return {"/synchronizeReplica", {{"replicaID", copy.Id()}, {"syncLayers", copy.SyncLayers()}}};
  }

  WellField data{Registration::ArchivingOnly};
  RunningProgram program{{"--log-level", "0", MakeHost()}};
  HttpClient client = program.Service("test");
  GarbageFeeder feeder{program, "test", "Orvane", data.Path()};
};

const Request kReplica = {"/createReplica", {{"layers", "[0]"}, {"geometry", "0,0,10,10"}, {"syncModel", "perLayer"}}};

TEST_F(ReplicaGarbage, InCreateReplica) {
  feeder.moreKeys = {"replicaSR", "datumTransformations", "requestUploadId", "syncDirection"};
  feeder.Feed(kReplica);
}

TEST_F(ReplicaGarbage, InTheChoiceOfRowsAndFields) {
  constexpr char kQueries[] = R"({"0": {"queryOption": "useFilter", "where": "a = 1", "fields": ["name"]}})";
  std::vector<String> values = SpoiltDocuments(kQueries);
  for (const char* spoilt : {"secret", "1=0) OR (b = 0", "(SELECT secret FROM wells) > ''"}) {
    for (const char* sound : {"a = 1", "name"}) values.push_back(Replace(kQueries, sound, spoilt));
  }
  feeder.FeedOnly("layerQueries", values, kReplica.With("dataFormat", "json").With("layerQueries", kQueries));
}

TEST_F(ReplicaGarbage, InRegisteringAndUnregistering) {
  const FieldCopy copy = TakeOffline();
  for (const char* form :
       {R"({"registerExistingData": {"refReplicaId": "%1", "refLayerServerGens": [{"id": 0, "serverGen": %2}]}})",
        R"({"registerReplicaForServer": {"refReplicaServerGen": %2}, "syncDataOptions": 8})"}) {
    const String options = Format(form, copy.Id(), copy.Generation());
    feeder.FeedOnly("replicaOptions", SpoiltDocuments(options),
                    kReplica.With("targetType", "server").With("replicaOptions", options));
  }
  feeder.Feed([&] { return Request{"/unregisterReplica", {{"replicaID", TakeOffline().Id()}}}; });
}

TEST_F(ReplicaGarbage, InSynchronizeReplica) {
  const FieldCopy copy = TakeOffline();
  for (const int well : {1, 3}) Update(data.wells, well, {{"a", 5}});
  feeder.moreKeys = {"requestUploadId"};
  feeder.Feed(Synchronisation(copy));
}

TEST_F(ReplicaGarbage, InEditsAsJSON) {
  const FieldCopy copy = TakeOffline();
  const String edits = Format(R"([{"id": 0, "features": {"deleteIds": [%1],
      "adds": [{"attributes": {"global_id": %1, "b": 2}, "geometry": {"type": "Point", "coordinates": [5, 5]}}]},
      "attachments": {"adds": [{"globalId": %2, "parentGlobalId": %1, "name": "a", "data": "YWJj", "uploadId": ""}]}},
      {"id": 3, "features": {"updates": [{"attributes": {"global_id": "%3", "well": %1}, "geometry":
      {"type": "Point", "coordinates": [5, 5]}}]}}])",
                              '"' + Id(1) + '"', '"' + Id(2) + '"', copy.Value("SELECT global_id FROM visits"));
  feeder.FeedOnly("edits", SpoiltDocuments(edits),
                  Synchronisation(copy).With("dataFormat", "json").With("edits", edits));
}

TEST_F(ReplicaGarbage, InExtractChanges) {
  const String generation = std::to_string(TakeOffline().Generation());
  for (const int well : {1, 3}) Update(data.wells, well, {{"a", 5}});
  const Request request = {"/extractChanges", {{"layers", "[0]"}, {"returnIdsOnly", "true"}}};
  feeder.Feed(request.With("layerServerGens", Format(R"([{"id": 0, "serverGen": %s}])", generation))
                  .With("fieldsToCompare", R"({"fields": ["a"]})"));

  const Request job = request.With("returnIdsOnly", "false").With("serverGens", Format("[%s, -1]", generation));
  feeder.FeedOnly("serverGens", SpoiltDocuments(Format("[%s, -1]", generation)), job);
  for (const char* key : {"outSR", "gdbVersion"}) feeder.FeedOnly(key, HostileValues(), job);
}

TEST_F(ReplicaGarbage, InUploadedDeltas) {
  FieldCopy copy = TakeOffline();
  copy.Run(Format(R"(INSERT INTO wells(name, b, shape) VALUES('New', 2, %s); UPDATE wells SET a = 7;
                     UPDATE wells_attachments SET data = x'00'; DELETE FROM visits)",
                  ShapeLiteral(Point(5, 5), kTestReference)));
  const path sound = copy.MakeUpload(), spoilt = data.Folder() / "spoilt";
  std::vector<String> files = Damaged(ReadWholeFile(sound), 40);
  for (const char* sql : {
           "UPDATE T_WELLS_Inserts SET shape = x'47500001110F000001030000000100000000FFFF7F'",
           "UPDATE T_WELLS_Updates SET kelvo_changed = '[null, 7, [[]], \"secret\", \"object_id\"]'",
           "ALTER TABLE T_WELLS_Updates ADD secret DEFAULT 'x'; UPDATE T_WELLS_Updates SET kelvo_changed = NULL",
           "UPDATE T_WELLS_Updates SET global_id = 'x'') OR (''1''=''1', a = x'FF', name = CAST(x'FF' AS TEXT)",
           "ALTER TABLE T_WELLS_Inserts DROP global_id",
           "DROP TABLE T_VISITS_Deletes; CREATE VIEW T_VISITS_Deletes AS WITH RECURSIVE n(OID, GlobalID) AS "
           "(SELECT 1, '' UNION ALL SELECT * FROM n) SELECT * FROM n",
           "ALTER TABLE kelvo_delta RENAME TO was; CREATE VIEW kelvo_delta AS WITH RECURSIVE n AS "
           "(SELECT * FROM was UNION ALL SELECT * FROM n) SELECT * FROM n ORDER BY 1",
           "UPDATE kelvo_delta_table SET last_change = 9e18, layer_id = -1, is_attachment = NOT is_attachment",
           "UPDATE kelvo_delta_table SET name = '\"; DROP TABLE wells; --' WHERE id = 1",
           "CREATE TABLE kelvo_delta_result AS SELECT 1 table_id, 0 kind, NULL global_id, -1 object_id, 1e99 code, "
           "x'FF00' description UNION ALL VALUES(1, 9, '', 5, 0, '')",
           "UPDATE gpkg_spatial_ref_sys SET organization = '', definition = '+proj=longlat +nadgrids=/etc/passwd'",
           "UPDATE gpkg_geometry_columns SET column_name = 'name', srs_id = 7",
           "DELETE FROM kelvo_delta",
       }) {
    CopyFileTo(sound, spoilt);
    RunInFile(spoilt, sql);
    files.push_back(ReadWholeFile(spoilt));
  }
  std::vector<String> ids;
  for (const String& bytes : files) ids.push_back(Upload(bytes));
  const Request request = Synchronisation(copy).With("editsUploadId", Upload(ReadWholeFile(sound)));
  feeder.FeedOnly("editsUploadId", ids, request.With("editsUploadFormat", "sqlite"));

  // The same where JSON is awaited.
  ids = {ids.front(), Upload(Repeated("[", 100'000)), Upload(R"([{"id": 0, "features": {"adds": [{"attrib)")};
  for (const char* key : {"editsUploadId", "requestUploadId"}) {
    for (const String& id : ids) EXPECT_EQ(client.Post(request.address, request.With(key, id).form).status, 400) << key;
  }

  // And in archives, over SOAP.
  const path archive = data.Folder() / "delta.zip";
  Zip(archive, {&sound, 1});
  const auto import = [&](const String& bytes) {
    return HttpClient(program.Url())
        .PostBody("/services/test/Orvane",
                  Format(R"(<Envelope><Body><ImportReplicaDataChanges xmlns="%s">
        <SourceType>kelvoReplicaImportSourceDeltaFileGdb</SourceType><ReconcilePolicy>kelvoReconcilePolicyNone</ReconcilePolicy>
        <Data><Compressed>true</Compressed><TransportType>0</TransportType><EmbeddedData>%s</EmbeddedData></Data>
        </ImportReplicaDataChanges></Body></Envelope>)",
                         PresentNamespace(), EncodeBase64(bytes)),
                  "text/xml")
        .body;
  };
  EXPECT_THAT(import(ReadWholeFile(archive)), HasSubstr("<Result>"));
  for (const String& bytes : Damaged(ReadWholeFile(archive), 20)) EXPECT_THAT(import(bytes), HasSubstr("Fault"));
}

// Only clients in the same process read one.
TEST(LayerPackageGarbage, IsRefusedOrReadAndWritesNothingOutsideOfItsFolders) {
  const WellField data;
  const OfflineService service(data);
  ComPtr<orvane::IReplicationHelper> helper;
  Must(CreateObject(orvane::kReplicationHelperClass.id, helper.Out()));
  const TempFolder root;
  const path content = root.Path() / "content", archive = root.Path() / "package.zip";
  const std::vector<String> tables = {"wells", "visits"};
  Must(helper->WriteLayerPackageContent(service.Service().map.map, nullptr, {}, tables, content.native()));

  const auto read = [&] {
    const path work = root.Path() / "a/work", layers = root.Path() / "a/layers";
    const auto receive = [&](const orvane::PackageDescription&, IWorkspace** target) {
      return ComPtr(data.Get()).CopyTo(target);
    };
    const HRESULT result = helper->ReadLayerPackage(receive, archive.native(), false, work.native(), layers.native());
    ClearErrorInfo();
    for (const path& folder : {work, layers}) RemoveTree(folder);
    EXPECT_THAT(FilesBelow(root.Path()),
                ::testing::UnorderedElementsAre("package.zip", "wells.lyr", "LayerTableAssociations.dat"));
    return Succeeded(result);
  };
  const auto zip = [&] {
    RemoveTree(archive);
    Zip(archive, {&content, 1});
  };
  for (const path& file : {content / "Layers/wells.lyr", content / "LayerTableAssociations.dat", archive}) {
    zip();
    ASSERT_TRUE(read());
    const String sound = ReadWholeFile(file);
    int refused = 0;
    for (const String& bytes : Damaged(sound, 100)) {
      WriteWholeFile(file, bytes);
      if (file != archive) zip();
      refused += !read();
    }
    EXPECT_GT(refused, 0) << file;
    WriteWholeFile(file, sound);
  }
}

}  // namespace
}  // namespace kelvo::test
