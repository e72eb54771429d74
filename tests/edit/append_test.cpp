/*
 * Loads rows in bulk into the layers and tables of a geodatabase, from CSV, PBF and geodatabase
 * sources, as plain inserts, as upserts and with truncation, and checks what arrives. Tests that
 * go over HTTP build a ServedSites, which creates the tables, writes a map and a host
 * configuration beside them and starts the program on these. Its Append uploads the bytes, posts
 * the job and polls the status address until the job ends; the test then reads the tables
 * directly. Other tests ask a TestService, or hand appenders to PerformAppend inside PerformEdit,
 * where they can reach the edit session. Expected object ids rest on the two rows that Sites
 * inserts first, so the first appended site is number 3.
 */
#include <gmock/gmock.h>

#include "base/archive.h"
#include "base/hash.h"
#include "base/process.h"
#include "edit/append/append_engine.h"
#include "geodatabase/features.pb.h"
#include "geodatabase/history.h"
#include "geodatabase/pbf_edits.h"
#include "host/http/server.h"
#include "service/graphic_orvane.h"
#include "support/pbf_values.h"
#include "support/running_program.h"
#include "support/test_service.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// kOld is stored with the first site, while kGiven belongs to no row until a test brings it. Upper
// case within braces is the form in which global ids are expected back, even when a source gives
// them in lower case and without braces.
constexpr char kOld[] = "{11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA}", kGiven[] = "{22222222-BBBB-4BBB-8BBB-BBBBBBBBBBBB}";
constexpr char kByLonLat[] = R"({"coordinateFieldType":"XY","longitudeFieldName":"lon","latitudeFieldName":"lat"})";

// Layer 0 with the sites "ab" (1) and "O'Hara" (2), and the empty table 1.
struct Sites {
  explicit Sites(Registration registration = Registration::NotVersioned) {
    Class wanted("sites");
    // "code" can serve as upsertMatchingField, while "depth" is refused there as not unique,
    // although both are indexed. The range makes 99 the greatest depth, so tests use 100 and 200
    // for rows that must fail.
    wanted.Points(4326).Text("code", 10).Indexed(true).Integer("depth", Range("depths", 0, 99)).Indexed();
    sites = data.Create(wanted.Text("note").Date("seen").Tracked().History(registration));
    notes = data.Create(Class("notes").Text("note").History(registration));
    // The order of the two inserts fixes the object ids 1 and 2. The apostrophe in "O'Hara" would
    // end an SQL text early if a key were pasted into a statement without quoting, and its missing
    // note shows as null in the expectations.
    Insert(sites, {{"code", "ab"}, {"depth", 1}, {"note", "kept"}, {"shape", Point(1, 1)}, {"global_id", kOld}});
    Insert(sites, {{"code", "O'Hara"}, {"depth", 2}, {"shape", Point(2, 2)}});
  }

  // Gives the first vertex, which for a point is the point itself. The row must have a shape;
  // where a null shape is expected, tests ask ValueOf instead.
  Vertex PlaceOf(int64_t id) const { return ShapeOf(ValueOf(sites, id, "shape")).VertexAt(0); }

  // Declared before the tables, because members are destroyed in reverse order: the tables are
  // released first and the geodatabase that they come from last.
  TestGeodatabase data;
  ComPtr<ITable> sites, notes;
};

// `map` and `host` are members of the map definition and of the host's configuration, each with a comma behind it.
struct ServedSites : Sites {
  // The base class is complete before `program` is initialised, so the tables exist when Publish
  // writes the configuration and the program starts. Publish may run this early because it uses
  // only `data`, a member of that base.
  explicit ServedSites(Registration registration = Registration::NotVersioned, const String& map = "",
                       const String& host = "")
      : Sites(registration), program({Publish(map, host)}) {}

  // Writes the map and the host's configuration beside the database and returns the path of the
  // latter, which is what the program is started with. An empty `map` publishes sites as layer 0
  // and notes as table 1. Any other text replaces that list as a whole, so a test that only wants
  // a time zone has to name its layers too.
  String Publish(const String& map, const String& host) const {
    const char* const all = R"("layers": [{"id": 0, "source": "sites"}], "tables": [{"id": 1, "source": "notes"}],)";
    const path file = data.Folder() / "host.json";
    // The file names inside both configurations are relative: the host names the map, and the map
    // names the database, all in the folder of `data`.
    WriteWholeFile(data.Folder() / "test.json",
                   Format(R"({%s "kelvoMap": 1, "database": "test.gpkg"})", map.empty() ? all : map));
    WriteWholeFile(file, Format(R"({%s "services": [{"map": "test.json"}]})", host));
    return file;
  }

  // Uploads, appends, and gives the last status of the job. The format follows from the name unless it is given.
  HttpResult Append(const String& resource, const String& name, String bytes, Parameters more = {}) {
    // The id of the upload, not the bytes, is what ties the job to its source. The name goes along
    // with it, and its extension is checked: CSV content named "a.csv" is refused for the format
    // "pbf".
    const String id = client.PostFile("/uploads/upload", {"file", name, "", std::move(bytes)}).At("item/itemID");
    // A format given by the caller wins, which is how a test can send a name and a format that
    // contradict each other. Names that end in neither ".csv" nor ".pbf", such as "field.zip" and
    // "field.gpkg", go as "filegdb".
    const auto isFormat = [](const auto& parameter) { return parameter.first == "appendUploadFormat"; };
    if (std::none_of(more.begin(), more.end(), isFormat)) {
      more.emplace_back("appendUploadFormat", name.ends_with(".csv")   ? "csv"
                                              : name.ends_with(".pbf") ? "pbf"
                                                                       : "filegdb");
    }
    more.emplace_back("appendUploadId", id);
    return RunJob(resource, more);
  }
  // Posts the request and asks for the status every 5 ms until it is neither Pending nor
  // InProgress. After 120 seconds the unfinished job is returned as it is, so that a job that
  // hangs fails the caller's check instead of blocking the whole run.
  HttpResult RunJob(const String& resource, const Parameters& parameters) {
    const String url = client.Post(resource + "/append", parameters).At("statusUrl");
    HttpClient web;
    for (const int64_t start = MonotonicMilliseconds();; SleepFor(5)) {
      HttpResult job = web.Get(url);
      const String status = job.At("status");
      // Only counts seen while the job runs are taken, since the count of a finished job would
      // prove nothing about progress. The maximum is not reset between jobs of the same object.
      if (status == "InProgress") mostProgress = std::max(mostProgress, LeadingInteger(job.At("recordCount")));
      if ((status != "Pending" && status != "InProgress") || MonotonicMilliseconds() - start > 120'000) return job;
    }
  }
  HttpResult AppendCsv(String text, Parameters more = {}) {
    return Append("/layers/0", "rows.csv", std::move(text), std::move(more));
  }

  // `client` is made from `program`, so the order of these two matters. On destruction the client
  // goes first, then the program, and only then the database in the base class.
  RunningProgram program;
  HttpClient client = program.Service("test");
  int64_t mostProgress = 0;
};

// Both the status and the count must fit. The count is that of the rows read, not of the rows
// stored: a source of four rows of which two are left out still completes with 4. On failure the
// body of the job becomes the message, which holds the error.
testing::AssertionResult Completed(const HttpResult& job, int recordCount) {
  if (job.At("status") == "Completed" && job.At("recordCount") == std::to_string(recordCount)) {
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << job.body;
}

// Puts the length before the message as a base-128 varint, seven bits to a byte, the lowest first,
// with the high bit set on every byte but the last. A size of 300 gives 0xAC (44 with the high
// bit) and then 0x02; sizes up to 127 take a single byte.
String Delimited(const kelvoPBuffer::LayerEditCollection& message) {
  String bytes;
  size_t size = message.ByteSizeLong();
  // The cast keeps the lowest eight bits, so the bits above them need no mask: 300 | 0x80 is
  // 0x1AC, and 0xAC is written.
  for (; size > 127; size >>= 7) bytes += static_cast<char>(size | 0x80);
  return bytes + static_cast<char>(size) + message.SerializeAsString();
}

// One delimited message with one layer edit.
String PbfMessage(int32_t layerId, const char* field, std::vector<Variant> adds, std::vector<Variant> updates = {}) {
  // Each value becomes a feature of its own with that single value, which lines up with the single
  // field name. With both lists empty the edit still names its layer, and so stands for a source
  // that is truly empty for that layer. No header is written, which does for rows without shapes.
  kelvoPBuffer::LayerEditCollection message;
  kelvoPBuffer::LayerEdit* edit = message.add_layer_edits();
  edit->set_layer_id(layerId);
  edit->add_fields(field);
  for (const Variant& value : adds) EncodeValue(value, edit->add_adds()->add_values());
  for (const Variant& value : updates) EncodeValue(value, edit->add_updates()->add_values());
  return Delimited(message);
}

TEST(Append, GoesTheWholeWayFromUploadToQueryAndShowsItsProgress) {
  // Large enough for polling to catch the job at work. The longitudes repeat every 100 rows, so
  // each of them has 20,500 / 100 = 205 rows.
  constexpr int kRows = 20'500;
  ServedSites served(Registration::BranchVersioned);
  String csv = "CODE,lon,lat,depth\n";
  for (int i = 0; i < kRows; ++i) csv += Format("c%d,%d.5,40,7\n", i, i % 100);
  const HttpResult job = served.AppendCsv(csv, {{"appendSourceInfo", kByLonLat}, {"returnEditMoment", "true"}});

  ASSERT_TRUE(Completed(job, kRows)) << served.program.Log();
  EXPECT_EQ(job.At("layerName"), "sites");
  EXPECT_GT(served.mostProgress, 0);
  // The condition on depth keeps the two sites of the fixture out of the counts, since their
  // depths are 1 and 2.
  const auto count = [&](Parameters parameters) {
    parameters.insert(parameters.end(), {{"where", "depth = 7"}, {"returnCountOnly", "true"}});
    return served.client.Get("/layers/0/query", parameters).At("count");
  };
  EXPECT_EQ(count({}), std::to_string(kRows));
  // Between the longitudes 3 and 4 only 3.5 occurs, in the rows 3, 103 and so on up to 20403,
  // which makes 205.
  EXPECT_EQ(count({{"geometry", "3,39,4,41"}}), "205");
  // The reported moment is exact: at that moment all rows are there, and at one less none is. A
  // job that stored its rows under several moments would fail one of the two checks.
  EXPECT_EQ(count({{"historicMoment", job.At("editMoment")}}), std::to_string(kRows));
  EXPECT_EQ(count({{"historicMoment", std::to_string(LeadingInteger(job.At("editMoment")) - 1)}}), "0");
}

TEST(Append, MapsFieldsAndPlacesOfACsvFile) {
  ServedSites served;
  // The mapping takes CODE from the column "id", so the file's own "code" column with its "no" is
  // not used. "note" is mapped to a column that does not exist and stays null, although the file
  // has a column of that name. Unmapped fields such as depth are still matched by name.
  ASSERT_TRUE(Completed(served.AppendCsv("id,code,note,depth,seen,creator,lon,lat\n"
                                         "1.10,no,n,5,2020-05-01T12:00:00+02:00,forged,8,50\n"
                                         "2,no,n,6,\"\",forged,east,50\n",
                                         {{"appendSourceInfo", kByLonLat},
                                          {"fieldMappings", R"([{"name":"CODE","source":"id"},)"
                                                            R"({"name":"note","source":"nothing"}])"}}),
                        2));
  // "1.10" keeps its last zero because it goes into a text field as text; a detour over a number
  // would make it 1.1.
  EXPECT_THAT(Rows(served.sites, "code, note, depth", "object_id > 2"), ElementsAre("1.10|null|5", "2|null|6"));
  // Noon at +02:00 is 10:00 in UTC, the form in which the field is compared here.
  EXPECT_THAT(Rows(served.sites, "code", "seen = TIMESTAMP '2020-05-01 10:00:00'"), ElementsAre("1.10"));
  // The creator is recorded by the geodatabase, and a column of that name in the source does not
  // replace it.
  EXPECT_THAT(Rows(served.sites, "code", "creator = 'forged'"), ElementsAre());
  EXPECT_EQ(served.PlaceOf(3).y, 50);
  // "east" is no number, yet the row is stored, only without a shape.
  EXPECT_TRUE(ValueOf(served.sites, 4, "shape").IsNothing());

  // With appendFields only the listed fields are filled, so the 9 for depth is dropped. The grid
  // reference has the easting 428,333 m in zone 32, that is 71,667 m west of its central meridian
  // at 9 degrees, which at latitude 50 is about one degree: hence 8.
  ASSERT_TRUE(Completed(
      served.AppendCsv("code,depth,at\ngrid,9,32U MA 28333 39110\n",
                       {{"appendFields", R"(["code", "shape"])"},
                        {"appendSourceInfo", R"({"coordinateFieldType":"MGRS","coordinateFieldName":"at"})"}}),
      1));
  EXPECT_THAT(Rows(served.sites, "code, depth", "object_id = 5"), ElementsAre("grid|null"));
  EXPECT_NEAR(served.PlaceOf(5).x, 8, 0.01);
}

TEST(Append, ReadsAGeoPackageAndAZippedFolderInAnotherReference) {
  ServedSites served;
  const TempFolder work;
  const path folder = work.Path() / "field.gdb", archive = work.Path() / "field.zip";
  {
    // The block releases the workspace and its tables before the folder is zipped, and Seal comes
    // last in it, so the archive is made of a finished database that nothing here still holds
    // open.
    const ComPtr<IWorkspace> source = CreateWorkspace(kFolderGeodatabaseFactory, folder.native());
    const ComPtr<ITable> found = source->CreateClass(Class("found").Points().Text("code").FullText().info, Reference());
    const ComPtr<ITable> remarks = source->CreateClass(Class("remarks").Text("text").info, nullptr);
    Insert(found, {{"code", "far"}, {"shape", Point(1113194.9, 0)}});
    Insert(remarks, {{"text", "dry"}});
    source->Seal();
  }
  Zip(archive, std::span(&folder, 1));

  // The archive holds two tables, so the job cannot tell which one is meant and names the
  // parameter that would say so.
  const HttpResult unnamed = served.Append("/layers/0", "field.zip", ReadWholeFile(archive));
  EXPECT_EQ(unnamed.At("error/message"), "Failed to perform append operation.");
  EXPECT_THAT(unnamed.At("error/details"), HasSubstr("sourceTableName"));

  // Layer 1 is listed twice but filled once: the count is 2, one row for each table, and notes has
  // a single "dry".
  const HttpResult both =
      served.Append("", "field.zip", ReadWholeFile(archive),
                    {{"layers", "[1, 0, 1]"}, {"layerMappings", R"([{"id": 0, "sourceTableName": "found"},
      {"id": 1, "sourceTableName": "remarks", "fieldMappings": [{"name": "note", "source": "text"}]}])"}});
  ASSERT_TRUE(Completed(both, 2));
  EXPECT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara", "far"));
  // The source has metres: 1113194.9 divided by 111319.49 metres per degree is 10 degrees.
  EXPECT_NEAR(served.PlaceOf(3).x, 10, 1e-5);
  EXPECT_THAT(Rows(served.notes, "note"), ElementsAre("dry"));

  // Truncation removes the rows 1 to 3 but does not start the object ids again, so the new row
  // gets 4.
  ASSERT_TRUE(Completed(served.Append("/layers/0", "field.gpkg", ReadWholeFile(folder / "geodatabase.gpkg"),
                                      {{"sourceTableName", "found"}, {"truncateExisting", "true"}}),
                        1));
  EXPECT_THAT(Rows(served.sites, "object_id, code"), ElementsAre("4|far"));
}

TEST(Append, TakesFromPbfTheEditsOfItsSourceLayerAndWithUpsertTheirUpdates) {
  ServedSites served;
  // Three messages in a row, of which the second belongs to another source layer. The mapping to
  // source layer 7 must pass over it and still read on to the third.
  const String pbf = PbfMessage(7, "code", {"added"}, {"updated"}) + PbfMessage(0, "code", {"foreign"}) +
                     PbfMessage(7, "code", {"later"});
  const Parameters fromSeven = {{"layerMappings", R"([{"id": 0, "sourceId": 7}])"}};
  // Without upsert the updates are neither stored nor counted, which leaves "added" and "later".
  ASSERT_TRUE(Completed(served.Append("/layers/0", "a.pbf", pbf, fromSeven), 2));
  EXPECT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara", "added", "later"));

  // The same bytes again, now matched by code: "added" and "later" find their rows from the first
  // job and "updated" finds none, so it is inserted. The note of "ab" shows that rows not in the
  // source are left alone.
  ASSERT_TRUE(Completed(
      served.Append("/layers/0", "a.pbf", pbf, {fromSeven[0], {"upsert", "true"}, {"upsertMatchingField", "code"}}),
      3));
  EXPECT_THAT(Rows(served.sites, "code, note"),
              ElementsAre("ab|kept", "O'Hara|null", "added|null", "later|null", "updated|null"));
}

TEST(Append, TakesPbfShapesInTheReferenceOfTheirHeader) {
  ServedSites served;
  kelvoPBuffer::LayerEditCollection message;
  kelvoPBuffer::LayerEdit* edit = message.add_layer_edits();
  edit->set_layer_id(0);
  kelvoPBuffer::KelvoTypes_Geometry* point = edit->add_adds()->mutable_geometry();
  point->set_type(static_cast<int32_t>(GeometryType::Point));
  for (const int64_t coordinate : {1113195, 0}) point->add_coords(coordinate);
  // Coordinates without a header cannot be placed, so the job fails, while PbfMessage gets by
  // without one because its rows have no shapes.
  EXPECT_THAT(served.Append("/layers/0", "a.pbf", Delimited(message)).At("error"), HasSubstr("Missing layer header"));

  edit->mutable_header()->mutable_spatial_reference()->set_code(3857);
  // Coordinates in the message are whole numbers that the transform turns into map units. With
  // scale 1 and translation 0 on both axes they are metres as they stand, and 1113195 m is 10
  // degrees.
  for (int axis = 0; axis < 2; ++axis) {
    edit->mutable_header()->mutable_transform()->add_scale(1);
    edit->mutable_header()->mutable_transform()->add_translate(0);
  }
  ASSERT_TRUE(Completed(served.Append("/layers/0", "a.pbf", Delimited(message)), 1));
  EXPECT_NEAR(served.PlaceOf(3).x, 10, 1e-5);
}

TEST(Append, LeavesOutTheViewsOfAGeoPackage) {
  ServedSites served;
  // The view is registered in gpkg_contents just as a table would be, so that entry alone does not
  // tell them apart.
  const auto sent = TestGeodatabase::Foreign(ForeignTable("plain", "note TEXT") + R"(;
      INSERT INTO plain VALUES(1, 'stored');
      INSERT INTO gpkg_contents(table_name, data_type) VALUES('computed', 'attributes');
      CREATE VIEW computed AS SELECT 1 AS fid, sqlite_version() AS note)");
  sent->Seal();
  const String bytes = ReadWholeFile(sent.Path());
  // Asked for by name the view fails the job. Without a name it does not count as a candidate, so
  // "plain" is the only table and needs no sourceTableName.
  EXPECT_EQ(served.Append("/layers/1", "a.gpkg", bytes, {{"sourceTableName", "computed"}}).At("status"), "Failed");
  EXPECT_TRUE(Completed(served.Append("/layers/1", "a.gpkg", bytes), 1));
  EXPECT_THAT(Rows(served.notes, "note"), ElementsAre("stored"));
}

TEST(Append, FindsTheOnlyTableInsideAFeatureDataset) {
  ServedSites served;
  TestGeodatabase sent;
  const ComPtr<IJSONObject> definition = ParseJSON(Format(R"({"spatialReference": %d})", kTestReference));
  const ComPtr<IDataset> land = sent->CreateDataset(DatasetType::FeatureDataset, "land", 0, definition);
  Class found = Class("found").Points().Text("code");
  // The parent has to be set before Create, which then puts the class inside the dataset. No
  // sourceTableName is sent below, so the search must look into datasets to find it.
  found.info.parent = land->Id();
  Insert(sent.Create(found), {{"code", "new"}});
  sent->Seal();
  EXPECT_TRUE(Completed(served.Append("/layers/0", "a.gpkg", ReadWholeFile(sent.Path())), 1));
}

TEST(Append, FetchesAPortalItemWithTheCallersToken) {
  struct Portal final : HttpResponder {
    // Plays the portal: it refuses requests without the token "a" or for another item, gives the
    // content under "/data" and the description otherwise. The described name contains a path, and
    // the job must still load the file.
    HttpAnswer Answer(HttpRequest& request) const override {
      if (request.Header("Authorization") != "Bearer a" || !request.Target().starts_with("/items/7")) return {403};
      const bool wantsData = request.Target().ends_with("/data");
      return {200, {}, "text/plain", Variant::FromBytes(wantsData ? "code\nfetched\n" : R"({"name": "../a.csv"})")};
    }
    HttpAnswer Refusal(int32_t status) const override { return {status}; }
  } portal;
  // Started before the service, because port 0 lets the system choose a free port that is known
  // only afterwards and must go into the configuration. The responder is declared before the
  // server and so outlives it.
  const auto server = HttpServer::Start({.port = 0}, portal);
  ServedSites served(
      Registration::NotVersioned, "",
      Format(R"("portalUrl": "http://127.0.0.1:%d", "accounts": [{"user": "ann", "tokenSha256": "%s"}],)",
             server->Port(), Sha256Hex("a")));
  Parameters item = {{"appendItemId", "7"}, {"appendUploadFormat", "csv"}};
  // Without a token the portal answers 403, and the job reports only that the file could not be
  // loaded. With it the same request succeeds, and the rows carry the account whose token hash
  // matches.
  EXPECT_EQ(served.RunJob("/layers/0", item).At("error/message"), "Failed to load the input file.");
  item.emplace_back("token", "a");
  ASSERT_TRUE(Completed(served.RunJob("/layers/0", item), 1));
  EXPECT_THAT(Rows(served.sites, "code, creator", "object_id > 2"), ElementsAre("fetched|ann"));
}

TEST(Append, GoesIntoANamedVersionAndNeedsItsSession) {
  ServedSites served(Registration::BranchVersioned);
  const ComPtr<IVersion> branch = query<IVersion>(served.data.Get())->CreateVersion({"plan", -1});
  branch->SetAccess(static_cast<int32_t>(VersionAccess::Public));
  const String csv = "code,depth\nab,5\nnew,6\n";
  Parameters upsert = {{"gdbVersion", "plan"}, {"upsert", "true"}, {"upsertMatchingField", "code"}};
  // No session is open yet, so this append into the version needs none. It leaves "new" there for
  // the later upsert to find.
  ASSERT_TRUE(Completed(served.AppendCsv("code\nnew\n", upsert), 1));
  const Guid session = StartEditSession(branch);
  // An open session bars appends that do not name it. The same rows pass once its id is sent
  // along: "ab" and "new" are both updates then.
  EXPECT_EQ(served.AppendCsv(csv, upsert).At("error/extendedCode"), std::to_string(E_LOCK_CONFLICT));
  upsert.emplace_back("sessionId", GuidText(session));
  ASSERT_TRUE(Completed(served.AppendCsv(csv, upsert), 2));

  const ComPtr<ITable> planned = OpenTableAt(served.sites, "plan", -1);
  // The edits are seen in the version alone; the default still has depth 1 for "ab" and no row
  // "new".
  EXPECT_THAT(Rows(planned, "code, depth"), ElementsAre("ab|5", "O'Hara|2", "new|6"));
  EXPECT_THAT(Rows(served.sites, "code, depth"), ElementsAre("ab|1", "O'Hara|2"));
}

TEST(Upsert, StoresAndMatchesDatesInTheZoneOfTheirField) {
  // Ten o'clock UTC on a day in May is 12 in Berlin (+2, summer time) and 19 in Tokyo (+9). The
  // first zone is set for the whole map, the second for one layer.
  const std::pair<const char*, const char*> cases[] = {
      {R"("timeZone": "Europe/Berlin", "layers": [{"id": 0, "source": "sites"}],)", "12"},
      {R"("layers": [{"id": 0, "source": "sites", "time": {"start": "seen", "timeZone": "Asia/Tokyo"}}],)", "19"},
  };
  for (const auto& [map, hour] : cases) {
    ServedSites served(Registration::NotVersioned, map);
    ASSERT_TRUE(Completed(served.AppendCsv("code,seen\nfirst,2020-05-01T10:00:00Z\n"), 1));
    // Gives the same moment as the key, in another format. It must be brought into the field's
    // zone before the comparison; otherwise it would find no row and insert a second one, which
    // the query below would show.
    ASSERT_TRUE(Completed(served.Append("", "a.pbf", PbfMessage(0, "seen", {"2020-05-01T10:00:00Z"}),
                                        {{"layers", "[0]"}, {"upsert", "true"}, {"upsertMatchingField", "seen"}}),
                          1));
    EXPECT_THAT(served.data.Sql("SELECT code, substr(seen, 12, 2) FROM sites WHERE object_id > 2"),
                ElementsAre(Format("first|%s", hour)));
  }
}

TEST(Append, IsRefusedByATargetThatCannotTakeIt) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("dated", "seen DATETIME") + R"(;
      INSERT INTO gpkg_contents(table_name, data_type) VALUES('shown', 'attributes');
      CREATE VIEW shown AS SELECT fid FROM dated)");
  // Each case passes the checks that stop the ones before it: the first is stopped by dates in an
  // unknown zone, the second by a view as target, and the third says that it knows about the zone
  // and then lacks a global id field to match by.
  TestService service(data, {.map = R"({"timeZone": "unknown",
                                        "tables": [{"id": 0, "source": "dated"}, {"id": 1, "source": "shown"}]})"});
  service.Service().inProcess = true;
  const std::tuple<const char*, const char*, int, const char*> cases[] = {
      {"layers/0", "{}", 400, "timeReferenceUnknownClient = false is invalid"},
      {"layers/1", "{}", 500, "Table or layer with ID: 1 is not editable."},
      {"layers/0", R"({"timeReferenceUnknownClient": true, "upsert": true, "useGlobalIds": true})", 400,
       "GlobalId field not found in target table."},
  };
  for (const auto& [resource, input, status, words] : cases) {
    const Answer refused = service.Ask(resource, "append", input);
    EXPECT_EQ(refused.status, status);
    EXPECT_THAT(refused.Error(), HasSubstr(words));
  }
}

TEST(Upsert, MatchesTextsExactlyAndHeedsItsSwitches) {
  // `rows` lists code, depth and note after the upsert, and `x` the place of the first site, which
  // is 1 beforehand and 5 in the source.
  const struct {
    const char *key, *value;
    std::vector<String> rows;
    double x;
  } cases[] = {
      {"updateGeometry", "true", {"ab|11|kept", "O'Hara|13|null", "AB|12|null"}, 5},
      {"updateGeometry", "false", {"ab|11|kept", "O'Hara|13|null", "AB|12|null"}, 1},
      {"skipInserts", "true", {"ab|11|kept", "O'Hara|13|null"}, 5},
      {"skipUpdates", "true", {"ab|1|kept", "O'Hara|2|null", "AB|12|null"}, 1},
      {"appendFields", R"(["depth"])", {"ab|11|kept", "O'Hara|13|null", "AB|12|null"}, 5},
  };
  for (const auto& [key, value, rows, x] : cases) {
    ServedSites served;
    // "AB" is another key than "ab" and is inserted. "ab" comes twice and its first row wins, so
    // 11 stays and not 14, though all four rows count. The object_id column is not used for
    // matching: "O'Hara" names 1 there and still updates row 2. The source has no note, so "kept"
    // survives.
    const HttpResult job = served.AppendCsv(
        "code,depth,lon,lat,object_id\nAB,12,5,5,1\nab,11,5,5,2\nO'Hara,13,5,5,1\nab,14,6,6,1\n",
        {{"upsert", "true"}, {"upsertMatchingField", "Code"}, {"appendSourceInfo", kByLonLat}, {key, value}});
    ASSERT_TRUE(Completed(job, 4));
    // With appendFields naming only depth, the inserted row still has its code, the key it was
    // matched by, and the shape still moves to 5.
    EXPECT_EQ(Rows(served.sites, "code, depth, note"), rows) << key;
    EXPECT_EQ(served.PlaceOf(1).x, x) << key;
  }
}

TEST(Upsert, MatchesIdsAndInsertsRowsWithoutOne) {
  ServedSites served;
  // Cutting 36 characters from position 1 takes the braces off, and lower case changes the rest,
  // so the key must be normalised to find row 1.
  const String byGlobalId =
      Format("global_id,code\n%s,first\n%s,given\n,fresh\n", ToLower(String(kOld, 1, 36)), kGiven);
  ASSERT_TRUE(Completed(served.AppendCsv(byGlobalId, {{"upsert", "true"}, {"useGlobalIds", "true"}}), 3));
  // Without useGlobalIds or a matching field, rows are matched by object id. An empty id means an
  // insert, and so does an unknown one: 77 is not taken over, and the row gets the next free id,
  // 6.
  ASSERT_TRUE(Completed(served.AppendCsv("object_id,code\n2,second\n,none\n77,unknown\n", {{"upsert", "true"}}), 3));

  EXPECT_THAT(Rows(served.sites, "object_id, code"),
              ElementsAre("1|first", "2|second", "3|given", "4|fresh", "5|none", "6|unknown"));
  EXPECT_THAT(Rows(served.sites, "global_id", "object_id IN (1, 3)"), ElementsAre(kOld, kGiven));
}

// `rows` are CSV lines with a key and a note.
void UpsertByKey(const TestGeodatabase& data, const String& rows) {
  using namespace orvane;
  // Goes around HTTP and jobs: the appender is opened on the file directly and run inside
  // PerformEdit, which supplies the session. The table under test has to be layer 0, and its key
  // column must be named "k". No index on that column is needed here, unlike in a request.
  TestService service(data);
  const path csv = data.Folder() / "a.csv";
  WriteWholeFile(csv, "k,note\n" + rows);
  const AppenderPtr appenders[] = {OpenCsvAppender({.targetLayer = service.Service().layers.GetLayer(0)}, csv)};
  const auto work = [&](EditSession& session) {
    PerformAppend(appenders, {.upsert = true, .upsertMatchingField = "k"}, session);
  };
  PerformEdit(service.Service(), {.kind = EditOperationKind::Append, .layerIds = {0}}, work);
}

TEST(Upsert, MatchesValuesAsTheirFieldStoresThem) {
  // In each case `given` differs in form or type from what is stored. 1.1f is a different number
  // from the double 1.1, so the text must become a single before it is compared. The last text is
  // 12:00 at +02:00, which is 10:00 as stored, with its milliseconds kept. A missed match would
  // insert a row and leave two notes.
  const struct {
    FieldType type;
    Variant stored;
    const char* given;
  } cases[] = {{FieldType::Integer, 7, "7.0"},
               {FieldType::Single, 1.1f, "1.10"},
               {FieldType::Double, 3, "3"},
               {FieldType::GUID, kOld, "11111111-aaaa-4aaa-8aaa-aaaaaaaaaaaa"},
               {FieldType::DateOnly, "2020-05-01", "2020-05-01"},
               {FieldType::Date, "2020-05-01 10:00:00.250", "2020-05-01T12:00:00.250+02:00"}};
  for (const auto& [type, stored, given] : cases) {
    TestGeodatabase data;
    const auto table = data.Create(Class("keyed").Add("k", type).Text("note"));
    Insert(table, {{"k", stored}, {"note", "old"}});
    UpsertByKey(data, Format("%s,new\n", given));
    EXPECT_THAT(Rows(table, "note"), ElementsAre("new")) << given;
  }
}

TEST(Upsert, MatchesTextsInAnotherCaseWhereTheirColumnDoes) {
  const auto data =
      TestGeodatabase::Foreign(ForeignTable("keyed", "k TEXT COLLATE NOCASE, note TEXT") +
                               "INSERT INTO keyed VALUES(1, 'ABC', 'old'), (2, 'abc', 'old'), (3, 'Xy', 'old')");
  // The column treats 'ABC' and 'abc' as equal, but an exact match takes precedence, so row 2
  // changes and row 1 does not. "xY" has no exact match and falls back on the column's comparison
  // to find 'Xy', whose key is then overwritten as well.
  UpsertByKey(data, "abc,exact\nxY,other\n");
  EXPECT_THAT(Rows(data.Open("keyed"), "k, note"), ElementsAre("ABC|old", "abc|exact", "xY|other"));
}

TEST(Append, TakesDaysInDigitsAndRefusesYearsAndTheDayNumbersOfSpreadsheets) {
  ServedSites served;
  // Eight digits that form a date are a day, and other long numbers are milliseconds since 1970:
  // 86400000 has no month in its digits and is one day, hence 1970-01-02. An empty value is null.
  // 45474 and 2024 would be moments within the first minute of 1970, so they are refused rather
  // than stored.
  const HttpResult job = served.AppendCsv(
      "code,seen\nday,20240701\nexcel,45474\nnone,\nmoment,1719792000000\n"
      "second,86400000\nyear,2024\n");
  ASSERT_TRUE(Completed(job, 6));
  EXPECT_EQ(job.At("leftOutCount"), "2");
  // Rows are counted from 1 behind the header, and the reason quotes the first row that failed.
  EXPECT_THAT(job.At("leftOutReason"), HasSubstr("Row 2: The value '45474' for the field 'seen'"));
  EXPECT_THAT(served.data.Sql("SELECT code, substr(seen, 1, 10) FROM sites WHERE object_id > 2"),
              ElementsAre("day|2024-07-01", "none|null", "moment|2024-07-01", "second|1970-01-02"));
}

// As programs make it of a CSV file.
TEST(Append, TakesDaysInDigitsAndColumnsWithoutAnyValueFromAGeoPackage) {
  // The type of the source column must make no difference: the same digits arrive as whole
  // numbers, as text or as floating-point numbers, and the message shows 45474 without decimals
  // for each.
  for (const char* type : {"INTEGER", "TEXT", "REAL"}) {
    ServedSites served;
    const auto sent = TestGeodatabase::Foreign(
        ForeignTable("july", Format("code TEXT, seen %s, depth TEXT, note TEXT", type)) +
        R"(; INSERT INTO july VALUES(1, 'day', 20240701, '', ''), (2, 'excel', 45474, '', ''))");
    sent->Seal();
    const HttpResult job = served.Append("/layers/0", "july.gpkg", ReadWholeFile(sent.Path()));
    EXPECT_THAT(job.At("leftOutReason"), HasSubstr("Row 2: The value '45474' for the field 'seen'")) << job.body;
    // An empty text becomes null in the whole-number field depth but stays an empty text in note,
    // hence nothing behind the last bar.
    EXPECT_THAT(served.data.Sql("SELECT code, substr(seen, 1, 10), depth, note FROM sites WHERE object_id > 2"),
                ElementsAre("day|2024-07-01|null|"))
        << type;
  }
}

TEST(Append, LeavesOutAndCountsFailingRowsUnlessAllMustSucceed) {
  ServedSites served;
  // "abyss" is beyond the range of depth, and "ab" repeats a unique code, so two of the four rows
  // fail for different reasons.
  const String csv = "code,depth\ngood,1\nabyss,100\nab,2\nlast,3\n";
  const HttpResult refused = served.AppendCsv(csv, {{"rollbackOnFailure", "true"}});
  // With rollbackOnFailure the first failing row ends the job, and "good", which came before it,
  // is undone too.
  EXPECT_THAT(refused.At("error/message"), HasSubstr("Row 2: The value '100'")) << refused.body;
  EXPECT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara"));

  ASSERT_TRUE(Completed(served.AppendCsv(csv), 4));
  EXPECT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara", "good", "last"));
  EXPECT_THAT(served.program.Log(), HasSubstr("2 rows could not be appended to Layer: sites"));

  // An insert of the second batch, behind an update.
  String rows = "code,depth\n";
  // These 1,001 rows all match the one site "ab", so "abyss" is row 1002 of the source. The number
  // in the message must run on over batches and over updates, not count inserts alone.
  for (int row = 1; row <= 1001; ++row) rows += "ab,2\n";
  const HttpResult upserted =
      served.AppendCsv(rows + "abyss,100\n", {{"upsert", "true"}, {"upsertMatchingField", "code"}});
  EXPECT_THAT(upserted.At("leftOutReason"), HasSubstr("Row 1002: The value '100'")) << upserted.body;
}

TEST(Append, ARefusalOrABrokenSourceChangesNothingNotEvenByTruncation) {
  ServedSites served;
  const String csv = "code,depth\nnew,1\n";
  // Many rows in a single message. The first case puts the beginning of the same message behind
  // it, so the source turns out to be broken only after a complete message could be read.
  const String wholeBatch = PbfMessage(0, "depth", std::vector<Variant>(1500, 1));
  const Parameters::value_type upsert = {"upsert", "true"};
  const struct {
    // `code` is the code within the job's error and `words` a part of its text. Where possible the
    // sources also hold a valid row "new", which would show in the table if a job stored part of
    // its source.
    const char *resource, *name;
    String bytes;
    Parameters parameters;
    const char *code, *words;
  } cases[] = {
      {"/layers/0", "a.pbf", wholeBatch + wholeBatch.substr(0, 99), {}, "500", "cut off"},
      {"/layers/0", "a.csv", csv + "cut", {}, "500", "Line 3"},
      {"/layers/0", "a.csv", csv + ",2\n", {upsert, {"upsertMatchingField", "code"}}, "500", "empty or null value"},
      {"/layers/0", "a.csv", "object_id\n1) OR (1=1\n", {upsert}, "500", "is no number"},
      {"/layers/0", "a.csv", csv, {upsert, {"upsertMatchingField", "depth"}}, "400", "not an unique and indexed"},
      {"/layers/0", "a.csv", csv, {upsert, {"upsertMatchingField", "x"}}, "400", "not found in the target table"},
      {"/layers/0", "a.csv", csv, {{"appendFields", "[1]"}}, "400", "reading the appendFields"},
      {"/layers/0", "a.csv", csv, {{"appendFields", R"(["depht"])"}}, "400", "reading the appendFields"},
      {"/layers/0", "a.csv", csv, {{"fieldMappings", R"([{"name":"code"}])"}}, "400", "reading the fieldMappings"},
      {"/layers/0", "a.csv", csv, {{"layerMappings", "[{}]"}}, "400", "reading the layerMappings"},
      {"/layers/0", "a.csv", csv, {{"layerMappings", R"([{"id": 0, "fieldMappings": {}}])"}}, "400", "layerMappings"},
      {"/layers/0", "a.csv", csv, {{"appendUploadFormat", "pbf"}}, "400", "with '.pbf' extension"},
      {"/layers/0", "a.zip", csv, {}, "500", "Failed to load the input file."},
      {"/layers/0", "a.gpkg", csv, {}, "500", "Failed to perform append operation."},
      {"", "a.csv", csv, {{"layers", "[0]"}}, "400", "Invalid append upload format"},
      {"", "a.pbf", wholeBatch, {{"layers", "[0, 9]"}}, "500", "No Table or Layer found with ID: 9."},
      {"", "a.pbf", wholeBatch, {}, "500", "Failed to perform append operation."},
  };
  // Taken by value, since the parameters are extended for each case.
  for (auto [resource, name, bytes, parameters, code, words] : cases) {
    // Truncation is asked for so that emptying the layer too early would show. The service as a
    // whole does not know the parameter and would refuse for that reason instead of the one under
    // test.
    if (*resource) parameters.emplace_back("truncateExisting", "true");
    const HttpResult job = served.Append(resource, name, bytes, parameters);
    EXPECT_EQ(job.At("status") + job.At("error/code"), Format("Failed%s", code)) << job.body;
    EXPECT_THAT(job.At("error"), HasSubstr(words));
    // The cases share one database, so the test stops at the first change; otherwise all later
    // cases would fail with it.
    ASSERT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara")) << words;
  }
}

TEST(Append, IsNotSubmittedWithoutTheCapabilityOrTheLayer) {
  const Sites sites;
  // The capabilities for creating, updating and deleting rows do not add up to the one for
  // appending. The second service has the default ones and gets past this check to the later
  // refusals.
  TestService editable(sites.data, {.capabilities = "Query,Create,Update,Delete,Editing"});
  for (const char* resource : {"", "layers/0"}) EXPECT_EQ(editable.Ask(resource, "append").status, 403);
  TestService service(sites.data);
  EXPECT_EQ(service.Ask("layers/9", "append").Error(), "No Table or Layer found with ID: 9.");
  // Truncation is a parameter of a single layer and is refused for the whole service.
  EXPECT_THAT(service.Ask("", "append", R"({"truncateExisting": true})").Error(), HasSubstr("is not known here"));
  for (const char* key : {"layers", "appendUploadFormat"}) {
    EXPECT_EQ(service.Ask("", "append", Format(R"({"%s": "notes"})", key)).Error(),
              Format("Invalid value for parameter: %s.", key));
  }
}

TEST(Append, StartsAfreshWhenTheEngineTriesAgain) {
  using namespace orvane;
  const Sites sites;
  TestService service(sites.data);
  const path csv = sites.data.Folder() / "a.csv", pbf = sites.data.Folder() / "a.pbf";
  WriteWholeFile(csv, "note\nof csv\n");
  WriteWholeFile(pbf, PbfMessage(1, "note", {"of pbf"}));
  const AppendContext context{.targetLayerId = 1, .targetLayer = service.Service().layers.GetLayer(1)};
  // Opened once, outside `work`, and so used again by the second attempt. Each must go back to its
  // first row when PerformAppend begins; otherwise the second attempt would find nothing left to
  // read.
  const AppenderPtr appenders[] = {OpenCsvAppender(context, csv), OpenPbfAppender(context, pbf)};

  int attempts = 0;
  const auto work = [&](EditSession& session) {
    PerformAppend(appenders, {}, session);
    // Fails only after both sources were read to their end. PerformEdit takes this error as a
    // reason to undo the attempt and call `work` again.
    if (++attempts == 1) Fail(E_VERSION_REDEFINED);
  };
  PerformEdit(service.Service(), {.kind = EditOperationKind::Append, .layerIds = {1}}, work);
  EXPECT_THAT(Rows(sites.notes, "note"), ElementsAre("of csv", "of pbf"));
  // Two and not four: the count starts afresh with the attempt, just as the rows do.
  EXPECT_EQ(CountRowsRead(appenders), 2);
}

TEST(Append, ASourceThatGivesNothingChangesNothing) {
  ServedSites served;
  // The sources give nothing for three reasons: all rows fail, semicolons make the header a single
  // unknown column, or the named latitude column is missing. The last two reasons list the columns
  // found, so that the sender can see the mistake.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"code,depth\nx,100\ny,200\n", "", "No row could be appended"},
      {"code;depth\nx;1\n", "", "No column of the source matches a field of Layer: sites. It has: code;depth"},
      {"code,lon,breite\nx,1,2\n", kByLonLat, "no column 'lat' for 'latitudeFieldName'. It has: code, lon, breite"},
  };
  for (const auto& [text, coordinates, reason] : cases) {
    // With truncation an append that stores no row would leave an empty layer, so the job has to
    // fail and keep the old rows.
    const HttpResult job = served.AppendCsv(text, {{"truncateExisting", "true"}, {"appendSourceInfo", coordinates}});
    EXPECT_EQ(job.At("status"), "Failed") << text;
    EXPECT_THAT(job.body, HasSubstr(reason));
    EXPECT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara"));
  }
  // One good row is enough for the job to complete. Only the first of the two failures is quoted,
  // together with their number.
  const HttpResult partly = served.AppendCsv("code,depth\nx,100\ny,5\nz,200\n");
  EXPECT_TRUE(Completed(partly, 3));
  EXPECT_EQ(partly.At("leftOutCount"), "2");
  EXPECT_THAT(partly.At("leftOutReason"), HasSubstr("'100'"));
}

TEST(Append, OnlyAnEmptySourceEmptiesTheLayer) {
  ServedSites served;
  // Each source holds something, but nothing for this layer, which is taken as a mistake rather
  // than as a wish to empty it. In the last one the first byte gives a length of 2 that the two
  // bytes behind it fill, so it is not a message cut off.
  const struct {
    const char* name;
    String pbf;
  } cases[] = {
      {"of another layer", PbfMessage(1, "code", {"x"}) + PbfMessage(0, "code", {})},
      {"updates without upsert", PbfMessage(0, "code", {}, {"x"})},
      {"another kind of message", "\x02\x10\x01"},
  };
  for (const auto& [name, pbf] : cases) {
    for (const char* truncate : {"true", "false"}) {
      const HttpResult job = served.Append("/layers/0", "a.pbf", pbf, {{"truncateExisting", truncate}});
      EXPECT_EQ(job.At("status"), "Failed") << name << job.body;
      ASSERT_THAT(Rows(served.sites, "code"), ElementsAre("ab", "O'Hara")) << name;
    }
  }
  // An edit for this layer without any rows is a valid, empty source. Together with truncation it
  // completes with 0 rows and leaves the layer empty.
  ASSERT_TRUE(
      Completed(served.Append("/layers/0", "a.pbf", PbfMessage(0, "code", {}), {{"truncateExisting", "true"}}), 0));
  EXPECT_THAT(Rows(served.sites, "code"), ElementsAre());
}

TEST(Append, AnEmptyCollectionIsAnEmptyShapeAndATruncationDeletes) {
  const Sites target(Registration::BranchVersioned);
  // The geometry is a collection without members in a column of the general type, which the layer
  // of points takes as no shape instead of refusing the row.
  const auto source = TestGeodatabase::Foreign(
      ForeignFeatures("found", "GEOMETRY", "code TEXT") +
      "; INSERT INTO found(code, geom) VALUES('none', x'47500011E6100000010700000000000000');");
  TestService service(target.data);
  const orvane::AppenderPtr appender = orvane::OpenGeodatabaseAppender(
      {.targetLayerId = 0, .targetLayer = service.Service().layers.GetLayer(0)}, source.Path());
  const auto work = [&](orvane::EditSession& session) {
    PerformAppend({&appender, 1}, {.truncateExisting = true}, session);
    // Checked inside `work`, where the session is at hand. Truncation must be reported as a
    // deletion beside the creation, so that listeners for deleted rows learn of it.
    EXPECT_EQ(session.webhookEvents.bits, uint64_t{orvane::kRowsDeleted} | orvane::kRowsCreated);
  };
  PerformEdit(service.Service(), {.kind = orvane::EditOperationKind::Append, .layerIds = {0}}, work);
  EXPECT_THAT(Rows(target.sites, "code, shape"), ElementsAre("none|null"));
}

}  // namespace
}  // namespace kelvo::test
