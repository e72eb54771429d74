// Layers that are handed out once, and under lasting addresses.

#include "base/archive.h"
#include "host/jobs.h"
#include "support/gdal.h"
#include "support/plans.h"
#include "support/well_field.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;

// Holds members without the outer braces, so that callers can append more; what they append begins
// with a comma.
constexpr char kDurable[] =
    R"("syncModel": "none", "dataFormat": "json", "replicaOptions": {"returnDurableUrl": true})";

// The source starts without kelvo tables, and the last check looks at the source, not at the copy:
// an extract must leave nothing with such a name behind.
TEST(Extract, NeedsNeitherHistoryNorGlobalIdsAndRegistersNothing) {
  const auto data =
      TestGeodatabase::Foreign(ForeignFeatures("spots", "POINT", "name TEXT") +
                               Format("INSERT INTO spots(geom, name) VALUES (%s, 'Süd')", ShapeLiteral(Point(9, 53))));
  OfflineService service(data, {}, "Query,Extract", "");
  const path file = AsGeoPackage(service.FileOf(service.CreateReplica(R"("syncModel": "none", "geometry": null)")));
  EXPECT_EQ(GdalComplaints(file), "");
  EXPECT_THAT(Gdal({"ogrinfo", "-al", "-spat", "8", "52", "10", "54", file, "spots"}), HasSubstr("Süd"));
  EXPECT_THAT(data.Sql("SELECT count(*) FROM sqlite_master WHERE name LIKE 'kelvo%'"), ElementsAre("0"));
}

// The box has a perimeter of 8 and an area of 4, while the columns hold 7.5 and a text. Values
// worked out from the shape would therefore show at once; the copy must carry what the table
// holds.
TEST(Extract, LeavesAlonePlainColumnsThatAreNamedLikeMeasures) {
  const auto data = TestGeodatabase::Foreign(
      ForeignFeatures("lots", "POLYGON", "shape_length DOUBLE, shape_area TEXT") +
      Format("INSERT INTO lots VALUES (1, %s, 7.5, '3 acres')", ShapeLiteral(Box(0, 0, 2, 2))));
  OfflineService service(data, {}, "Query,Extract", "");
  const path file = AsGeoPackage(service.FileOf(service.CreateReplica(R"("syncModel": "none", "geometry": null)")));
  EXPECT_THAT(Gdal({"ogr2ogr", "-f", "CSV", "/vsistdout/", file, "-sql", "SELECT shape_length, shape_area FROM lots"}),
              HasSubstr("7.5,3 acres"));
}

TEST(Extract, LeavesOutTheShapesOfWhatTheMapShowsAsATable) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "nests", "geometry": "Polygon",
      "fields": [{"name": "bird", "type": "String"}]}]})");
  Insert(data.Open("nests"), {{"bird", "eagle"}, {"shape", Box(0, 0, 2, 2)}});
  OfflineService service(data, {}, kOfflineCapabilities, R"({"tables": [{"id": 0, "source": "nests"}]})");
  for (const char* model : {"none", "perReplica"}) {
    const auto copy = TestGeodatabase::CopyOf(
        service.FileOf(service.CreateReplica(Format(R"("syncModel": "%s", "geometry": null, "layers": [0],
                                         "layerQueries": {"0": {"queryOption": "all"}})",
                                                    model))));
    EXPECT_THAT(copy.Sql("SELECT bird FROM nests"), ElementsAre("eagle")) << model;
    EXPECT_THAT(copy.Sql("SELECT name FROM pragma_table_info('nests') WHERE name = 'shape'"), IsEmpty()) << model;
  }
}

TEST(Extract, ComesAsAZippedFolderOrAsJSON) {
  const WellField data;
  OfflineService service(data);
  const TempFolder folder;
  Unzip(service.FileOf(service.CreateReplica(R"("syncModel": "none", "dataFormat": "filegdb")")), folder.Path(),
        1 << 24);
  const std::vector<path> entries = ListFolder(folder.Path());
  const ComPtr<IWorkspace> copy = OpenWorkspace(kFolderGeodatabaseFactory, entries.at(0).native());
  const ComPtr<ITable> wells = copy->OpenTable("wells");
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("Near", "Other"));

  // Here the answer only names the document, which carries the rows. Neither extract is
  // registered, so the list of replicas stays empty, and the two requests leave two files.
  const Answer answer = service.CreateReplica(R"("syncModel": "none", "dataFormat": "featureCollection")");
  EXPECT_EQ(KeysOf(answer.json), "transportType,responseType,replicaName,URL");
  const Answer document = service.DocumentAt(service.FileOf(answer));
  EXPECT_EQ(KeysOf(document.json), "replicaName,replicaID,transportType,responseType,replicaServerGen,layers");
  EXPECT_EQ(document.At("layers/0/features/*/attributes/name"), "Near,Other");
  EXPECT_EQ(service.Ask("replicas").body, "[]");
  EXPECT_EQ(service.OutputFiles().size(), 2u);
}

TEST(DurableExtract, KeepsItsAddressAndIsMadeAnewOnlyAfterEditsOfItsLayers) {
  WellField data;
  OfflineService service(data);
  const String request = Format(R"(%s, "returnAttachments": true, "returnAttachmentsDataByUrl": false)", kDurable);
  const String url = service.CreateReplica(request).At("URL");
  ASSERT_THAT(url, MatchesRegex(".*/DurableUrl/[0-9a-f]{32}\\.json"));
  // The generation in the document tells each making from the others.
  const auto fetch = [&] {
    // The insert moves the geodatabase on without touching the rows handed out, so a comparison
    // with its latest moment alone would make the document anew needlessly.
    Insert(data.trees, {{"name", "Elm"}});
    EXPECT_EQ(service.CreateReplica(request).At("URL"), url);
    return service.BytesAt(service.FileAt(url));
  };
  const String first = service.BytesAt(service.FileAt(url));
  EXPECT_EQ(fetch(), first);

  Update(data.wells, 1, {{"name", "Renamed"}});
  EXPECT_THAT(fetch(), HasSubstr("Renamed"));
  // Only an attachment is added, and that has to count as an edit of the layer.
  data.photos->Add(1, {.name = "second.png", .data = "x"});
  const String withPhoto = fetch();
  EXPECT_THAT(withPhoto, HasSubstr("second.png"));
  // Without the file that stands beside it the document is not reused, even though wells has not
  // changed since.
  RemoveTree(service.FileAt(url + ".meta.json"));
  EXPECT_NE(fetch(), withPhoto);

  const String statusUrl = service.CreateReplica(request + R"(, "async": true)").At("statusUrl");
  RunJobs(service.Host(), 0);
  EXPECT_EQ(service.Ask(statusUrl.substr(statusUrl.find("jobs/"))).At("resultUrl"), url);
  // Just the document and its .meta.json remain: the photos are held inside the document, and a
  // new making replaces the old one.
  EXPECT_EQ(service.OutputFiles().size(), 2u);
}

// There has been no edit whose moment could be compared, and the lasting address must be given all
// the same.
TEST(DurableExtract, TakesALayerThatNeverHadARow) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "wells", "geometry": "Point"}]})");
  OfflineService service(data, {}, kOfflineCapabilities, "");
  EXPECT_THAT(service.CreateReplica(kDurable).At("URL"), HasSubstr("DurableUrl"));
}

TEST(DurableExtract, IsNotReusedOnceTheMapHidesMore) {
  const WellField data;
  OfflineService open(data, {}, kOfflineCapabilities, R"({"layers": [{"id": 0, "source": "wells"}]})"), closed(data);
  const path before = open.FileOf(open.CreateReplica(kDurable));
  ASSERT_THAT(open.BytesAt(before), HasSubstr("hush"));
  // Puts the file made for the open map where the other service keeps its own. The equal file
  // names show that the name does not depend on the map, so the difference has to be noticed by
  // other means, or hidden rows would be handed out.
  std::filesystem::copy(before.parent_path(), closed.Host().OutputFolder("test") / "DurableUrl");
  const path after = closed.FileOf(closed.CreateReplica(kDurable));
  EXPECT_EQ(after.filename(), before.filename());
  EXPECT_THAT(closed.BytesAt(after), Not(HasSubstr("hush")));
}

// A lasting file is kept and given to later readers too. Rows chosen by the caller or the clock
// could be wrong for the next one, so the service falls back to an ordinary file without an error.
// The last case switches lasting addresses off by a property.
TEST(DurableExtract, IsNotGivenWhereRowsDependOnWhoAsksOrWhen) {
  const struct {
    Settings properties;
    const char *map, *members;
  } cases[] = {
      {OnlyOwnRows(), WellField::kMap, ""},
      {{}, R"({"layers": [{"id": 0, "source": "wells", "definition": "creator = CURRENT_USER"}]})", ""},
      {{}, WellField::kMap, R"(, "layerQueries": {"0": {"where": "creator = current_user"}})"},
      {{}, R"({"layers": [{"id": 0, "source": "wells", "definition": "created < CURRENT_TIMESTAMP"}]})", ""},
      {{}, WellField::kMap, R"(, "layerQueries": {"0": {"where": "created < current_date + interval '1' day"}})"},
      {{{"enableDurableUrl", "false"}}, WellField::kMap, ""},
  };
  const WellField data;
  for (const auto& [properties, map, members] : cases) {
    OfflineService service(data, properties, kOfflineCapabilities, map);
    const path file = service.FileOf(service.CreateReplica(String(kDurable) + members));
    EXPECT_THAT(file.native(), Not(HasSubstr("DurableUrl"))) << map << members;
  }
}

}  // namespace
}  // namespace kelvo::test
