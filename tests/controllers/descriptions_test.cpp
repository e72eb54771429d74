/*
 * Builds services over planned geodatabases and checks how they describe their layers to a client:
 * ids, parents, system layers, capabilities and kinds. Fixture tests set options before they first
 * call Service(), while the others write a plan of their own and open a TestService on it. Answers
 * are read by path: an asterisk gathers the values of a list with commas between, and the word
 * absent stands for a path that leads nowhere, so an absent error means success. The topology
 * tests at the end also check which maps keep a service from starting.
 */
#include "faces/layer_object.h"
#include "service/graphic_orvane.h"
#include "sql/conversions.h"
#include "water.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

String Described(TestService& service, int id, std::string_view path) {
  return service.Ask(Format("layers/%d", id)).At(path);
}

TEST_F(WaterNetwork, IsDescribedWithItsSystemLayers) {
  // Uploads and ChangeTracking are not in this list, so where they turn up below, the layer's own
  // description has added them.
  options.capabilities = "Query,Create,Update,Delete,Editing,Sync,Extract";
  const Answer root = Service().Ask("");
  EXPECT_EQ(root.At("controllerDatasetLayers"), R"({"utilityNetworkLayerId":5})") << root.body;
  // The root lists layers and tables apart and leaves out the system tables. Layers 6 and 7 are
  // sublayers of the network layer 5, as the parent ids in the same order show.
  EXPECT_EQ(root.At("layers/*/id"), "0,1,3,5,6,7");
  EXPECT_EQ(root.At("layers/*/parentLayerId"), "-1,-1,-1,-1,5,5");
  EXPECT_EQ(root.At("tables/*/id"), "2");
  EXPECT_EQ(Service().Ask("layers").At("layers/*/id"),
            "0,1,3,5,6,7,2,500001,500002,500003,500004,500005,500006,500007,500008,500009");

  const Answer network = Service().Ask("layers/5");
  EXPECT_EQ(network.At("type"), "Utility Network Layer");
  EXPECT_EQ(network.At("capabilities"), "Sync,Extract");
  EXPECT_EQ(network.At("systemLayers"),
            R"({"dirtyAreasLayerId":6,"associationsTableId":500001,"subnetworksTableId":500002,"rulesTableId":500003,)"
            R"("diagramEdgeLayerId":500004,"diagramJunctionLayerId":500005,"diagramContainerLayerId":500006,)"
            R"("temporaryDiagramEdgeLayerId":500007,"temporaryDiagramJunctionLayerId":500008,)"
            R"("temporaryDiagramContainerLayerId":500009,"dirtyObjectsTableId":500010})");
  // The id 500010 is named in systemLayers above, yet asking for it must give an error, so the
  // comparison is turned round here.
  EXPECT_NE(Service().Ask("layers/500010").Error(), "absent");

  // Data with branches always tracks its changes.
  EXPECT_EQ(Described(Service(), kAssociations, "capabilities"),
            "Query,Create,Update,Delete,Uploads,Editing,Sync,ChangeTracking");
  EXPECT_EQ(Described(Service(), kRules, "capabilities"), "Query,Uploads,Sync,ChangeTracking");
  // Rows of the diagram edge layer can be updated but neither created nor deleted. It calls itself
  // a Table although it has an extent with a spatial reference.
  const Answer diagram = Service().Ask("layers/500004");
  EXPECT_EQ(diagram.At("capabilities"), "Query,Update,Uploads,Editing,Sync,ChangeTracking");
  EXPECT_EQ(diagram.At("name") + " " + diagram.At("type") + " " + diagram.At("supportsStatistics"),
            "DiagramEdgeLayer Table false");
  EXPECT_THAT(diagram.At("fields/*/name"), HasSubstr("GLOBALID"));
  EXPECT_EQ(diagram.At("extent/spatialReference/code"), "3857");

  const Answer element = Service().Ask("", "queryDataElements", R"({"layers": [5]})");
  EXPECT_EQ(element.At("layerDataElements/0/dataElement/members/0"),
            R"({"name":"valves","layerId":0,"sourceId":1,"usageType":0,"sourceType":0,)"
            R"("terminals":[{"id":1,"name":"in"},{"id":2,"name":"out"}]})");
  for (const char* operation : {"queryDomains", "getEstimates"}) {
    EXPECT_EQ(Service().Ask("", operation, R"({"layers": [0, 5]})").Error(), "absent") << operation;
  }
}

TEST(NetworkDates, ThoseOfTheNetworkItselfAreInUtcWhateverTheMapSays) {
  PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "lines", "geometry": "Polyline",
      "fields": [{"name": "built", "type": "Date"}, {"name": "lastUpdateSubnetwork", "type": "Date"}]}],
    "networks": [{"name": "water", "sources": [{"table": "lines", "usageType": 4}]}]})");
  const Variant noon = *FitValue("2024-07-01T12:00:00", FieldType::Date);
  Insert(data.Open("lines"), {{"built", noon}, {"lastUpdateSubnetwork", noon}});
  TestService service(data, {.map = R"({"timeZone": "Asia/Tokyo", "layers": [{"id": 0, "source": "lines"}]})"});
  const Answer rows = service.Ask("layers/0", "query", R"({"where": "1=1", "outFields": "*"})");
  // Noon in Tokyo is 03:00 UTC, hence 1719802800000, while noon read as UTC is 1719835200000. The
  // difference of 32400000 milliseconds is the nine hours of the zone, so a network field that
  // followed the map would show up at once.
  EXPECT_EQ(rows.At("features/0/attributes/built"), "1719802800000") << rows.body;
  EXPECT_EQ(rows.At("features/0/attributes/lastUpdateSubnetwork"), "1719835200000");
}

// As a caller in the process learns it.
template <class Interface>
std::pair<bool, int32_t> MemberAndKind(IUnknown* layer) {
  std::pair<bool, int32_t> told;
  const auto table = query<Interface>(layer);
  Must(table->get_IsMember(&told.first));
  Must(table->get_Kind(&told.second));
  return told;
}

TEST_F(WaterNetwork, GivesEachLayerItsKind) {
  // Pairs of layer id and expected kind. The id 500009 is the temporary diagram container layer in
  // the network's systemLayers.
  const std::pair<int, int32_t> kinds[] = {{kValves, 0}, {kDirtyAreas, 4}, {kAssociations, 5}, {500009, 13}};
  for (const auto& [id, kind] : kinds) {
    IUnknown* const layer = AsUnknown(Service().Service().layers.GetLayer(id));
    EXPECT_EQ(MemberAndKind<orvane::IUtilityNetworkTableImpl>(layer), std::pair(true, kind)) << id;
    // The same object seen through the trace network's interface is no member and has kind 0,
    // whatever its kind in the utility network.
    EXPECT_EQ(MemberAndKind<orvane::ITraceNetworkTableImpl>(layer), std::pair(false, 0)) << id;
  }
}

// Whether such a layer's shapes can be edited, and whether it goes offline.
template <class Interface>
std::pair<bool, bool> AfterPutting(int32_t kind) {
  const auto layer = Make<orvane::LayerObject>();
  Must(query<Interface>(layer)->put_Kind(kind));
  // Putting a kind does not make the layer a member: the kind reads back as given while IsMember
  // stays false.
  EXPECT_EQ(MemberAndKind<Interface>(AsUnknown(layer)), std::pair(false, kind));
  return {layer->settings.allowGeometryUpdates, !layer->versioning.excludeFromSync};
}

TEST(Controllers, ALayerFollowsTheKindThatItIsGiven) {
  EXPECT_EQ(AfterPutting<orvane::IUtilityNetworkTableImpl>(4), std::pair(false, false));
  EXPECT_EQ(AfterPutting<orvane::IUtilityNetworkTableImpl>(6), std::pair(true, true));
  EXPECT_EQ(AfterPutting<orvane::IUtilityNetworkTableImpl>(8), std::pair(true, false));
  EXPECT_EQ(AfterPutting<orvane::ITraceNetworkTableImpl>(4), std::pair(false, false));
  EXPECT_EQ(AfterPutting<orvane::INetworkDatasetTableImpl>(2), std::pair(false, false));
  // Numbers count within their interface: kind 1 fixes the shapes for a topology table but leaves
  // them open for a parcel table, and both are synced.
  EXPECT_EQ(AfterPutting<orvane::ITopologyTableImpl>(1), std::pair(false, true));
  EXPECT_EQ(AfterPutting<orvane::IParcelDatasetTableImpl>(1), std::pair(true, true));
  EXPECT_EQ(query<orvane::IParcelDatasetTableImpl>(Make<orvane::LayerObject>())->put_Kind(2), E_INVALIDARG);
}

TEST(Controllers, EachKindNamesItsLayers) {
  struct Case {
    // The network text is spliced into the plan, so it starts with a comma. The systemLayers text
    // is matched as a part of the answer and may stop before its end, as in the first two cases.
    const char *network, *systemLayers, *capabilities;
  };
  const Case cases[] = {
      {R"(, "generation": 3)",
       R"({"dirtyAreasLayerId":6,"lineErrorsLayerId":8,"pointErrorsLayerId":7,"polygonErrorsLayerId":9,)",
       "Query,Uploads,Sync,ChangeTracking"},
      {R"(, "kind": "trace")",
       R"({"dirtyAreasLayerId":6,"lineErrorsLayerId":8,"pointErrorsLayerId":7,"systemJunctionLayerId":9,"associationsTableId":500001,)",
       "Query,Uploads,Sync,ChangeTracking"},
      {R"(, "kind": "dataset")", R"({"systemJunctionLayerId":7,"dirtyAreasLayerId":6})", "Query,ChangeTracking"},
  };
  for (const Case& one : cases) {
    const PlannedGeodatabase data(WaterPlan(one.network));
    EXPECT_THAT(Prepare(data, WaterPlan(one.network)), IsEmpty());
    TestService service(data, {.capabilities = kAllCapabilities, .properties = {{"exposeNetworkDataset", "true"}}});
    EXPECT_THAT(Described(service, kNetworkLayer, "systemLayers"), HasSubstr(one.systemLayers));
    EXPECT_EQ(Described(service, kDirtyAreas, "capabilities"), one.capabilities);
    const auto queries = [&](const char* input) {
      return service.Ask(Format("layers/%d", kAssociations), "query", input).status == 200;
    };
    // Comparing addresses tells which case is running. This works because one is a reference into
    // cases; a copy would never match. The associations can be queried in the first case only,
    // whether for rows or for just the count.
    EXPECT_EQ(queries(R"({"where": "1=1"})"), &one == &cases[0]);
    EXPECT_EQ(queries(R"({"where": "1=1", "returnCountOnly": true})"), &one == &cases[0]);
    const auto queriesAsDynamic = [&](int layer) {
      const String input = Format(R"({"layer": {"id": %d}, "where": "1=1"})", layer);
      return service.Ask("dynamicLayer", "query", input).status == 200;
    };
    EXPECT_EQ(queriesAsDynamic(kAssociations), &one == &cases[0]);
    EXPECT_FALSE(queriesAsDynamic(kDirtyObjects));
    if (&one != &cases[1]) continue;
    EXPECT_EQ(Described(service, kAssociations, "capabilities"), "Uploads,Sync,ChangeTracking");
    EXPECT_EQ(Described(service, kAssociations, "type"), "Table");
  }
}

TEST(Controllers, AFabricNamesItsTopologyAndParcelTypes) {
  const PlannedGeodatabase data(
      R"({"history": "branches", "fabrics": [{"name": "land", "parcelTypes": ["tax", "lots"]}]})");
  TestService service(data, {.capabilities = "Query", .properties = {{"includeTopologyLayer", "true"}}});
  const Answer root = service.Ask("");
  const Answer fabric = service.Ask("layers/" + root.At("controllerDatasetLayers/parcelLayerId"));
  // Turns a comma-separated list of layer ids into layer names by asking for each layer in turn,
  // which keeps the order of the list for ElementsAre.
  const auto names = [&](std::string_view path) {
    std::vector<String> found;
    for (const String& id : Split(fabric.At(path), ",")) found.push_back(service.Ask("layers/" + id).At("name"));
    return found;
  };
  // One topology is served here, so the list from the root is a single id and can equal the
  // fabric's own value.
  EXPECT_EQ(fabric.At("parcelTopologyLayerId"), root.At("controllerDatasetLayers/topologyLayerIds/*")) << fabric.body;
  EXPECT_EQ(fabric.At("capabilities"), "");
  EXPECT_THAT(names("parcelSystemLayers/parcelRecordsLayerId"), ElementsAre("land_records"));
  EXPECT_THAT(names("parcelAssociatedLayers/parcelPointsLayerId"), ElementsAre("land_points"));
  // Each parcel type has a polygon layer with its own name and a line layer with _lines added, in
  // the order of the plan.
  EXPECT_THAT(names("parcelAssociatedLayers/parcelPolygonParcelTypes/*"), ElementsAre("tax", "lots"));
  EXPECT_THAT(names("parcelAssociatedLayers/parcelLineParcelTypes/*"), ElementsAre("tax_lines", "lots_lines"));
}

TEST_F(WaterNetwork, AMapCannotShowItsTablesPastItNorItWithoutDirtyAreas) {
  // The map lists the associations as a plain table without the network layer. The service still
  // starts, but the table is dropped and the list of tables is empty.
  TestService apart(
      data,
      {.map = R"({"layers": [{"id": 0, "source": "valves"}], "tables": [{"id": 1, "source": "water_associations"}]})"});
  EXPECT_EQ(apart.Ask("").At("tables"), "[]");
  const TestService bare(data, {.map = R"({"layers": [{"id": 0, "source": "valves"},
                                                      {"id": 1, "type": "Utility Network Layer", "source": "water"}]})"});
  EXPECT_THAT(bare.Failure(), HasSubstr("The layer [1]water needs a sublayer for 'water_dirty_areas'."));
}

TEST_F(WaterNetwork, ASecondLayerOfItIsLeftOutAndTheFirstIsServed) {
  // Layers 1 and 3 show the same network. The one that comes first wins; layer 3 is left out with
  // a logged message instead of a failed start.
  options.map = R"({"layers": [{"id": 0, "source": "valves"},
      {"id": 1, "type": "Utility Network Layer", "source": "water", "layers": [{"id": 2, "source": "water_dirty_areas"}]},
      {"id": 3, "type": "Utility Network Layer", "source": "water"}]})";
  EXPECT_EQ(Service().Ask("").At("layers/*/id"), "0,1,2") << Service().Failure();
  EXPECT_THAT(Service().log.Texts(1),
              Contains(HasSubstr("Cannot add more than one Utility Network Layer to a Feature Service.")));
  EXPECT_THAT(Service().log.Texts(),
              ::testing::IsSupersetOf({"Added System table: Rules with TableId: 500003.",
                                       "Added System Layer: DiagramEdgeLayer with TableId: 500004.",
                                       "Added entry valves 0 to FeatureClassLayerIdPropertySet.",
                                       "Populated UtilityNetworkInfo."}));
}

// The automatic map has the topologies 3 and 9, each followed by its dirty areas and polygon, line and point errors.
class Topologies : public ::testing::Test {
 protected:
  PlannedGeodatabase data{R"({"history": "branches", "tables": [
      {"name": "lots", "geometry": "Polygon", "fields": [{"name": "kind", "type": "Integer"}],
       "subtypes": {"field": "kind", "codes": [{"code": 1, "name": "Built"}]}}, {"name": "roads", "geometry": "Polyline"}],
    "topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]},
                   {"name": "net", "rules": [{"rule": "NoDangles", "table": "roads"}]}]})"};
  const Settings kOne = {{"includeTopologyLayer", "true"}};
  // With kOne a second topology is refused; the extra property here lets both be served.
  const Settings kSeveral = {{"includeTopologyLayer", "true"}, {"suportsMultipleTopologyLayers", "true"}};
};

TEST_F(Topologies, EachIsDescribedWithItsOwnLayers) {
  TestService service(
      data, {.capabilities = "Query,Create,Update,Delete,Uploads,Editing,Sync,ChangeTracking", .properties = kSeveral});
  EXPECT_EQ(service.Ask("").At("controllerDatasetLayers/topologyLayerIds"), "[3,9]");
  EXPECT_EQ(Described(service, 9, "systemLayers"),
            R"({"dirtyAreasLayerId":10,"pointErrorsLayerId":13,"lineErrorsLayerId":12,"polygonErrorsLayerId":11})");
  EXPECT_EQ(Described(service, 3, "systemLayers/dirtyAreasLayerId"), "4");
  // Layer 5 holds the polygon errors of land. Of the eight capabilities that the service offers it
  // keeps two, and its shapes cannot be changed.
  EXPECT_EQ(Described(service, 5, "capabilities"), "Query,ChangeTracking");
  EXPECT_EQ(Described(service, 5, "parentLayer"), R"({"id":3,"name":"land"})");
  EXPECT_EQ(Described(service, 5, "allowGeometryUpdates"), "false");
}

TEST_F(Topologies, AServiceThatWantsNoneKeepsTheirSublayers) {
  TestService service(data);
  const Answer root = service.Ask("");
  // The topology layers 3 and 9 are gone, while their sublayers keep their ids and move to the top
  // level. The next line looks at index 2 of the list, which is layer 4.
  EXPECT_EQ(root.At("layers/*/id"), "0,1,4,5,6,7,10,11,12,13");
  EXPECT_EQ(root.At("layers/2/parentLayerId"), "-1");
  EXPECT_THAT(service.log.Texts(2),
              Contains(HasSubstr("Deleted layer 9 from orvane: The topology layer [9]net cannot")));
}

TEST_F(Topologies, OneThatClientsCouldNotSeeWholeStopsTheStart) {
  // The default text brings its own trailing comma, so an empty string takes the line errors layer
  // out and leaves the map as valid JSON.
  const auto mapWith = [](std::string_view lots,
                          std::string_view lineErrors = R"({"id": 6, "source": "land_line_errors"},)") {
    return Format(R"({"layers": [%s, {"id": 3, "type": "Topology Layer", "source": "land", "layers": [%s
      {"id": 4, "source": "land_dirty_areas"}, {"id": 5, "source": "land_polygon_errors"}, {"id": 7, "source": "land_point_errors"}]}]})",
                  lots, lineErrors);
  };
  constexpr char kLots[] = R"({"id": 0, "source": "lots"})";
  // The unchanged map starts without failure, so the altered maps below fail by what was altered
  // in them.
  EXPECT_EQ(TestService(data, {.map = mapWith(kLots), .properties = kOne}).Failure(), "");
  // An empty map text stands for the automatic map, which brings both topologies. The others leave
  // out a sublayer, leave out the ruled class lots, show lots twice as layers 0 and 9, filter it,
  // or hide its field kind.
  const std::pair<String, String> cases[] = {
      {"",
       "The extra topology layer [9]net cannot be included in the service because multiple topology layers are not "
       "supported."},
      {mapWith(kLots, ""), "these sublayers are missing: Line errors."},
      {mapWith(R"({"id": 1, "source": "roads"})"), ": lots."},
      {mapWith(R"({"id": 0, "source": "lots"}, {"id": 9, "source": "lots"})"), "lots{0, 9}"},
      {mapWith(R"({"id": 0, "source": "lots", "definition": "kind = 1"})"),
       "query definition on feature class layer [0]lots"},
      {mapWith(R"({"id": 0, "source": "lots", "fields": [{"name": "kind", "visible": false}]})"),
       "[0]lots is: not visible"},
  };
  for (const auto& [map, reason] : cases) {
    TestService service(data, {.map = map, .properties = kOne});
    EXPECT_THAT(service.Failure(), HasSubstr(reason));
    EXPECT_THAT(service.log.Texts(1), Contains(HasSubstr(reason)));
  }
  TestService lenient(data, {.properties = {{"includeTopologyLayer", "true"}, {"leaveOutRefusedTopologies", "true"}}});
  EXPECT_EQ(lenient.Ask("").At("controllerDatasetLayers/topologyLayerIds"), "[3]");
}

}  // namespace
}  // namespace kelvo::test
