/*
 * Checks what disappears with a service: its datasets, replicas, domains and cached answers. The
 * fixture sets up a geodatabase, a host and a service definition; a test changes these, sends an
 * event to a factory, and then reads the catalog tables and the captured log. One factory works
 * from the map and needs a marker file in the input folder, the other works from the JSON
 * definition with its list of layers. Deletions add up within a test, so the order of the calls
 * matters, while each test starts with a fixture of its own.
 */
#include "geodatabase/sync.h"
#include "host/configuration_factories.h"
#include "host/container.h"
#include "host/environment.h"
#include "host/stores.h"
#include "module/class_identity.h"
#include "service/fixtures.h"
#include "service/response_caching.h"

namespace orvane::test {
namespace {

// Looked for as proof of complete success. Where something was left behind, the tests require that
// it is missing.
constexpr char kAllDeleted[] = "Removal of managed datasets finished successfully.";

// Wells with attachments and visits belong to the service; roads do not.
class RemovalTest : public ::testing::Test {
 protected:
  RemovalTest() {
    const auto wells = town.Create(Class("wells").Points());
    town.EnableAttachments(wells);
    town.Relate("well_visits", wells, town.Create(Class("visits").Integer("well")), "well");
    town.Create(Class("roads").Lines());
    // Taken once everything exists, so comparing with it later shows that nothing was deleted, or
    // that just what a test added is gone.
    before = Datasets();
    host.state = state.Path();
    // The second store names a file that is never made, for the test of a store that can't be
    // reached.
    host.dataStores = {{"town", town.Path()}, {"offline", town.Folder() / "missing.gpkg"}};
    service.map = town.Folder() / "town.map.json";
    WriteWholeFile(service.map, R"({"kelvoMap": 1, "database": "test.gpkg",
        "layers": [{"id": 0, "source": "wells"}, {"id": 1, "source": "wells"}],
        "tables": [{"id": 2, "source": "visits"}]})");
  }

  void Tell(const ClassIdentity& factory, ServiceEvent event = ServiceEvent::removal) {
    // The list is made anew on each call and holds one factory, so the other one can't take part
    // in the result.
    host.extensionTypes = {{.name = "Orvane"}};
    ExtensionType& type = host.extensionTypes[0];
    (factory.id == kConfigurationFactoryClass.id ? type.factories : type.scalableFactories) = {factory.id};
    TellFactories(host, service, event);
  }

  // `members` stand beside the data store in "adminServiceInfo", `others` beside that.
  void RemoveScalable(std::string_view store, std::string_view members, std::string_view others) {
    // `members` follows a closing brace directly and must bring its own leading comma when it
    // isn't empty. `others` comes after a comma and so must not be empty. The secret is there for
    // a test to look for in the log.
    service.jsonProperties =
        Format(R"({"adminServiceInfo": {"database": {"datasource": {"name": "%s"}}%s}, "secret": "s3cr3t", %s})", store,
               members, others);
    Tell(kScalableConfigurationFactoryClass);
  }

  // Sorted by name, so that lists can be compared whole.
  std::vector<String> Datasets() const { return town.Sql("SELECT name FROM kelvo_dataset ORDER BY name"); }

  // Layer 3 is listed twice and spells its table in capitals. The name for layer 4 is no table at
  // all, but would drop roads if it were pasted into a statement unquoted; roads has to survive
  // it.
  static constexpr char kLayers[] = R"("layerIds": ["3", "1", "3", "4"], "layers": {
      "1": {"adminLayerInfo": {"tableName": "wells"}},
      "3": {"adminLayerInfo": {"tableName": "VISITS", "ownedDatasets": [{"name": "visits", "type": "Snapshot"}]}},
      "4": {"adminLayerInfo": {"tableName": "roads\"; DROP TABLE roads; --"}}})";

  TestGeodatabase town;
  TempFolder state;
  HostConfiguration host;
  ServiceDefinition service = {.name = "town", .extensions = {{"Orvane"}}};
  std::vector<String> before;
  CapturedLog log;
};

TEST_F(RemovalTest, DataGoesOnlyWhenTheInputFolderSaysThatItCameWithTheService) {
  // The service has no input folder in this first call, and in the next it has one without the
  // marker. Neither deletes anything, and neither is worth a warning.
  Tell(kConfigurationFactoryClass);
  service.inputFolder = town.Folder();
  Tell(kConfigurationFactoryClass);
  EXPECT_EQ(Datasets(), before);
  EXPECT_THAT(log.Texts(2), IsEmpty());

  // The file is empty, so its presence alone decides. With it in place, a start still deletes
  // nothing, and only the removal does.
  WriteWholeFile(town.Folder() / "dvnTables", "");
  Tell(kConfigurationFactoryClass, ServiceEvent::start);
  EXPECT_EQ(Datasets(), before);
  Tell(kConfigurationFactoryClass);
  // The attachments and the relationship of wells go along with the two tables. Only roads, which
  // the map doesn't mention, is left.
  EXPECT_THAT(Datasets(), ElementsAre("roads"));
  EXPECT_THAT(log.Texts(), Contains(kAllDeleted));
}

TEST_F(RemovalTest, AFeatureClassTakesItsFeatureDatasetAlong) {
  const ComPtr<IJSONObject> definition = ParseJSON(Format(R"({"spatialReference": %d})", kTestReference));
  const ComPtr<IDataset> water = town->CreateDataset(DatasetType::FeatureDataset, "water", 0, definition);
  for (const char* name : {"pipes", "valves", "meters"}) {
    Class member = Class(name).Points();
    // Puts the class inside the feature dataset, which is what ties the three together.
    member.info.parent = water->Id();
    town.Create(member);
  }
  RemoveScalable("town", "", R"("layerIds": ["0", "1"], "layers": {
      "0": {"adminLayerInfo": {"tableName": "pipes"}}, "1": {"adminLayerInfo": {"tableName": "valves"}}})");
  // `before` dates from the constructor, so this means that water is gone and meters with it,
  // though no layer names either of them.
  EXPECT_EQ(Datasets(), before);
  EXPECT_THAT(log.Texts(2), IsEmpty());
}

TEST_F(RemovalTest, AServiceWithoutADefinitionIsNoneOfTheScalableFactorysBusiness) {
  Tell(kScalableConfigurationFactoryClass);
  // Having no definition is normal for a service that isn't hosted, so not even a step is logged.
  // A definition that can't be parsed is an error.
  EXPECT_THAT(log.Texts(kLogStep), IsEmpty());
  service.jsonProperties = "{";
  Tell(kScalableConfigurationFactoryClass);
  EXPECT_THAT(log.Texts(1), Contains(HasSubstr("Invalid scalable feature service configuration")));
}

TEST_F(RemovalTest, WithoutItsOwnMapNothingIsDeleted) {
  const TempFolder input;
  // With an extracted folder in the input, the map is expected beneath it, in a folder named like
  // the one that holds the service's map. The map that does exist beside the geodatabase is not
  // used instead.
  WriteWholeFile(input.Path() / "extracted" / "dvnTables", "");
  service.inputFolder = input.Path();
  Tell(kConfigurationFactoryClass);
  EXPECT_THAT(log.Texts(1), Contains("The service configuration's filePath property is invalid"));

  // Now the map is in the expected place but can't be parsed, so the failure moves on to creating
  // the instance. The data stays untouched in both cases.
  WriteWholeFile(input.Path() / "extracted" / town.Folder().filename() / "town.map.json", "{");
  Tell(kConfigurationFactoryClass);
  EXPECT_THAT(log.Texts(1), Contains(HasSubstr("Unable to create orvane instance")));
  EXPECT_EQ(Datasets(), before);
  EXPECT_THAT(log.Texts(), Not(Contains(kAllDeleted)));
}

TEST_F(RemovalTest, CachedAnswersComeAndGoWithTheService) {
  service.properties = {{"layerCache", R"([{"id": 2, "expiration": 600}])"}};
  // Gives the direct calls to ResponseCache below the same host and service as the factory gets.
  const RequestScope scope(MakePropertySet({}), &host, &service);
  const CacheKey key = {ResponseCacheServiceKey("town", ""), "Orvane", 2, "request"};
  Tell(kConfigurationFactoryClass, ServiceEvent::start);
  // Layer 2 is the only one listed in layerCache, so the other two layers of the map have theirs
  // turned off.
  EXPECT_THAT(log.Texts(), Contains(HasSubstr("Time elapsed to disable cache for layers [0,1] : ")));
  // The entry has to be stored and found before the removal, or finding nothing afterwards would
  // prove nothing.
  ASSERT_TRUE(ResponseCache::Put(key, 1, {"{}"}));
  ASSERT_TRUE(ResponseCache::Get(key, 1));
  Tell(kConfigurationFactoryClass);
  EXPECT_FALSE(ResponseCache::Get(key, 1));
}

TEST_F(RemovalTest, ABrokenCacheIsOnlyTracedAndKeepsNoData) {
  // A file of 1000 letters is no SQLite database, so each use of the cache fails, at the start and
  // at the removal.
  WriteWholeFile(state.Path() / "cache.sqlite", String(1000, 'x'));
  WriteWholeFile(town.Folder() / "dvnTables", "");
  service.inputFolder = town.Folder();
  service.properties = {{"layerCache", R"([{"id": 2}, {"id": 77}])"}};
  Tell(kConfigurationFactoryClass, ServiceEvent::start);
  Tell(kConfigurationFactoryClass);
  // Layer 77 is listed for caching but isn't on the map, and so is not among the layers named
  // here.
  for (const char* line : {"Failed to disable cache for layers : [0,1].", "Failed to enable cache for layers : [2].",
                           "Failed to initialize object store. Error : ", "Failed to delete cache directory : ",
                           "Layer query response cache cleanup failed for service : "}) {
    EXPECT_THAT(log.Texts(), Contains(HasSubstr(line)));
  }
  // The failures of the cache don't hold up the deletion of the tables.
  EXPECT_THAT(Datasets(), ElementsAre("roads"));
}

TEST_F(RemovalTest, AHostedServiceTakesItsTablesAlongAndAViewNothing) {
  // The view comes first, since the same layers without isView then really delete the tables.
  RemoveScalable("town", "", Format(R"("isView": true, %s)", kLayers));
  EXPECT_EQ(Datasets(), before);
  RemoveScalable("town", "", kLayers);
  EXPECT_THAT(Datasets(), ElementsAre("roads"));
  // Neither the repeated layer 3 nor the missing table of layer 4 counts as something that was
  // left behind.
  EXPECT_THAT(log.Texts(2), IsEmpty());
}

TEST_F(RemovalTest, AHostedServiceTakesItsOwnReplicasAlong) {
  town.Create(Class("notes").Text("note").History(Registration::ArchivingOnly));
  GeoDataServer server(town.Get(), state.Path().native(), "");
  // Both replicas cover the same table and differ in name and service address.
  for (const char* name : {"town", "village"}) {
    const ReplicaDescription description{
        .datasets = {{.datasetName = "notes"}},
        .serviceUrl = Format("https://maps.example/gis/rest/services/%s/Orvane", name)};
    String id;
    Must(server.RegisterReplica("", name, "", description, {}, 0, 0, &id));
  }
  host.publicUrl = "https://maps.example/gis";
  RemoveScalable("town", "", R"("layerIds": ["0"], "layers": {"0": {"adminLayerInfo": {"tableName": "notes"}}})");
  EXPECT_THAT(town.Sql("SELECT name FROM kelvo_replica"), ElementsAre("village"));
}

TEST_F(RemovalTest, ABrokenEntryIsToldAndIsNoSuccess) {
  // Layer 0 is in order, 1 has no table name, 2 has no admin info and 9 has no entry. The good one
  // is still deleted, and the rest share one warning, in which 1 comes last.
  RemoveScalable("town", "", R"("layerIds": ["0", "1", "2", "9"], "layers": {
      "0": {"adminLayerInfo": {"tableName": "roads"}}, "1": {"adminLayerInfo": {}}, "2": {}})");
  EXPECT_THAT(Datasets(), Not(Contains("roads")));
  EXPECT_THAT(log.Texts(2),
              ElementsAre("These datasets were not removed: those of layer 2, those of layer 9, those of layer 1."));

  // The table visits has no geometry but now stands among the layers, so that layer can't be
  // opened. It is reported by its name on the map, Visits, and its table stays, while wells is
  // deleted.
  WriteWholeFile(service.map, R"({"kelvoMap": 1, "database": "test.gpkg",
      "layers": [{"id": 0, "source": "wells"}, {"id": 1, "name": "Visits", "source": "visits"}]})");
  WriteWholeFile(town.Folder() / "dvnTables", "");
  service.inputFolder = town.Folder();
  Tell(kConfigurationFactoryClass);
  EXPECT_THAT(Datasets(), ElementsAre("visits"));
  EXPECT_THAT(log.Texts(2), Contains("These datasets were not removed: Visits."));
  EXPECT_THAT(log.Texts(), Not(Contains(kAllDeleted)));
}

TEST_F(RemovalTest, DomainsGoOnlyWhenAskedAndOnlyThoseThatTheServiceAloneUsed) {
  const DomainPtr shared = Range("shared", 0, 9);
  town.Create(Class("first").Integer("a", Range("of first", 0, 9)));
  town.Create(Class("second").Integer("a", Range("of second", 0, 9)).Integer("b", shared));
  town.Create(Class("other").Integer("b", shared));
  // Removes a service with this one table and returns the domains that are left. The calls build
  // on each other.
  const auto domainsAfter = [&](const char* table, bool unique) {
    RemoveScalable("town", "",
                   Format(R"("uniqueDomains": %s, "layerIds": ["0"],
        "layers": {"0": {"adminLayerInfo": {"tableName": "%s"}}})",
                          unique ? "true" : "false", table));
    return town.Sql("SELECT name FROM kelvo_domain ORDER BY name");
  };
  EXPECT_THAT(domainsAfter("first", false), ElementsAre("of first", "of second", "shared"));
  // Table second used two domains, but other still uses shared, so only one goes. The domain of
  // first stays although nothing uses it any more: only the domains of the datasets now removed
  // are looked at.
  EXPECT_THAT(domainsAfter("second", true), ElementsAre("of first", "shared"));

  const auto other = town.Open("other");
  // Writes back the unchanged definition of a table that refers to shared, after which the list of
  // domains must be the same.
  town->ChangeClass(other, *other->Info());
  EXPECT_THAT(town.Sql("SELECT name FROM kelvo_domain ORDER BY name"), ElementsAre("of first", "shared"));
}

TEST_F(RemovalTest, TheContainerTellsBothFactoriesWhenAServiceIsRemovedAndNotWhenItStops) {
  WriteWholeFile(town.Folder() / "dvnTables", "");
  service.inputFolder = town.Folder();
  // The definition names only roads, while the map covers wells and visits. Only if both factories
  // are told does the geodatabase end up empty.
  service.jsonProperties = R"({"adminServiceInfo": {"database": {"datasource": {"name": "town"}}},
      "layerIds": ["0"], "layers": {"0": {"adminLayerInfo": {"tableName": "roads"}}}})";
  host.extensionTypes = {{"Orvane",
                          "",
                          kGraphicOrvaneClass.id,
                          {kConfigurationFactoryClass.id},
                          "Query",
                          {kScalableConfigurationFactoryClass.id}}};
  host.services = {service};
  // This flag isn't part of the fixture, so it is put back at the end for the tests that follow.
  const bool wasInServer = ServerLogger::IsRunningInServer();
  std::unique_ptr<Container> container;
  container = Container::Start(host);
  // Ends the container without removing the service, which is a stop and must leave the data
  // alone.
  container.reset();
  EXPECT_EQ(Datasets(), before);

  container = Container::Start(host);
  EXPECT_THAT(container->Services().at(0).types, Contains("Orvane"));
  container->RemoveService("town");
  EXPECT_THAT(Datasets(), IsEmpty());
  EXPECT_THAT(log.Texts(), Contains(kAllDeleted).Times(2));
  SetRunningInServer(wasInServer);
}

TEST_F(RemovalTest, ByReferenceOnlyOwnedDatasetsGoAndWhatIsLeftIsNoSuccess) {
  constexpr char kByReference[] = R"(, "publishedByReference": true)";
  RemoveScalable("town", kByReference, kLayers);
  // By reference, the table name of a layer doesn't make the table the service's own. Of the
  // layers, only 3 lists an owned dataset, visits, so wells stays and the removal still counts as
  // complete.
  EXPECT_THAT(Datasets(), ::testing::AllOf(Contains("wells"), Contains("roads"), Not(Contains("visits"))));
  EXPECT_THAT(log.Texts(), Contains(kAllDeleted));

  // Without this, the success logged by the first removal would still be there and fail the last
  // check.
  log.Clear();
  RemoveScalable("town", kByReference, R"("layerIds": ["0"], "layers": {"0": {"adminLayerInfo": {
      "ownedDatasets": [{"name": "gone", "type": "snapshot"}, {"name": "roads"}]}}})");
  EXPECT_THAT(Datasets(), Not(Contains("roads")));
  // An owned dataset that doesn't exist is reported, unlike a missing table of a hosted layer. It
  // doesn't keep roads, the next in the list, from being deleted.
  EXPECT_THAT(log.Texts(2), Contains("These datasets were not removed: gone."));
  EXPECT_THAT(log.Texts(), Not(Contains(kAllDeleted)));
}

TEST_F(RemovalTest, AnUnreachableStoreIsTriedThreeTimesAndOnlyTableNamesAreLogged) {
  ManualClock clock;
  RemoveScalable("offline", "", kLayers);
  // The waits between the tries move only this clock, by ten seconds in all, so the test itself
  // doesn't wait.
  EXPECT_EQ(clock.now, 10'000);
  EXPECT_THAT(log.Texts(1), Contains("Unable to connect to the manged egdb"));
  // The names follow the order of layerIds, where 3 stands before 1, and the repeated 3 appears
  // once.
  EXPECT_THAT(log.Texts(2), Contains(HasSubstr("failed to be deleted: VISITS, wells")));
  EXPECT_THAT(log.Texts(), Not(Contains(HasSubstr("s3cr3t"))));
}

}  // namespace
}  // namespace orvane::test
