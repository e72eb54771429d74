/*
 * Follows a service from its map and data to a running state, and checks what is served, what is
 * left out with a reason in the log, and what makes the start fail. The tests build one or two
 * geodatabases, describe a map over them and then compare layer ids, the root description,
 * relationships, log lines or result codes. A flaw in a single layer usually costs that layer
 * alone, while a locked file, an empty result, clashing networks or unclear time zones fail the
 * whole start. Some tests change the data or restart the same object, so their steps depend on
 * their order.
 */
#include "base/deadline.h"
#include "base/sqlite.h"
#include "module/results.h"
#include "service/fixtures.h"

namespace orvane::test {
namespace {

// Tracked() alone means UTC, so the flag is cleared on the finished description. The table is not
// created yet, which lets a caller change more of it before Create.
Class TrackedInDatabaseTime(std::string_view name) {
  Class wanted = Class(name).Tracked();
  wanted.info.tracking.utc = false;
  return wanted;
}

TEST(StartTest, TheRootNamesOnlyParentsAndSublayersThatAreServed) {
  TestGeodatabase town;
  for (const char* name : {"a", "b", "c", "d"}) town.Create(Class(name).Points());
  // Layer 9 has no table and drops out of its parent's list, and group 7 is not served at all, so
  // its child 8 becomes a root with parent -1. The root sorts layers by id, but subLayerIds keeps
  // the order of the map, [5,0].
  const TestService service(town, {.map = R"({"layers": [
      {"id": 3, "source": "a", "type": "Subtype Group Layer", "layers": [
          {"id": 5, "source": "b"}, {"id": 9, "source": "gone"}, {"id": 0, "source": "c", "visible": false}]},
      {"id": 7, "name": "Group", "type": "Group Layer", "layers": [{"id": 8, "source": "d"}]}]})"});
  const GraphicOrvane& running = service.Service();
  EXPECT_EQ(RootAt(running, "layers/*/id"), "0,3,5,8");
  EXPECT_EQ(RootAt(running, "layers/*/subLayerIds"), "null,[5,0],null,null");
  EXPECT_EQ(RootAt(running, "layers/*/parentLayerId"), "3,-1,3,-1");
  EXPECT_EQ(RootAt(running, "layers/*/defaultVisibility"), "false,true,true,true");
  // The path counts positions, not ids: position 1 is layer 3, which is told to clients as a plain
  // feature layer despite its type in the map.
  EXPECT_EQ(RootAt(running, "layers/1/type"), "Feature Layer");
  EXPECT_THAT(service.log.Texts(), Contains(HasSubstr("SubLayer with id: 9 for Layer a (id: 3) is excluded")));
}

TEST(StartTest, AnnotationAndDimensionsAreServedFromTheirOwnClassesInAServerOrForPackaging) {
  TestGeodatabase town;
  town.Create(Class("wells").Points());
  for (const auto& [name, type] : {std::pair{"labels", FeatureType::Annotation}, {"sizes", FeatureType::Dimension}}) {
    Class wanted = Class(name).Polygons();
    wanted.info.featureType = type;
    // One row in each class, so that the query further down can expect object_id 1.
    Insert(town.Create(wanted), {{"shape", Box(0, 0, 1, 1)}});
  }
  // Layers 3 and 4 claim a type that their class does not have: points as annotation, and
  // annotation as dimensions. They stay out even where both types are served.
  constexpr char kMap[] = R"({"layers": [{"id": 0, "source": "wells"},
      {"id": 1, "source": "labels", "type": "annotation layer"}, {"id": 2, "source": "sizes", "type": "Dimension Layer"},
      {"id": 3, "source": "wells", "type": "Annotation Layer"}, {"id": 4, "source": "labels", "type": "Dimension Layer"}]})";
  // The flag outlives the test, so the last line puts it back. An ASSERT that fails in between
  // would return early and leave it changed for later tests.
  const bool wasInServer = ServerLogger::IsRunningInServer();
  SetRunningInServer(false);
  EXPECT_THAT(LayerIds(TestService(town, {.map = kMap}).Service()), ElementsAre(0));
  // Packaging gives the same layers outside a server as a normal start does inside one.
  EXPECT_THAT(LayerIds(TestService(town, {.map = kMap, .properties = {{"isUsedForPackaging", "true"}}}).Service()),
              ElementsAre(0, 1, 2));

  SetRunningInServer(true);
  TestService served(town, {.map = kMap});
  EXPECT_THAT(LayerIds(served.Service()), ElementsAre(0, 1, 2));
  EXPECT_THAT(served.log.Texts(), Contains("Skipping Layer: labels, because it is an unsupported type of dimensions."));
  EXPECT_EQ(served.Ask("layers/1").At("type"), "Annotation Layer");
  EXPECT_EQ(
      served.Ask("layers/2", "query", R"({"where": "1=1", "outFields": "*"})").At("features/0/attributes/object_id"),
      "1");
  // Without a map the types come from the classes themselves.
  EXPECT_EQ(TestService(town).Ask("").At("layers/*/type"), "Feature Layer,Annotation Layer,Dimension Layer");
  SetRunningInServer(wasInServer);
}

TEST(StartTest, TheLogNamesLargeLayersWithoutASpatialIndex) {
  // The recursive query counts from 1 and stops adding once i reaches the wanted number: for 9,
  // the row with 8 yields the last one. All rows get the same point, since only their number
  // matters.
  const auto fill = [](const char* table, int rows) {
    return Format(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
        "INSERT INTO %s(geom) SELECT %s FROM n;\n",
        rows, table, ShapeLiteral(Point(9, 53)));
  };
  // Both tables lack a spatial index, but just the one with 100001 rows is worth a line in the
  // log; nine rows are not.
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("many", "POINT", "name TEXT") + fill("many", 100001) +
                                             ForeignFeatures("few", "POINT", "name TEXT") + fill("few", 9));
  const TestService service(data);
  EXPECT_THAT(service.log.Texts(), Contains(HasSubstr("(many): its table has no spatial index")));
  EXPECT_THAT(service.log.Texts(), Not(Contains(HasSubstr("(few): its table"))));
}

TEST(StartTest, TheTraceTellsHowALayerCameAbout) {
  TestGeodatabase town;
  // Main names no domain for bore and so inherits 'bores' (1 to 9), while Thin brings its own (1
  // to 2). The trace must tell these two cases apart.
  town.Create(Class("pipes")
                  .Shapes(GeometryType::Polyline, kTestReference, true)
                  .Integer("bore", Range("bores", 1, 9))
                  .SubtypeField("kind")
                  .Subtype(1, "Main")
                  .Subtype(2, "Thin", {}, {{"bore", Range("thin", 1, 2)}}));
  const TestService service(town, {.properties = {{"enableZDefaults", "true"}, {"zDefaultValue", "2.5"}}});
  // The listed lines may come in any order and among others, but each must match in full, down to
  // the two spaces after the Z value, which is printed with six decimals.
  EXPECT_THAT(service.log.Texts(),
              ::testing::IsSupersetOf({
                  "Initializing Layer: pipes of type: Feature Layer.",
                  "Layer: pipes; Type: Main; Property: bore inherits Layer's Domain with Name = bores.",
                  "Layer: pipes; Type: Thin; Property: bore does not inherit Layer's Domain, uses its own Domain with "
                  "Name: thin.",
                  "Generating a Tool for Template: Thin for Layer: pipes matching the Layer's Geometry Type.",
                  "Completed InitializeRelateInfos for Layer: pipes.",
                  "ZDefault value: 2.500000  was set on Layer: 'pipes'.",
              }));
}

TEST(StartTest, WhatIsBrokenIsLeftOutWithItsReasonAndTheRestRuns) {
  TestGeodatabase town, other;
  town.Create(Class("wells").Points());
  town.Create(Class("owners").Text("name"));
  other.Create(Class("far").Points().History(Registration::BranchVersioned));
  other.Create(Class("notes").Text("name"));
  // Of the layers only 2 is sound: 0 has no file, 1 no table, 3 no shape, and 4 lies in another
  // geodatabase with another kind of history. Of the tables only 7 is: 5 has no data and 6 lies
  // elsewhere. That gives the counts in the log, 1 good and 4 failed layers, then 1 good and 2
  // failed tables.
  const TestService service(town, {.map = Format(R"({"layers": [
      {"id": 0, "name": "No file", "source": "wells", "database": "missing.gpkg"},
      {"id": 1, "name": "No data", "source": "gone"},
      {"id": 2, "name": "Wells", "source": "wells"},
      {"id": 3, "name": "No shape", "source": "owners"},
      {"id": 4, "name": "Far", "source": "far", "database": "%1"}],
    "tables": [
      {"id": 5, "name": "Lost", "source": "gone"},
      {"id": 6, "name": "Notes", "source": "notes", "database": "%1"},
      {"id": 7, "name": "Owners", "source": "owners"}]})",
                                                 other.Path())});
  EXPECT_THAT(LayerIds(service.Service()), ElementsAre(2, 7));
  // Far is branch versioned, but a layer that was left out must not colour what the service says
  // of its data.
  EXPECT_FALSE(service.Service().data.hasVersionedData);

  const std::vector<String> log = service.log.Texts(4);
  for (const char* line :
       {"missing.gpkg", "Initialization of Layer: No file failed.", "Initialization of Layer: No data failed.",
        "The Layer: No shape does not have a valid FeatureClass.", "Workspace of Layer: 'Far' mismatched",
        "Workspace of Table: 'Notes' mismatched", "StandaloneTable: Lost does not have a valid GeoDatabase Table.",
        "Successful Initialization on: 1. Unsupported Layers count: 0. Failed Initialization on 4.",
        "Initialization succeeded on: 1. Initialization failed on 2."}) {
    EXPECT_THAT(log, Contains(HasSubstr(line)));
  }
}

TEST(StartTest, AMapThatNamesFieldsInVainIsWarnedOf) {
  TestGeodatabase town;
  town.Create(Class("wells").Points().Text("name").Integer("depth"));
  // 'floorField' is right and adds no line. The field 'depth' exists but holds integers, so 'time'
  // gets a different reason from the three misspelt names.
  const TestService service(town, {.map = R"({"layers": [{"id": 0, "source": "wells", "displayField": "nam",
      "floorField": "name", "time": {"start": "depth"}, "templates": [{"name": "Well", "values": {"dept": 3}}],
      "renderer": {"type": "classBreaks", "fields": ["deep"], "classes": [{"from": 0, "to": 9}]}}]})"});
  // ElementsAre wants exactly these four warnings in this order, in which 'time' comes first
  // although the map names 'displayField' before it.
  EXPECT_THAT(service.log.Texts(2),
              ElementsAre("Layer 0 (wells): its 'time' names the field 'depth', which holds no dates.",
                          "Layer 0 (wells): its 'displayField' names the field 'nam', which the table lacks.",
                          "Layer 0 (wells): its 'renderer' names the field 'deep', which the table lacks.",
                          "Layer 0 (wells): its 'templates' names the field 'dept', which the table lacks."));
}

TEST(StartTest, ALockedFileCostsNoLayerButPutsTheStartOff) {
  TestGeodatabase town, other;
  town.Create(Class("wells").Points());
  other.Create(Class("far").Points());
  // Open nowhere else, so that its journal mode can change.
  const String file = other.Folder() / "far.gpkg";
  // VACUUM INTO writes a fresh copy of the database to a new file, which no connection holds yet.
  other.Sql(Format("VACUUM INTO '%s'", file));
  SqliteConnection reader;
  reader.Open(file, SqliteOpen::readOnly);
  // BEGIN alone takes no lock in SQLite; the SELECT takes the shared lock, and the open
  // transaction keeps it until the reader closes.
  reader.Execute("BEGIN; SELECT * FROM far");
  // Keeps the wait for the lock short, so the failure shows after about 50 milliseconds.
  const DeadlineScope limits({.lockMilliseconds = 50});
  TestService service(town, {.map = Format(R"({"layers": [
      {"id": 0, "source": "wells"}, {"id": 1, "source": "far", "database": "%s"}]})",
                                           file)});
  // Leaving out layer 1 would make a passing lock look like missing data, so the start as a whole
  // fails.
  EXPECT_THAT(service.Failure(), HasSubstr("Another program keeps the geodatabase locked"));
  // Closing ends the transaction and frees the file. The next request then succeeds on the same
  // object, without a call here that starts it again.
  reader.Close();
  EXPECT_EQ(service.Ask("layers/0").status, 200);
}

TEST(StartTest, AMapWithNothingToServeDoesNotStart) {
  TestGeodatabase town;
  TestService service(town, {.map = R"({"layers": [{"id": 0, "source": "gone"}]})"});
  EXPECT_THAT(service.Failure(), HasSubstr("No Layer or Table was initialized."));
  // The service still answers requests, with 503, the HTTP status for a service that is
  // unavailable.
  EXPECT_EQ(service.Ask("").status, 503);
}

TEST(StartTest, ControllerLayersWithoutDataAreLeftOutAndTwoKindsOfNetworkRefused) {
  TestGeodatabase town;
  town.Create(Class("pipes").Lines());
  // The controllers 0 and 2 name no source, while both of their children do. The placeholder takes
  // the type of the second controller.
  constexpr char kMap[] = R"({"layers": [
      {"id": 0, "name": "Water", "type": "Utility Network Layer", "layers": [{"id": 1, "source": "pipes"}]},
      {"id": 2, "type": "%s", "layers": [{"id": 3, "source": "pipes"}]}]})";
  const TestService service(town, {.map = Format(kMap, "Topology Layer")});
  // The children are served without their controllers.
  EXPECT_THAT(LayerIds(service.Service()), ElementsAre(1, 3));
  EXPECT_THAT(service.log.Texts(2), Contains("Initialization of Layer: Water failed."));
  // Neither network has data of its own, yet the two types in one map are enough to refuse the
  // start.
  EXPECT_THAT(TestService(town, {.map = Format(kMap, "Trace Network Layer")}).Failure(),
              HasSubstr("Both Trace Network and Utility Network cannot be in one service."));
}

TEST(StartTest, OnlyRelationshipsThatClientsCanFollowAreKept) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Points());
  const auto visits = town.Create(Class("visits").Integer("well"));
  const auto pumps = town.Create(Class("pumps").Integer("well"));
  const auto owners = town.Create(Class("owners").Text("name"));
  const auto kept = town.Relate("well_visits", wells, visits, "well");
  town.Relate("well_pumps", wells, pumps, "well");
  // Both ends of this relationship are served, but the table that links them is not part of the
  // map, so it is not kept.
  town.RelateManyToMany("well_owners", wells, owners);
  // The table comes first by id, the pumps fail as a layer, and the table of owners' wells is not in the map.
  const TestService service(town, {.map = R"({"layers": [{"id": 2, "source": "wells"}, {"id": 4, "source": "pumps"}],
      "tables": [{"id": 1, "source": "visits"}, {"id": 6, "source": "owners"}]})"});
  const GraphicOrvane& running = service.Service();

  EXPECT_EQ(RootAt(running, "relationships/*/name"), "well_visits");
  // These have to be ASSERTs, since the first relation is read below and would not exist in an
  // empty list.
  ASSERT_EQ(running.layers.GetLayer(2)->relations.size(), 1u);
  ASSERT_EQ(running.layers.GetLayer(1)->relations.size(), 1u);
  EXPECT_THAT(running.layers.GetLayer(6)->relations, IsEmpty());
  // The service gives the relationship an id of its own, found here through the id in the catalog.
  // Both ends must then refer to the same entry.
  const int32_t id = running.relationships.FindByCatalogId(kept->CatalogId());
  EXPECT_EQ(running.layers.GetLayer(2)->relations[0].id, id);
  ASSERT_TRUE(running.relationships.Find(id));
  // The origin stays the wells although their id, 2, is higher than that of the visits.
  EXPECT_EQ(running.relationships.Find(id)->originLayerId, 2);
  EXPECT_EQ(running.relationships.Find(id)->destinationLayerId, 1);
}

TEST(StartTest, EditorTrackingInDatabaseTimeNeedsAZoneAndNoCompany) {
  TestGeodatabase town;
  town.Create(TrackedInDatabaseTime("visits"));
  // Times in the database's own zone mean nothing until that zone is named, so the start fails;
  // for packaging it is not required.
  EXPECT_EQ(BareService(town).result, E_DATE_FIELDS_ZONE_MISSING);
  EXPECT_OK(BareService(town, {{"isUsedForPackaging", "true"}}).result);

  const Settings berlin = {{"dateFieldsTimezoneID", "Europe/Berlin"}};
  // Both sources name a zone, and the service's own property wins over that of the map.
  const BareService zoned(town, berlin, {{"dateFieldsTimezoneID", "Asia/Tokyo"}});
  ASSERT_OK(zoned.result);
  String zone;
  ASSERT_OK(zoned->layers.GetLayer(0)->tracking.editorTrackingInfo.reference->GetIanaName(&zone));
  EXPECT_EQ(zone, "Europe/Berlin");

  // Added this late so that the starts above see one kind of tracking. The wells track in UTC,
  // which clashes with the visits even though a zone is given.
  town.Create(Class("wells").Points().Tracked());
  const BareService mixed(town, berlin);
  EXPECT_EQ(mixed.result, E_TRACKING_ZONES_MIXED);
  EXPECT_EQ(mixed.error, "Mixing of Editor Tracking time zones (Database and UTC) not allowed.");
}

TEST(StartTest, TrackingWithoutDateFieldsIsJudgedAfterTheLayers) {
  // With its date fields the same table fails with E_DATE_FIELDS_ZONE_MISSING, as tested above.
  // Without them the start gets further and ends in another error.
  Class dateless = TrackedInDatabaseTime("visits");
  dateless.info.tracking.created = dateless.info.tracking.edited = "";
  TestGeodatabase town;
  town.Create(dateless);
  const BareService alone(town);
  EXPECT_EQ(alone.result, E_MAP_TIME_ZONE_MISSING);
  EXPECT_THAT(alone.error, HasSubstr("Time zone missing for map"));

  // Again UTC beside database time, but with no date fields on one side the clash has its own
  // code, E_TRACKING_ZONES_DIFFER instead of E_TRACKING_ZONES_MIXED.
  town.Create(Class("wells").Points().Tracked());
  const BareService mixed(town);
  EXPECT_EQ(mixed.result, E_TRACKING_ZONES_DIFFER);
  EXPECT_THAT(mixed.error, HasSubstr("Cannot publish Feature Service with Layers/Tables"));
}

TEST(StartTest, OnlyAToolThatDescribesAMapPutsUpWithASecondWorkspace) {
  TestGeodatabase town, other;
  town.Create(Class("wells").Points());
  other.Create(Class("far").Points().History(Registration::BranchVersioned));
  // This service serves to supply a map server whose map names both geodatabases; the tool below
  // connects to it.
  const TestService hosted(town, {.map = Format(R"({"layers": [
      {"id": 0, "source": "wells"}, {"id": 1, "source": "far", "database": "%s"}]})",
                                                other.Path())});
  const auto tool = Make<GraphicOrvane>();
  ASSERT_OK(tool->Connect(hosted.Service().map.server, MakePropertySet({{"CallingContext", "sdgenerator"}})));
  EXPECT_THAT(LayerIds(*tool), ElementsAre(0, 1));
  // The branch versioned layer is listed now, yet its history still does not count as the
  // service's.
  EXPECT_FALSE(tool->data.hasVersionedData);
  // The same object connects again under another context and must forget layer 1 from the
  // connection before.
  ASSERT_OK(tool->Connect(hosted.Service().map.server, MakePropertySet({{"CallingContext", "other"}})));
  EXPECT_THAT(LayerIds(*tool), ElementsAre(0));
}

TEST(StartTest, TheHistoryOfAllTablesDecidesWhetherSyncMayBeEnabled) {
  using enum Registration;
  // The first table is a layer, the second has no shape. Archiving on both allows sync per layer;
  // branch versioning on either both or just the first allows sync per replica, but beside a plain
  // table not in both directions. Archiving next to branch versioning allows neither kind,
  // although `bothWays` is true, so the three flags have to be checked apart.
  const struct {
    Registration first, second;
    bool perLayer, perReplica, bothWays;
  } cases[] = {
      {ArchivingOnly, ArchivingOnly, true, false, true},  {BranchVersioned, BranchVersioned, false, true, true},
      {Versioned, Versioned, false, true, false},         {BranchVersioned, NotVersioned, false, true, false},
      {ArchivingOnly, NotVersioned, false, false, false}, {ArchivingOnly, BranchVersioned, false, false, true},
      {NotVersioned, NotVersioned, false, false, false},
  };
  for (const auto& [first, second, perLayer, perReplica, bothWays] : cases) {
    SCOPED_TRACE(Format("%d and %d", first, second));
    TestGeodatabase town;
    town.Create(Class("wells").Points().History(first));
    town.Create(Class("visits").Text("note").History(second));
    const BareService service(town, {{"syncEnabled", "true"}});
    // Sync is asked for in each case, so data that supports neither kind must fail the start and
    // leave a warning.
    EXPECT_EQ(service.result, perLayer || perReplica ? S_OK : E_ABORT);
    EXPECT_EQ(service.log.Texts(2).empty(), perLayer || perReplica);
    // The log line goes on after "true, " but ends with "false.", hence the different punctuation.
    EXPECT_THAT(service.log.Texts(),
                Contains(HasSubstr(Format("mapDataSupportsSync = %s", perLayer || perReplica ? "true, " : "false."))));
    EXPECT_EQ(service->info.supportsPerLayerSync, perLayer);
    EXPECT_EQ(service->info.supportsPerReplicaSync, perReplica);
    EXPECT_EQ(service->info.supportsBiDirectionalSyncForServer, bothWays);
    EXPECT_EQ(service->data.hasBranchVersionedData, first == BranchVersioned || second == BranchVersioned);
  }
}

TEST(StartTest, ServiceEditsAreOfferedOnlyOfAHistoryWhileEachDatasetHasOneLayer) {
  TestGeodatabase plain, town;
  plain.Create(Class("Wells").Points());
  EXPECT_EQ(RootAt(TestService(plain).Service(), "supportsReturnServiceEditsOption"), "false");
  town.Create(Class("Wells").Points().History(Registration::ArchivingOnly));
  const TestService single(town);
  EXPECT_EQ(RootAt(single.Service(), "supportsReturnServiceEditsOption"), "true");
  // The class was created as "Wells"; the key is in lower case.
  EXPECT_THAT(single.Service().data.featureClassLayerIds, ElementsAre(::testing::Pair("wells", 0)));
  // One table without history is enough to withdraw the offer.
  town.Create(Class("notes").Text("text"));
  EXPECT_EQ(RootAt(TestService(town).Service(), "supportsReturnServiceEditsOption"), "false");

  // This map leaves out the notes, so the repeated dataset is the sole cause here. "WELLS" and
  // "wells" are the same class, and with two layers on it no single id could stand for it, so the
  // list stays empty.
  const TestService twice(town, {.map = R"({"layers": [{"id": 0, "source": "wells"}, {"id": 1, "source": "WELLS"}]})"});
  EXPECT_EQ(RootAt(twice.Service(), "supportsReturnServiceEditsOption"), "false");
  EXPECT_THAT(twice.Service().data.featureClassLayerIds, IsEmpty());
  EXPECT_EQ(RootAt(twice.Service(), "validationSystemLayers"), "absent");
}

TEST(StartTest, ErrorTablesAreNamedInTheRoot) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("GDB_ValidationPointErrors", "POINT", "RuleID INTEGER"));
  // The table is recognised by its name, and the root reports the id that the map gave it, 7.
  const TestService service(data, {.map = R"({"layers": [{"id": 7, "source": "GDB_ValidationPointErrors"}]})"});
  EXPECT_EQ(RootAt(service.Service(), "validationSystemLayers"), R"({"validationPointErrorTableId":7})");
  EXPECT_EQ(service.Service().data.workspaceKind, WorkspaceKind::Transactional);
}

TEST(StartTest, AStartAfterAFailedOneBeginsAfresh) {
  TestGeodatabase town;
  town.Create(Class("wells").Points());
  // The wells have no history, so asking for sync fails the start and leaves an object to start
  // again.
  const BareService service(town, {{"syncEnabled", "true"}});
  ASSERT_EQ(service.result, E_ABORT);
  // The server from the first attempt is still held, so new properties suffice.
  ASSERT_OK(service->Construct(MakePropertySet({{"syncEnabled", "false"}})));
  EXPECT_EQ(RootAt(*service.service, "layers/*/id"), "0");

  ASSERT_OK(service->Shutdown());
  EXPECT_THAT(LayerIds(*service.service), IsEmpty());
  // Shutdown lets go of the map server, so Construct has nothing to work on until InitInProc hands
  // the server over again.
  EXPECT_EQ(service->Construct(MakePropertySet({})), E_POINTER);
  ASSERT_OK(service->InitInProc(service.mapServer, nullptr, MakePropertySet({}), true));
  EXPECT_THAT(LayerIds(*service.service), ElementsAre(0));
}

}  // namespace
}  // namespace orvane::test
