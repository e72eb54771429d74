// What the platform copies into replicas and extracts, and what it registers.

#include <gmock/gmock.h>

#include "base/caller.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/sync.h"
#include "geodatabase/versions.h"
#include "support/field_copy.h"
#include "support/gdal.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Copies are taken from a small database of wells, readings, crews and attachments, and the
// resulting files are opened and queried. The fixture describes a choice that fits one well; tests
// vary that description, hook into the steps of creation, or change the caller. Create leaves the
// replica and its data in the fixture, and File turns the latest data into a local path, so it has
// to follow a successful call.
constexpr char kService[] = "http://host/rest/services/town/Orvane";

// Wells with attachments, their readings, and the crews that look after many of them.
class Copy : public ::testing::Test {
 protected:
  Copy() {
    const auto history = Registration::BranchVersioned;
    m_wells = m_town.Create(Class("wells")
                                .Points()
                                .Text("secret")
                                .Indexed()
                                .Text("name")
                                .Indexed(true)
                                .FullText()
                                .Integer("depth", Range("depths", 0, 99))
                                .Tracked()
                                .Constraint("secret <> 'never'", "No.")
                                .Constraint("depth <> 13", "Bad luck.")
                                .History(history));
    m_readings = m_town.Create(Class("readings").Add("well", FieldType::GUID).Integer("level").History(history));
    m_crews = m_town.Create(Class("crews").Text("name").History(history));
    m_town.Relate("well_readings", m_wells, m_readings, "well");
    m_town->CreateRelationshipClass("care", {.origin = m_wells->Id(),
                                             .destination = m_crews->Id(),
                                             .cardinality = Cardinality::ManyToMany,
                                             .byGlobalId = true});
    const auto files = m_town.EnableAttachments(m_wells);
    // Number n marks all that belongs to well n: x = 10n, depth n, level n, crew 10 + n, photo n.
    // The area reaches to x = 25 and takes wells 1 and 2, depth > 1 takes 2 and 3, so well 2
    // remains. Readings and crews choose no rows themselves and come through their relationships.
    for (int n : {1, 2, 3}) {
      Insert(m_wells, {{"global_id", Id(n)},
                       {"shape", Point(n * 10, 0)},
                       {"secret", "swordfish"},
                       {"name", Format("well%d", n)},
                       {"depth", n},
                       {"creator", "anna"}});
      Insert(m_readings, {{"well", Id(n)}, {"level", n}});
      Insert(m_crews, {{"global_id", Id(10 + n)}, {"name", Format("crew%d", n)}});
      Insert(m_town.Open("care"), {{"origin_id", Id(n)}, {"destination_id", Id(10 + n)}});
      // Attachments are added by object id, which relies on the wells having been numbered 1 to 3
      // as they were inserted.
      files->Add(n, {.name = Format("photo%d", n), .data = Format("bytes%d", n)});
    }
    // Only well 2 is both deep enough and in the area.
    m_description = {.datasets = {{.layerId = 2, .datasetName = "crews", .rows = RowChoice::None},
                                  {.layerId = 1, .datasetName = "readings", .rows = RowChoice::None},
                                  {.layerId = 0,
                                   .datasetName = "wells",
                                   .where = "depth > 1 AND secret <> 'x'",
                                   .fields = {"name", "depth", "creator"}},
                                  {.layerId = 0, .datasetName = "wells_attachments"},
                                  {.datasetName = "well_readings"},
                                  {.datasetName = "care"}},
                     .area = query<IGeometry>(Box(0, -1, 25, 1).Object()),
                     .data = SyncDataOptions::AttributeRules,
                     .serviceUrl = kService};
  }
  // The caller outlives a fixture, so it is reset here, also when a test has stopped early.
  ~Copy() override { SetCaller({}); }

  // The hooks in steps run within the creation and can make it fail or edit meanwhile.
  HRESULT Create(std::string_view name, const ReplicaSteps& steps = {}) {
    return m_server.CreateReplica("", name, m_description, {}, {}, &m_replica, &m_data, steps);
  }
  path File() {
    String file;
    Must(m_server.LocalFile(m_data, "", &file));
    return file;
  }

  TestGeodatabase m_town;
  TempFolder m_output;
  // Has to stand after the database and the output folder, from which it is constructed.
  GeoDataServer m_server{m_town.Get(), m_output.Path().native(), "http://host/out"};
  ComPtr<ITable> m_wells, m_readings, m_crews;
  ReplicaDescription m_description;
  Replica m_replica;
  GeoData m_data;
};

TEST_F(Copy, HoldsTheChosenRowsWithAllThatHangsOnThemAndNoTraceOfTheRest) {
  ASSERT_OK(Create("one"));
  const FieldCopy copy(File());
  EXPECT_THAT(copy.Rows("SELECT object_id, name, creator FROM wells"), ElementsAre("2|well2|anna"));
  EXPECT_THAT(copy.Rows("SELECT level FROM readings"), ElementsAre("2"));
  EXPECT_THAT(copy.Rows("SELECT name FROM crews JOIN care ON destination_id = crews.global_id"), ElementsAre("crew2"));
  EXPECT_THAT(copy.Rows("SELECT (SELECT count(*) FROM crews), count(*) FROM care"), ElementsAre("1|1"));
  EXPECT_THAT(copy.Rows("SELECT name, data FROM wells_attachments"), ElementsAre("photo2|bytes2"));
  // The rule on "secret" must stay behind, since the copy lacks that field and its text would give
  // the name away.
  EXPECT_THAT(copy.Rows("SELECT message FROM kelvo_rule"), ElementsAre("Bad luck."));
  // Searching the raw bytes also finds leftovers in the file that no query would show.
  const String bytes = ReadWholeFile(copy.Path());
  for (const char* hidden : {"swordfish", "secret", "well1", "well3", "crew3", "bytes1"}) {
    EXPECT_EQ(bytes.find(hidden), String::npos) << hidden;
  }
  EXPECT_EQ(GdalComplaints(copy.Path()), "");
}

TEST_F(Copy, OfAnExtractIsProjectedIndexedAndRegisteredOnlyThere) {
  m_description.reference = Reference(4326);
  // Without a reference the area must be read in the coordinates of the wells. Taken as degrees,
  // the box up to 25 would hold all three wells, and the next check would find more than well 2.
  Shape area = m_description.area->Get();
  area.reference = Reference();
  m_description.area->Put(std::move(area));
  // The same class goes in a second time as layer 7, with all rows and no list of fields. It gets
  // a table of its own, wells_7, where the secret of all three wells is present.
  m_description.datasets.push_back({.layerId = 7, .datasetName = "wells", .rows = RowChoice::All});
  ASSERT_OK(m_server.Extract("", "", m_description, {.manyLayersPerClass = true}, {}, &m_data));
  // x = 20 becomes about 20 / 111319 = 0.00018 degrees, so the spatial index holds projected
  // coordinates.
  EXPECT_THAT(RowsOfFile(File(), "SELECT id, round(minx, 5) FROM rtree_wells_shape"), ElementsAre("2|0.00018"));
  EXPECT_THAT(RowsOfFile(File(), "SELECT count(secret) FROM wells_7"), ElementsAre("3"));
  EXPECT_EQ(GdalComplaints(FieldCopy(File()).Path()), "");
  // An extract is a one-time copy: the source database must list no replica after it.
  std::vector<Replica> replicas;
  ASSERT_OK(ListReplicas(m_town.Get(), &replicas));
  EXPECT_THAT(replicas, IsEmpty());
}

TEST_F(Copy, IsThatOfItsGenerationWhateverIsEditedMeanwhile) {
  // The edit goes through a second connection, as from another user at work during the copying.
  const auto other = m_town.Connect();
  const ComPtr<ITable> wells = other->OpenTable("wells");
  ASSERT_OK(Create("one", {.complete = [&](IWorkspace*, const Replica&) {
                     Update(wells, 2, {{"depth", 50}});
                     return S_OK;
                   }}));
  FieldCopy copy(File());
  // The copy keeps the depth of its generation, 2, although 50 was written before the creation had
  // ended.
  EXPECT_EQ(copy.Value("SELECT depth FROM wells"), "2");
  UploadSummary upload;
  // Asking from the copy's own generation must bring the edit. Were it counted as part of that
  // generation, it would be neither in the file nor in the download.
  ASSERT_OK(m_server.Synchronize(m_replica.id,
                                 {.serverGen = copy.Generation(), .layers = {{.layerId = 0, .table = "wells"}}},
                                 &m_data, &upload, &m_replica));
  copy.Apply(File());
  EXPECT_EQ(copy.Value("SELECT depth FROM wells"), "50");
}

TEST_F(Copy, ThatFailsLeavesNoRecordNoVersionAndNoFile) {
  const auto versions = query<IVersion>(m_town.Get());
  // Makes a real version but reports a name that does not exist. The creation fails after the
  // version is there, so it has something to take back.
  const auto makeVersion = [&](IWorkspace*, Moment generation, String* name) {
    const ComPtr<IVersion> own = versions->CreateVersion({"own", generation});
    *name = "no such version";
    return S_OK;
  };
  EXPECT_EQ(Create("one", {.makeVersion = makeVersion}), E_NO_SUCH_VERSION);
  // Fails in the last hook, when a replica has already been handed to it.
  EXPECT_EQ(Create("one", {.complete = [](IWorkspace*, const Replica&) { return E_ABORT; }}), E_ABORT);
  // This relationship goes by the integer "level", while the other two go by global ids. It is
  // added last because the description keeps it, and any later creation would be refused as well.
  m_town.Relate("by_number", m_crews, m_readings, "level");
  m_description.datasets.push_back({.datasetName = "by_number"});
  EXPECT_EQ(Create("one"), E_INVALIDARG);

  // Checked once for all three failures: no replica under the shared name, no version but the
  // default, and an empty output folder.
  EXPECT_EQ(FindReplica(m_town.Get(), "one", &m_replica), E_NO_SUCH_REPLICA);
  EXPECT_THAT(m_town.Sql("SELECT name FROM kelvo_version"), ElementsAre("DEFAULT"));
  EXPECT_TRUE(is_empty(m_output.Path()));
}

TEST_F(Copy, IsUnregisteredByItsOwnerThroughItsServiceAndTakesAnUnusedVersionAlong) {
  SetCaller({.user = "anna"});
  const auto makeVersion = [&](IWorkspace*, Moment generation, String* name) {
    // Guarded gives the hook its HRESULT, while the calls inside are written without checking one.
    return Guarded([&] {
      *name = "own";
      query<IVersion>(m_town.Get())->CreateVersion({"own", generation})->SetForReplica(true);
    });
  };
  ASSERT_OK(Create("one", {.makeVersion = makeVersion}));
  // The copy records the version with its owner in front, though the hook reported the bare name.
  EXPECT_EQ(RowsOfFile(File(), "SELECT version FROM kelvo_replica").at(0), "anna.own");
  // Names of replicas are compared without regard to case.
  EXPECT_EQ(Create("ONE"), E_REPLICA_EXISTS);

  const char* elsewhere = "HTTPS://other/rest/services/town/Orvane/";
  // With the last argument false a different host is enough for a refusal, even for the owner.
  // With true, below, another scheme, another host and a closing slash are accepted, but another
  // path is not.
  EXPECT_EQ(UnregisterReplica(m_town.Get(), "one", elsewhere, false), E_NOT_OWNER);
  EXPECT_EQ(UnregisterReplica(m_town.Get(), "one", "http://host/rest/services/port/Orvane", true), E_NOT_OWNER);
  SetCaller({.user = "bert"});
  EXPECT_EQ(UnregisterReplica(m_town.Get(), "one", kService, false), E_NOT_OWNER);
  // The owner is recognised in another spelling of the case, and the replica is found by its id as
  // well as by its name.
  SetCaller({.user = "Anna"});
  EXPECT_OK(UnregisterReplica(m_town.Get(), m_replica.id, elsewhere, true));
  EXPECT_THAT(m_town.Sql("SELECT name FROM kelvo_version"), ElementsAre("DEFAULT"));
}

TEST_F(Copy, LogsWhatOtherProgramsChangeAndNothingThatTheyOnlyWriteAnew) {
  ASSERT_OK(Create("one"));
  const FieldCopy copy(File());
  // SetFeature writes the whole feature back although just the depth differs, so the log must
  // compare values and name that one field. CreateFeature adds a row without a global id given by
  // the script.
  GdalScript(copy.Path(), R"(
wells = data.GetLayerByName('wells')
well = wells.GetFeature(2)
well['depth'] = 9
wells.SetFeature(well)
wells.CreateFeature(ogr.Feature(wells.GetLayerDefn())))");
  copy.Run("REPLACE INTO readings(object_id, level, global_id) VALUES(2, 5, 'aaaaaaaa-0000-4000-8000-000000000077')");
  // In order: the changed field, "*" for the new well, then the REPLACE, which counts as a
  // deletion, logged with an empty field, and an insertion.
  EXPECT_THAT(copy.Rows("SELECT field FROM kelvo_change"), ElementsAre("depth", "*", "", "*"));
  EXPECT_EQ(copy.Value("SELECT global_id FROM kelvo_change ORDER BY n DESC"), Id(77));
  // The log refers to rows by global id, so changing one must be refused; earlier entries would
  // lose their row.
  EXPECT_ANY_THROW(copy.Run("UPDATE wells SET global_id = " + Quoted(99) + " WHERE object_id = 2"));
}

}  // namespace
}  // namespace kelvo::test
