// Networks, fabrics and topologies offline: what a replica takes of them, and what its uploads may do.

#include "exchange/synced_service.h"
#include "geodatabase/history.h"
#include "networks/network.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::Not;
using ::testing::SizeIs;

// Bits of syncDataOptions, to be joined with |: a subset with system tables is 16 | 128 = 144.
constexpr int kSubset = 16, kSystemTables = 128, kWholeNetwork = 1024, kFabrics = 2048;

// Layers: 0 valves, 1 pipes, 2 zones, 4 the network, 5 its dirty areas. The valve 1 is connected to the pipe 2.
class Waterworks : public PlannedGeodatabase {
 public:
  // The argument is pasted behind the sources, so it has to be empty or begin with a comma. It
  // replaces the default, and with it the service territory.
  explicit Waterworks(std::string_view network = R"(, "serviceTerritory": "zones")")
      : PlannedGeodatabase(Format(R"({"history": "branches", "tables": [
          {"name": "valves", "geometry": "Point", "tracking": true}, {"name": "zones", "geometry": "Polygon"},
          {"name": "pipes", "geometry": "Polyline", "tracking": true,
           "fields": [{"name": "secret", "type": "String"}]}],
        "networks": [{"name": "water", "sources": [{"table": "valves", "terminals": ["in"], "units": true}, {"table": "pipes"}]%s}]})",
                                  network)) {
    Insert(Open("valves"), {{"global_id", Id(1)}, {"shape", Point(1, 1)}});
    Insert(Open("pipes"), {{"global_id", Id(2)}, {"shape", Line({{1, 1}, {5, 5}})}});
    // Source ids follow the order of the sources in the plan: 1 is valves, 2 is pipes. The two
    // features are stored first because the association names them by global id.
    Insert(Open("water_associations"), {{"ASSOCIATIONTYPE", 1},
                                        {"FROMNETWORKSOURCEID", 1},
                                        {"FROMGLOBALID", Id(1)},
                                        {"TONETWORKSOURCEID", 2},
                                        {"TOGLOBALID", Id(2)}});
  }

  // Further layers are pasted behind layer 5 inside the network's own list, so they too begin with
  // a comma. The hidden field of the pipes lets a test see that it stays out of the file.
  static String Map(std::string_view errorLayers = "") {
    return Format(R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "valves"},
        {"id": 1, "source": "pipes", "fields": [{"name": "secret", "visible": false}]}, {"id": 2, "source": "zones"},
        {"id": 4, "type": "Utility Network Layer", "source": "water",
         "layers": [{"id": 5, "source": "water_dirty_areas"}%s]}]})",
                  errorLayers);
  }
};

// Whatever is given as the last argument follows the options as further members of the request,
// and therefore begins with a comma.
Answer TakeOffline(OfflineService& service, std::string_view layers, int options, std::string_view more = "") {
  return service.CreateReplica(
      Format(R"("layers": "%s", "replicaOptions": {"syncDataOptions": %d}%s)", layers, options, more));
}

// Sorted by id, so that the result can be compared as one text such as "0,4,500001".
String ItemsOf(const path& file) {
  return Join(RowsOfFile(file, "SELECT id FROM kelvo_service_items WHERE type = 1 ORDER BY id"), ",");
}

// "name:rows" for each class of the file's controller.
std::vector<String> ClassesIn(const path& file, DatasetType type, std::string_view name) {
  const auto copy = TestGeodatabase::CopyOf(file);
  std::vector<ControllerClass> classes;
  // A dataset that is absent or of another type leaves the list empty, which the callers take as
  // the sign that the controller did not come along.
  if (const auto dataset = copy->FindDataset(name); dataset && dataset->Type() == type) {
    classes = query<IControllerDataset>(dataset)->GetClasses();
  }
  std::vector<String> found;
  for (const ControllerClass& one : classes) {
    // Counts in the table itself: "pipes:0" is a class that came without rows, while a class that
    // is not in the dataset has no entry.
    found.push_back(one.name + ":" + copy.Sql("SELECT count(*) FROM " + one.name).at(0));
  }
  return found;
}

TEST(ControllersOffline, TheOptionsSayHowMuchOfANetworkIsTaken) {
  const Waterworks data;
  OfflineService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  // A row holds what is asked for, what the file lists, what it keeps in step with the server, and
  // the network's classes. Without options the layers 4 and 5 are dropped and 0 remains. A subset
  // lists 4 but does not synchronise it. With 16 | 128 the pipes come along empty, as nobody asked
  // for them, and with 1024 the layer 4 alone brings everything.
  const struct {
    const char* layers;
    int options;
    const char *items, *synchronised;
    std::vector<String> classes;
  } cases[] = {
      {"0,4,5", 0, "0", "0", {}},
      {"0,4", kSubset, "0,4", "0", {"valves:1"}},
      {"0,500003", kSubset, "0,500003", "0,500003", {}},
      {"0,4,500001", kSubset, "0,4,500001", "0,500001", {"valves:1", "water_associations:1"}},
      {"0,4",
       kSubset | kSystemTables,
       "0,1,2,4,500001,500002,500003",
       "0,500001,500002,500003",
       {"valves:1", "pipes:0", "water_associations:1"}},
      {"4",
       kWholeNetwork,
       "0,1,2,4,5,500001,500002,500003,500004,500005,500006,500007,500008,500009",
       "0,1,2,5,500001,500002,500003,500004,500005,500006,500007,500008,500009",
       {"valves:1", "pipes:1", "water_associations:1", "water_dirty_areas:2"}},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(Format("%s with %d", one.layers, one.options));
    const path file = service.FileOf(TakeOffline(service, one.layers, one.options));
    EXPECT_EQ(ItemsOf(file), one.items);
    // The delta table has a row for each synchronised layer, so it can be shorter than the list of
    // items: "0,4" with a subset gives "0".
    EXPECT_EQ(Join(RowsOfFile(file, "SELECT layer_id FROM kelvo_delta_table ORDER BY 1"), ","), one.synchronised);
    const std::vector<String> classes = ClassesIn(file, DatasetType::UtilityNetwork, "water");
    EXPECT_THAT(classes, IsSupersetOf(one.classes));
    // An empty list is a subset of anything, so the line above cannot tell that the network should
    // be absent. This one does.
    EXPECT_EQ(classes.empty(), one.classes.empty());
    EXPECT_THAT(RowsOfFile(file, "SELECT name FROM pragma_table_info('pipes')"), Not(Contains("secret")));
  }
  // The whole network again, to see that the network's description points to its rules table by
  // the id that this table has in the file, while an associations table names none.
  const path whole = service.FileOf(TakeOffline(service, "4", kWholeNetwork));
  EXPECT_THAT(RowsOfFile(whole,
                         "SELECT json ->> 'name', json ->> '$.systemLayers.rulesTableId' FROM kelvo_service_items "
                         "WHERE id IN (4, 500001) ORDER BY id"),
              ElementsAre("water|500003", "water_associations|null"));
  // Rows that are added to an empty table later are found by their place.
  const path extract = service.FileOf(TakeOffline(service, "0,4", kSubset | kSystemTables, R"(, "syncModel": "none")"));
  // The pipes were not asked for and so have no rows here, yet the trigger that feeds their
  // spatial index has to exist before the first one is added.
  EXPECT_THAT(RowsOfFile(extract, "SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name = 'pipes'"),
              Contains("rtree_pipes_shape_insert"));
}

// Taken together, rows of other people can be neither read, changed nor deleted. A caller who is
// not the owner is thus one who does not see all features.
const Settings kClosedToOthers = {{"enableOwnershipBasedAccessControl", "true"},
                                  {"allowOthersToQuery", "false"},
                                  {"allowOthersToUpdate", "false"},
                                  {"allowOthersToDelete", "false"}};

TEST(ControllersOffline, AssociationsGoOnlyToThoseWhoSeeAllFeatures) {
  const Waterworks data;
  SyncedService service(data, kClosedToOthers, kOfflineCapabilities + String(",ChangeTracking"), Waterworks::Map());
  const auto connect = [&] {
    Insert(data.Open("water_associations"), {{"ASSOCIATIONTYPE", 1},
                                             {"FROMNETWORKSOURCEID", 1},
                                             {"FROMGLOBALID", Id(1)},
                                             {"TONETWORKSOURCEID", 2},
                                             {"TOGLOBALID", Id(2)}});
  };
  // Counts the associations on the server, beginning with the one that Waterworks stores. Nothing
  // is deleted there, so the count is also the object id of the newest: after the first round's
  // connect() it is 2, and the changes must read "[2]".
  int stored = 1;
  for (const bool seesAll : {true, false}) {
    SCOPED_TRACE(seesAll);
    // Has to be set before the copy is made, since what the file contains depends on who asks for
    // it.
    service.caller.isOwner = seesAll;
    const auto associationsIn = [](const path& file) {
      return RowsOfFile(file, "SELECT count(*) FROM water_associations").at(0);
    };
    FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
    // Asking for the associations by name and with the query option "all" must not get round the
    // rule either.
    const path extract = service.FileOf(TakeOffline(
        service, "0,500001", kSubset, R"(, "syncModel": "none", "layerQueries": {"500001": {"queryOption": "all"}})"));
    EXPECT_EQ(associationsIn(copy.Path()), std::to_string(seesAll ? stored : 0));
    EXPECT_EQ(associationsIn(extract), std::to_string(seesAll ? stored : 0));

    // Taken before the new association is stored, so that extractChanges below is asked about a
    // span that contains it. After the synchronisation the copy may stand at a later generation.
    const Moment before = copy.Generation();
    connect();
    ++stored;
    ASSERT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_EQ(associationsIn(copy.Path()), std::to_string(seesAll ? stored : 0));
    const String since = Format(R"([{"id": 500001, "serverGen": %d}])", before);
    const Answer changes = service.Ask(
        "", "extractChanges", Format(R"({"returnIdsOnly": true, "layers": [500001], "layerServerGens": %s})", since));
    // The answer must not give away even the object ids of associations that the caller may not
    // see.
    EXPECT_EQ(changes.At("edits/0/objectIds/adds"), seesAll ? Format("[%d]", stored) : "[]") << changes.body;
  }

  // Who made his copy while he saw them all learns of no more, and can take none away.
  service.caller.isOwner = true;
  // The caller changes between download and synchronisation: the copy holds three associations,
  // the server gets a fourth, and the copy then deletes its own three.
  FieldCopy former(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
  service.caller.isOwner = false;
  connect();
  former.Run("DELETE FROM water_associations");
  EXPECT_THAT(service.Synchronize(former), IsEmpty());
  // Zero shows two things: the new association did not come down, and the three deleted ones were
  // not sent back.
  EXPECT_EQ(former.Value("SELECT count(*) FROM water_associations"), "0");
  // Three from the rounds above and the one just connected, for which the counter was not raised.
  // None of the copy's deletions took effect.
  EXPECT_THAT(Rows(data.Open("water_associations"), "FROMGLOBALID"), SizeIs(stored + 1));
}

// With the version of the replica, in which alone his features may stand.
TEST(ControllersOffline, AWorkersOwnAssociationsAreHisToMakeAndToTakeAway) {
  // Both rules run the same steps, so the lambda below reads the version that the replica itself
  // names instead of assuming one.
  for (const char* rule : {"none", "versionPerDownloadedMap"}) {
    SCOPED_TRACE(rule);
    const Waterworks data;
    Settings settings = kClosedToOthers;
    settings["syncBranchVersionCreationRule"] = rule;
    SyncedService service(data, settings, kOfflineCapabilities, Waterworks::Map());
    FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
    // The version is opened as ada, and the caller is reset at once so that the following steps do
    // not run under her name. Each call opens the table anew and so sees the latest upload.
    const auto stored = [&] {
      SetCaller({.user = "ada"});
      const ComPtr<ITable> table =
          OpenTableAt(data.Open("water_associations"), copy.Value("SELECT version FROM kelvo_replica"), -1);
      SetCaller({});
      return Rows(table, "FROMGLOBALID");
    };
    // Both ends are the worker's own: the valves 30 and 31 and the association 32 between them are
    // created in the copy.
    copy.Run(Format(R"(INSERT INTO valves(global_id) VALUES(%s), (%s);
        INSERT INTO water_associations(GLOBALID, ASSOCIATIONTYPE, FROMNETWORKSOURCEID, FROMGLOBALID,
          TONETWORKSOURCEID, TOGLOBALID) VALUES(%s, 1, 1, %s, 1, %s))",
                    Quoted(30), Quoted(31), Quoted(32), Quoted(30), Quoted(31)));
    ASSERT_THAT(service.Synchronize(copy), IsEmpty());
    // The copy holds his association alone, while the server has two. The one between the valve 1
    // and the pipe 2 stays hidden from him.
    EXPECT_EQ(copy.Value("SELECT count(*) FROM water_associations"), "1");
    EXPECT_THAT(stored(), ElementsAre(Id(1), Id(30)));
    // Without a condition this still deletes just the one row that he was given. The server must
    // then lose 30 and keep 1.
    copy.Run("DELETE FROM water_associations");
    ASSERT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_THAT(stored(), ElementsAre(Id(1)));
  }
}

TEST(ControllersOffline, RefusesANetworkThatTheOptionsDoNotFit) {
  const Waterworks data;
  OfflineService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  // The two bits contradict each other, so 1024 | 16 is refused before either is applied.
  EXPECT_THAT(TakeOffline(service, "4", kWholeNetwork | kSubset).body, HasSubstr("cannot be set with subset"));
  // The same table 500003 is accepted with a subset in the cases above, so here it is the missing
  // option that is refused. The next line asks for 500004, which a subset does not allow; it comes
  // with the whole network.
  EXPECT_THAT(TakeOffline(service, "0,500003", 0).body, HasSubstr("(ID: 500003) offline"));
  EXPECT_THAT(TakeOffline(service, "0,500004", kSubset).body, HasSubstr("(ID: 500004) offline"));
  EXPECT_THAT(TakeOffline(service, "4", kWholeNetwork, R"(, "dataFormat": "json")").body,
              HasSubstr("format is not sqlite"));

  // The empty argument removes the default territory, and with it the extent that the whole
  // network is asked for.
  const Waterworks unbounded("");
  OfflineService withoutTerritory(unbounded, {}, kOfflineCapabilities, Waterworks::Map());
  EXPECT_THAT(TakeOffline(withoutTerritory, "4", kWholeNetwork).body,
              HasSubstr("without a published service territory"));

  // This argument replaces the default too, so the old network has no territory either. The
  // expected text makes sure that it is refused for its version and not for that.
  const Waterworks old(R"(, "generation": 3)");
  // A network of generation 3 is mapped here with three error layers of its own, which go in
  // behind layer 5.
  OfflineService tooOld(old, {}, kOfflineCapabilities, Waterworks::Map(R"(, {"id": 6, "source": "water_point_errors"},
      {"id": 7, "source": "water_line_errors"}, {"id": 8, "source": "water_polygon_errors"})"));
  EXPECT_THAT(TakeOffline(tooOld, "0,4", kSubset).body, HasSubstr("Utility Network version 4 or newer"));
}

TEST(ControllersOffline, AFabricBringsItsLayersAndItsOwnTopology) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "woods", "geometry": "Polygon"}],
      "topologies": [{"name": "cover", "rules": [{"rule": "NoOverlap", "table": "woods"}]}],
      "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})");
  OfflineService service(data, {{"includeTopologyLayer", "true"}, {"suportsMultipleTopologyLayers", "true"}},
                         kOfflineCapabilities, "");
  // No ids are written down here: the service names the fabric's layer, that layer names its
  // topology, and the topology gives the name by which the file is searched below.
  const String fabric = service.Ask("").At("controllerDatasetLayers/parcelLayerId");
  const Answer described = service.Ask("layers/" + fabric);
  const String topology = described.At("parcelTopologyLayerId");
  const String topologyName = service.Ask("layers/" + topology).At("name");

  const path file = service.FileOf(TakeOffline(service, fabric, kFabrics));
  // No parcels were stored, so the classes come with zero rows. It is their presence that counts.
  EXPECT_THAT(ClassesIn(file, DatasetType::ParcelFabric, "land"),
              IsSupersetOf({"land_records:0", "land_points:0", "lots:0", "lots_lines:0"}));
  EXPECT_THAT(ClassesIn(file, DatasetType::Topology, topologyName), Contains(topologyName + "_dirty_areas:0"));
  EXPECT_THAT(Split(ItemsOf(file), ","), IsSupersetOf({fabric, topology}));
  // The other topology and its woods belong to the same geodatabase but not to the fabric, so
  // taking the fabric must leave them behind.
  EXPECT_THAT(RowsOfFile(file, "SELECT name FROM kelvo_service_items WHERE name LIKE 'cover%' OR name = 'woods'"),
              IsEmpty());
  // Without the option both layers are dropped, as the network is in the first test. Here nothing
  // else was asked for, so the request fails instead of giving an empty file.
  EXPECT_THAT(TakeOffline(service, fabric + "," + topology, 0).body, HasSubstr("Input layer list is empty"));
}

TEST(ControllersOffline, AFabricsRecordsComeWithTheRowsThatNameThem) {
  const PlannedGeodatabase data(R"({"history": "branches", "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})");
  // Of the four records, 1 is named by a lot within the extent, 2 by a lot outside it, 3 by a
  // point within it, and 4 by nothing yet.
  for (const int record : {1, 2, 3, 4}) Insert(data.Open("land_records"), {{"global_id", Id(record)}});
  Insert(data.Open("lots"), {{"shape", Box(1, 1, 2, 2)}, {"CreatedByRecord", Id(1)}});
  Insert(data.Open("lots"), {{"shape", Box(50, 50, 51, 51)}, {"CreatedByRecord", Id(2)}});
  Insert(data.Open("land_points"), {{"shape", Point(1, 1)}, {"RetiredByRecord", Id(3)}});
  SyncedService service(data, {}, kOfflineCapabilities, "");
  FieldCopy copy(service.FileOf(TakeOffline(service, service.Ask("").At("controllerDatasetLayers/parcelLayerId"),
                                            kFabrics, R"(, "geometry": "0,0,9,9")")));
  const auto records = [&] { return copy.Rows("SELECT global_id FROM land_records ORDER BY 1"); };
  // The records have no shape by which the extent could choose them. They follow the rows that
  // came along, whether these were created or retired by them, so 2 and 4 stay behind.
  EXPECT_THAT(records(), ElementsAre(Id(1), Id(3)));

  // Only the lot is edited, not the record 4. The synchronisation has to bring the record
  // nevertheless, or the lot in the copy would name one that is not there.
  Update(data.Open("lots"), 1, {{"RetiredByRecord", Id(4)}});
  ASSERT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(records(), ElementsAre(Id(1), Id(3), Id(4)));
}

TEST(ControllersOffline, ACopyWithVersionsOfItsOwnSynchronisesAsBefore) {
  const PlannedGeodatabase data(R"({"history": "branches", "fabrics": [{"name": "land", "parcelTypes": ["lots"]}]})");
  for (const int lot : {1, 2}) Insert(data.Open("lots"), {{"global_id", Id(lot)}, {"shape", Box(lot, 1, lot + 1, 2)}});
  SyncedService service(data, {}, kOfflineCapabilities, "");
  const auto own = TestGeodatabase::CopyOf(
      service.FileOf(TakeOffline(service, service.Ask("").At("controllerDatasetLayers/parcelLayerId"), kFabrics)));
  // From here on the copy keeps a branch history of its own, and the following edits go through
  // the geodatabase rather than straight into the tables.
  Prepare(own, R"({"history": "branches"})");
  Update(own.Open("lots"), 1, {{"Name", "Field"}});
  Insert(own.Open("lots"), {{"global_id", Id(3)}, {"shape", Box(3, 1, 4, 2)}});
  // The office edits a different lot from the copy, so there is no conflict and both names must
  // survive on both sides.
  Update(data.Open("lots"), 2, {{"Name", "Office"}});

  // Edits may still be in SQLite's write-ahead log. They are moved into the main file first,
  // because FieldCopy is given just the path of that file.
  own.Sql("PRAGMA wal_checkpoint");
  FieldCopy copy(own.Path());
  ASSERT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.Open("lots"), "Name"), ElementsAre("Field", "Office", "null"));
  const auto after = TestGeodatabase::CopyOf(copy.Path());
  // The lot 3 was added without a name, hence "null". The result is opened as a geodatabase again,
  // to show that the versions of the copy are still readable after the synchronisation.
  EXPECT_THAT(Rows(after.Open("lots"), "Name"), ElementsAre("Field", "Office", "null"));
}

// Ids are each file's own: the copy has a wood 4 that the server knows as 5.
TEST(ControllersOffline, ErrorsInACopyNameItsOwnRows) {
  const PlannedGeodatabase data(R"({"history": "branches", "validation": true, "tables": [
      {"name": "fields", "geometry": "Polygon"}, {"name": "woods", "geometry": "Polygon", "rules": [
        {"name": "named", "kind": "Validation", "expression": "global_id IS NOT NULL", "message": "Who?"}]}],
      "topologies": [{"name": "cover", "rules": [{"rule": "NoOverlap", "table": "woods"}]}]})");
  const ComPtr<ITable> woods = data.Open("woods");
  // Woods are squares of one unit, placed by x. With the extent 0 to 9 used below, the wood at 50
  // stays out of the copy.
  const auto plant = [&](int number, double x) {
    Insert(woods, {{"global_id", Id(number)}, {"shape", Box(x, 1, x + 1, 2)}});
  };
  // Adds two errors at the same place: one of the topology that names both rows, and one of
  // validation that names the destination alone. They refer to rows by class id and object id,
  // which mean something in one file only.
  const auto blame = [&](int64_t origin, int64_t destination) {
    Insert(data.Open("cover_polygon_errors"), {{"shape", Box(1, 1, 2, 2)},
                                               {"OriginClassId", woods->Id()},
                                               {"OriginId", origin},
                                               {"DestinationClassId", woods->Id()},
                                               {"DestinationId", destination}});
    Insert(data.Open("GDB_ValidationPolygonErrors"),
           {{"shape", Box(1, 1, 2, 2)}, {"FeatureClassID", woods->Id()}, {"FeatureObjectID", destination}});
  };
  plant(1, 1);
  plant(2, 2);
  plant(3, 50);
  blame(1, 2);
  blame(1, 3);
  // These errors name their row by global id, which needs no translation, but the one about the
  // wood 3 has to stay behind with its wood.
  for (const int wood : {1, 3}) Insert(data.Open("GDB_ValidationObjectErrors"), {{"FeatureGlobalID", Id(wood)}});
  SyncedService service(data, {}, kOfflineCapabilities, R"({"spatialReference": 3857, "layers": [
      {"id": 0, "source": "cover_polygon_errors"}, {"id": 1, "source": "GDB_ValidationPolygonErrors"},
      {"id": 2, "source": "woods"}], "tables": [{"id": 3, "source": "GDB_ValidationObjectErrors"}]})");
  FieldCopy copy(
      service.FileOf(TakeOffline(service, "0,1,2,3", SyncDataOptions::AttributeRules, R"(, "geometry": "0,0,9,9")")));
  EXPECT_THAT(copy.Rows("SELECT message FROM kelvo_rule"), ElementsAre("Who?"));
  EXPECT_THAT(copy.Rows("SELECT FeatureGlobalID FROM GDB_ValidationObjectErrors"), ElementsAre(Id(1)));
  // A condition for the test to mean anything: were the class ids equal in both files, errors that
  // were copied without translation would pass too.
  EXPECT_NE(copy.Value("SELECT id FROM kelvo_dataset WHERE name = 'woods'"), std::to_string(woods->Id()));
  // Resolves the references within the copy. Class id and object id must both fit, and the wood is
  // shown by the last digit of its global id, the character before the closing brace. A reference
  // that leads nowhere gives "null".
  const auto named = [&] {
    const String wood =
        "(SELECT substr(global_id, -2, 1) FROM woods JOIN kelvo_dataset ON name = 'woods' "
        "WHERE object_id = %s AND id = %s)";
    std::vector<String> rows =
        copy.Rows("SELECT " + Format(wood, "OriginId", "OriginClassId") + ", " +
                  Format(wood, "DestinationId", "DestinationClassId") + " FROM cover_polygon_errors");
    for (String& row : copy.Rows("SELECT " + Format(wood, "FeatureObjectID", "FeatureClassID") +
                                 " FROM GDB_ValidationPolygonErrors")) {
      rows.push_back(std::move(row));
    }
    return rows;
  };
  // First the two topology errors, then the two of validation. An error that names the absent wood
  // 3 is still delivered, with that reference leading to no row.
  EXPECT_THAT(named(), ElementsAre("1|2", "1|null", "2", "null"));
  // Translating the ids changes rows in the copy, but must not be recorded as edits that would
  // later go up.
  EXPECT_THAT(copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());

  // Now the object id 4 means the wood 5 in the copy and the wood 4 on the server. The error that
  // blames the server's row 4 must arrive as "4|1"; taken over as it is, it would read "5|1".
  copy.Run(Format("INSERT INTO woods(object_id, global_id) VALUES(4, %s)", Quoted(5)));
  plant(4, 3);
  blame(4, 1);
  ASSERT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(named(), ElementsAre("1|2", "1|null", "4|1", "2", "null", "1"));
}

TEST(ControllersOffline, UploadsGoThroughTheNetwork) {
  const Waterworks data;
  SyncedService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  // Connects a valve to the pipe 2. The terminal is a parameter because one of the refused edits
  // needs a wrong one and the others a right one.
  const auto link = [](int id, int valve, int terminal) {
    return Format(R"(INSERT INTO water_associations(GLOBALID, ASSOCIATIONTYPE, FROMNETWORKSOURCEID, FROMGLOBALID,
        FROMTERMINALID, TONETWORKSOURCEID, TOGLOBALID) VALUES(%s, 1, 1, %s, %d, 2, %s);)",
                  Quoted(id), Quoted(valve), terminal, Quoted(2));
  };
  const auto feed = [](int id, int valve) {
    return Format(R"(INSERT INTO water_subnetworks(GLOBALID, NETWORKSOURCEID, FEATUREGLOBALID, SOURCENAME,
        SUBNETWORKNAME) VALUES(%s, 1, %s, 'well', 'north');)",
                  Quoted(id), Quoted(valve));
  };

  // The associations are listed before the valves that they name.
  FieldCopy subset(service.FileOf(TakeOffline(service, "500001,500002,0,1", kSubset)));
  // The edits too are made in the awkward order: association and subnetwork first, the valve 3
  // that both name last. The upload must store the valve before it checks them.
  subset.Run(link(10, 3, 1) + feed(11, 3) + Format("INSERT INTO valves(global_id) VALUES(%s)", Quoted(3)));
  ASSERT_THAT(service.Synchronize(subset), IsEmpty());
  EXPECT_THAT(Rows(data.Open("water_associations"), "FROMGLOBALID"), ElementsAre(Id(1), Id(3)));
  EXPECT_THAT(Rows(data.Open("water_subnetworks"), "FEATUREGLOBALID"), ElementsAre(Id(3)));

  // The third case depends on the upload above, which already fed the valve 3 at its terminal. The
  // first names a valve 9 that does not exist, and the last two touch what the network does not
  // let an upload change.
  const std::pair<String, const char*> refused[] = {
      {link(12, 9, 1), "valves has no feature"},
      {"UPDATE water_associations SET FROMTERMINALID = 7", "terminal"},
      {feed(13, 3), "at that terminal already"},
      {"UPDATE water_subnetworks SET SUBNETWORKNAME = 'south'", "does not allow"},
      {Format("INSERT INTO water_rules(GLOBALID) VALUES(%s)", Quoted(14)), "does not allow"},
  };
  for (const auto& [edit, reason] : refused) {
    // Each edit gets a new copy, since a refused one stays in its copy and would be sent again
    // with the next.
    FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
    copy.Run(edit);
    EXPECT_THAT(service.SendUpload(copy).body, HasSubstr(reason)) << edit;
  }
  // Neither the association to the valve 9 nor the terminal 7 has left a trace: there are the
  // first association without a terminal and the uploaded one with terminal 1.
  EXPECT_THAT(Rows(data.Open("water_associations"), "FROMTERMINALID"), ElementsAre("null", "1"));

  // The office has deleted a valve that a copy connects: the copy learns of it, and uploads the rest.
  FieldCopy late(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
  // The valve with object id 2 is the valve 3 that the subset uploaded. It goes after the copy was
  // made, so the copy still connects it in good faith.
  Delete(data.Open("valves"), 2);
  late.Run(link(15, 3, 1));
  ASSERT_THAT(service.Synchronize(late), IsEmpty());
  // Both connections of the valve 3 have to go, the older one and the new one with the id 15.
  // Missing features in the first refused case were never there, whereas this one was in the copy.
  EXPECT_THAT(late.Rows("SELECT FROMGLOBALID FROM water_associations"), ElementsAre(Id(1)));

  // What the server does of its own comes down again.
  FieldCopy whole(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
  const String dirty = whole.Value("SELECT count(*) FROM water_dirty_areas");
  // The copy deletes the pipes and leaves their associations alone. It is the server that removes
  // these and marks the area as dirty, and the copy must hear of both.
  whole.Run("DELETE FROM pipes");
  ASSERT_THAT(service.Synchronize(whole), IsEmpty());
  EXPECT_THAT(whole.Rows("SELECT GLOBALID FROM water_associations"), IsEmpty());
  EXPECT_GT(whole.Value("SELECT count(*) FROM water_dirty_areas"), dirty);
}

TEST(ControllersOffline, AssociationsKeepTheUnitsThatTheirRowsHadInTheCopy) {
  const Waterworks data;
  const auto addValve = [&](int id, int first, int last) {
    Insert(data.Open("valves"),
           {{"global_id", Id(id)}, {"shape", Point(id, 1)}, {"FIRSTUNIT", first}, {"LASTUNIT", last}});
  };
  addValve(3, 1, 10);
  addValve(4, 1, 4);
  addValve(6, 1, 2);
  SyncedService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  const auto network = query<INetwork>(data->OpenDataset(DatasetType::UtilityNetwork, "water"));
  // The two numbers are counts of units, not unit numbers: 4 and 6 turn a row with 1 to 10 into 1
  // to 4 and 5 to 10. The first part keeps the old global id, the second gets a new one.
  const auto divide = [&](int id, int32_t first, int32_t second) {
    return network->Divide(1, *GuidOf(Id(id)), std::array{first, second}, {}).parts;
  };
  // Done before the copy is made, so the copy knows the valve 4 as two rows, with the unit 1 and
  // the units 2 to 4.
  const std::vector<Guid> former = divide(4, 1, 3);
  FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));

  const String second = GuidText(divide(3, 4, 6).at(1));
  // After the download the office has divided the valve 3 and joined the parts of 4 again. The
  // copy knows nothing of either, and its edits below speak of the rows as they were.
  network->Combine(1, former);
  const auto link = [](const String& valve, const char* units) {
    return Format(R"(INSERT INTO water_associations(ASSOCIATIONTYPE, FROMNETWORKSOURCEID, FROMGLOBALID,
        TONETWORKSOURCEID, TOGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT) VALUES(1, 1, '%s', 2, %s, %s);)",
                  valve, Quoted(2), units);
  };
  copy.Run(link(Id(3), "null, null") + link(Id(3), "3, 7") + link(GuidText(former.at(1)), "null, null") +
           // The copy has divided this one itself.
           Format("UPDATE valves SET LASTUNIT = 1 WHERE global_id = %s;", Quoted(6)) + link(Id(6), "null, null") +
           Format(R"(INSERT INTO water_subnetworks(NETWORKSOURCEID, FEATUREGLOBALID, SOURCENAME, SUBNETWORKNAME)
               VALUES(1, '%s', 'well', 'north');)",
                  GuidText(former.at(1))));
  ASSERT_THAT(service.Synchronize(copy), IsEmpty());
  const String columns = "FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT";
  const std::vector<String> stored = Rows(data.Open("water_associations"), columns);
  // Null stands for all units of the row. All of the former valve 3 becomes all of both parts, and
  // its units 3 to 7 become 3 to 4 and 5 to 7. All of the former second part of 4 must now be
  // written as 2 to 4, since null would connect the unit 1 as well. The valve 6 was divided by the
  // copy itself, so null stays as it is.
  EXPECT_THAT(stored,
              ::testing::UnorderedElementsAre(Id(1) + "|null|null", Id(3) + "|null|null", second + "|null|null",
                                              Id(3) + "|3|4", second + "|5|7", Id(4) + "|2|4", Id(6) + "|null|null"));
  EXPECT_THAT(copy.Rows("SELECT " + columns + " FROM water_associations"),
              ::testing::UnorderedElementsAreArray(stored));
  // The controller of the subnetwork named a row that has been combined away, and must follow its
  // units to the valve 4.
  EXPECT_THAT(copy.Rows("SELECT FEATUREGLOBALID FROM water_subnetworks"), ElementsAre(Id(4)));

  // Also those that it has brought itself, since it last heard.
  copy.Run("UPDATE valves SET LASTUNIT = 6 WHERE global_id = " + Quoted(4));
  // Uploads without hearing back: the server now has to remember that the valve 4 goes to 6 in
  // this copy, not to 4 as when it was downloaded.
  EXPECT_THAT(service.Synchronize(copy, R"("syncDirection": "upload")"), IsEmpty());
  // The office splits 1 to 6 into 1 to 4 and 5 to 6, so the copy's link to 5 and 6 of the valve 4
  // belongs to the new part.
  const String third = GuidText(divide(4, 4, 2).at(1));
  copy.Run(link(Id(4), "5, 6"));
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.Open("water_associations"), columns), Contains(third + "|5|6"));
}

TEST(ControllersOffline, WhatIsConnectedKeepsItsUnitsThoughACopyDividesOrCombinesTheRow) {
  const Waterworks data;
  const auto addValve = [&](int id, int first, int last) {
    Insert(data.Open("valves"),
           {{"global_id", Id(id)}, {"shape", Point(4, 1)}, {"FIRSTUNIT", first}, {"LASTUNIT", last}});
  };
  // The ranges adjoin, 1 to 4, 5 to 6 and 7 to 9, so that the copy can combine 5 with 6 without a
  // gap.
  addValve(4, 1, 4);
  addValve(5, 5, 6);
  addValve(6, 7, 9);
  const auto connect = [&](int valve, const Variant& first, const Variant& last) {
    Insert(data.Open("water_associations"), {{"ASSOCIATIONTYPE", 1},
                                             {"FROMNETWORKSOURCEID", 1},
                                             {"FROMGLOBALID", Id(valve)},
                                             {"FROMFIRSTUNIT", first},
                                             {"FROMLASTUNIT", last},
                                             {"TONETWORKSOURCEID", 2},
                                             {"TOGLOBALID", Id(2)}});
  };
  connect(4, 1, 3);
  SyncedService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
  // By the office, meanwhile.
  connect(4, {}, {});
  // Null connects all units, here 7 to 9. The copy was made before this and the line above, so it
  // cannot adjust these two associations when it divides and combines the valves.
  connect(6, {}, {});

  // As the copy's own service does it, which shares out what the copy has.
  copy.Run(Format(
      R"(INSERT INTO valves(global_id, shape, FIRSTUNIT, LASTUNIT) SELECT %2, shape, 2, 4 FROM valves WHERE global_id = %1;
      UPDATE valves SET LASTUNIT = 1 WHERE global_id = %1;
      INSERT INTO water_associations(ASSOCIATIONTYPE, FROMNETWORKSOURCEID, FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT,
        TONETWORKSOURCEID, TOGLOBALID) VALUES(1, 1, %2, 2, 3, 2, %3);
      UPDATE water_associations SET FROMLASTUNIT = 1 WHERE FROMGLOBALID = %1;
      UPDATE valves SET LASTUNIT = 9 WHERE global_id = %4;
      DELETE FROM valves WHERE global_id = %5;)",
      Quoted(4), Quoted(7), Quoted(2), Quoted(5), Quoted(6)));
  ASSERT_THAT(service.Synchronize(copy), IsEmpty());
  // Leaves out the association that Waterworks stores itself, which is not affected.
  const String connected =
      "SELECT FROMGLOBALID, FROMFIRSTUNIT, FROMLASTUNIT FROM water_associations WHERE FROMGLOBALID <> " + Quoted(1);
  // The copy's own association of 1 to 3 is shared out as 1 and 2 to 3. The office's null on the
  // valve 4 becomes null on both parts, 4 and 7. Its null on the valve 6 meant 7 to 9 and has to
  // be spelled out on the valve 5, which now has 5 to 9.
  const auto areRight = ::testing::UnorderedElementsAre(Id(4) + "|1|1", Id(7) + "|2|3", Id(4) + "|null|null",
                                                        Id(7) + "|null|null", Id(5) + "|7|9");
  EXPECT_THAT(data.Sql(connected), areRight);
  EXPECT_THAT(copy.Rows(connected), areRight);

  // Combined and then divided, a row gets units and loses others.
  copy.Run(Format(
      R"(INSERT INTO valves(global_id, shape, FIRSTUNIT, LASTUNIT) SELECT %3, shape, 4, 4 FROM valves WHERE global_id = %1;
      UPDATE valves SET FIRSTUNIT = 1, LASTUNIT = 3 WHERE global_id = %1;
      UPDATE water_associations SET FROMGLOBALID = %1, FROMFIRSTUNIT = 1, FROMLASTUNIT = 1 WHERE FROMGLOBALID = %2;
      DELETE FROM valves WHERE global_id = %2)",
      Quoted(7), Quoted(4), Quoted(8)));
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  // The valve 7 had 2 to 4 and now has 1 to 3: it took the unit 1 from 4 and gave the unit 4 to 8.
  // Two associations were on the valve 4, one for unit 1 and one for all, and the copy moved both.
  EXPECT_THAT(data.Sql(connected), ::testing::Contains(Id(7) + "|1|1").Times(2));
}

TEST(ControllersOffline, AUnitThatIsGoneTakesItsConnectionsAlongAndNoUploadFailsForIt) {
  const Waterworks data;
  SyncedService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  const auto addValve = [&](int id) {
    Insert(data.Open("valves"), {{"global_id", Id(id)}, {"shape", Point(id, 1)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 3}});
  };
  // Returns the statement instead of running it, so that the same association can be made on the
  // server or in a copy.
  const auto connect = [](int id, int valve, int first, int last) {
    return Format(R"(INSERT INTO water_associations(GLOBALID, ASSOCIATIONTYPE, FROMNETWORKSOURCEID, FROMGLOBALID,
        FROMFIRSTUNIT, FROMLASTUNIT, TONETWORKSOURCEID, TOGLOBALID) VALUES(%s, 1, 1, %s, %d, %d, 2, %s);)",
                  Quoted(id), Quoted(valve), first, last, Quoted(2));
  };
  // The comparison is not true for null, so the association of Waterworks, which names no units,
  // is left out.
  const String connected =
      "SELECT GLOBALID, FROMFIRSTUNIT, FROMLASTUNIT FROM water_associations WHERE FROMFIRSTUNIT > 0";
  addValve(4);
  addValve(5);
  data.Sql(connect(10, 4, 3, 3));
  FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));

  // The copy has divided a row and deleted the second part, and the office another that the copy connects.
  copy.Run(Format(R"(INSERT INTO valves(global_id, FIRSTUNIT, LASTUNIT) VALUES(%2, 3, 3);
      UPDATE valves SET LASTUNIT = 2 WHERE global_id = %1;
      UPDATE water_associations SET FROMGLOBALID = %2 WHERE FROMGLOBALID = %1;
      DELETE FROM water_associations WHERE FROMGLOBALID = %2; DELETE FROM valves WHERE global_id = %2;)",
                  Quoted(4), Quoted(6)) +
           connect(11, 5, 1, 2) + connect(12, 5, 2, 3));
  const auto network = query<INetwork>(data->OpenDataset(DatasetType::UtilityNetwork, "water"));
  // The valve 5 is divided into the unit 1 and the units 2 to 3, and the next line deletes the
  // second part. The copy still connects 1 to 2 and 2 to 3 of the undivided row.
  const std::vector<Guid> parts = network->Divide(1, *GuidOf(Id(5)), std::array{1, 2}, {}).parts;
  data.Open("valves")->DeleteRows({.where = Format("global_id = '%s'", GuidText(parts.at(1)))});
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  // Of the association 11 the unit 1 is left, of 12 nothing. The association 10 is gone as well,
  // because the copy had moved it to its valve 6 and deleted it there.
  EXPECT_THAT(data.Sql(connected), ElementsAre(Id(11) + "|1|1"));
  EXPECT_THAT(copy.Rows(connected), ElementsAre(Id(11) + "|1|1"));
  // The upload succeeds in spite of the loss, so the log has to tell of it: 11 lost one of two
  // units, 12 both.
  EXPECT_THAT(service.log.Texts(kLogDegraded),
              ::testing::AllOf(Contains(AllOf(HasSubstr(Id(11)), HasSubstr(Id(5)), HasSubstr("for 1 of 2 units"))),
                               Contains(AllOf(HasSubstr(Id(12)), HasSubstr(Id(2)), HasSubstr("for 2 of 2 units")))));

  // Who only takes units from a row may have given them to another, which nobody could tell.
  data.Sql(connect(13, 4, 2, 2));
  // The valve 4 shrinks from 1 to 2 down to 1, and no row takes over the unit 2, where the office
  // has just connected the association 13. The upload is refused until that one is deleted.
  copy.Run(Format("UPDATE valves SET LASTUNIT = 1 WHERE global_id = %s", Quoted(4)));
  EXPECT_THAT(service.SendUpload(copy).body, HasSubstr(Format("Delete the association %s first", Id(13))));
  data.Open("water_associations")->DeleteRows({.where = Format("GLOBALID = %s", Quoted(13))});
  // The refused edit is still waiting in the copy, so the same change goes up now without being
  // made again.
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(data.Sql("SELECT LASTUNIT FROM valves WHERE global_id = " + Quoted(4)), ElementsAre("1"));

  // Here the unit 2 was given up by the copy itself and not taken by the office, so there is
  // nothing to adjust and the upload is refused.
  copy.Run(connect(14, 4, 1, 2));
  EXPECT_THAT(service.SendUpload(copy).body, HasSubstr("has the units 1 to 1, not 1 to 2."));
}

TEST(ControllersOffline, WhatTheCopysOwnServiceFindsIsNotUploaded) {
  const Waterworks data;
  SyncedService service(data, {}, kOfflineCapabilities, Waterworks::Map());
  FieldCopy copy(service.FileOf(TakeOffline(service, "4", kWholeNetwork)));
  // Kept by global id, to see later that the copy's deletion of these rows did not reach the
  // server.
  const std::vector<String> dirty = copy.Rows("SELECT GLOBALID FROM water_dirty_areas");
  // Imitates a service that validates the copy: it replaces the dirty areas with its own. No zones
  // were stored, so the one new row has no shape. The valve 3 is a real edit among them that has
  // to go up.
  copy.Run(
      "UPDATE pipes SET shape = shape; DELETE FROM water_dirty_areas; INSERT INTO water_dirty_areas(shape) "
      "SELECT shape FROM zones UNION ALL SELECT NULL;" +
      Format("INSERT INTO valves(global_id) VALUES(%s)", Quoted(3)));
  ASSERT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_EQ(copy.Value("SELECT count(*) FROM valves"), "2");
  // After the synchronisation the dirty areas are those of the server again: the copy's own row is
  // gone and the deleted ones are back.
  EXPECT_EQ(copy.Rows("SELECT GLOBALID FROM water_dirty_areas"), Rows(data.Open("water_dirty_areas"), "GLOBALID"));
  EXPECT_THAT(copy.Rows("SELECT GLOBALID FROM water_dirty_areas"), IsSupersetOf(dirty));
  // Nothing may be left waiting either, or the discarded edits to the dirty areas would be sent
  // with the next upload.
  EXPECT_THAT(copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
