/*
 * Tests how files of 3D models are tied to houses by asset maps, and what follows from that: a box
 * as the shape of the house, a glb made from the model, and answers to queries, edits and uploads.
 * The fixture stores the files first; a test then ties them and looks at the result codes, the box
 * and the list of files. Most tests ask the service within the process, and two start the program
 * itself. Derived fixtures change only the plan of the geodatabase, to feet, to degrees or to no
 * history.
 */
#include <fstream>
#include <future>

#include "base/varint.h"
#include "faces/com_values.h"
#include "faces/interfaces.h"
#include "geodatabase/features.pb.h"
#include "geodatabase/objects3d.h"
#include "service/graphic_orvane.h"
#include "street.h"
#include "support/gdal.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::DoubleNear;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pointwise;
using ::testing::StartsWith;

// A map only refers to a file, by name and by the hash of its bytes, so the files must be in store
// before a test ties them. SetUp stores them without tying any to a house.
class AssetMaps : public Street {
 protected:
  using Street::Street;

  void SetUp() override {
    Objects3D objects;
    Must(objects.Init(houses));
    objects.StoreAssets({MakeAsset("shed.obj", kShed), MakeAsset("shed.mtl", kShedMaterials),
                         MakeAsset("wall.png", kWallPicture), MakeAsset("tent.obj", kTent),
                         MakeAsset("loop.dae", kEndlessCollada)});
  }

  // Has the same three ids at each call, so a test that calls it twice sends the very same maps
  // again.
  Answer TieShed(std::string_view more = "") {
    return Tie(
        {Map(11, 1, "wall.png", kWallPicture), Map(12, 1, "shed.obj", kShed), Map(13, 1, "shed.mtl", kShedMaterials)},
        more);
  }

  // The low x, y and z, then the high ones.
  std::vector<double> BoxOf(int64_t house) {
    // The bounds are used for x and y only, so the heights are gathered from the vertices. The set
    // is sorted, which makes its first element the lowest and its last the highest. The shape must
    // have at least one vertex.
    const Shape box = ShapeOf(ValueOf(houses, house, "shape"));
    std::set<double> heights;
    for (size_t i = 0; i < box.VertexCount(); ++i) heights.insert(box.VertexAt(i).z);
    const Envelope bounds = box.Bounds();
    return {bounds.xMin, bounds.yMin, *heights.begin(), bounds.xMax, bounds.yMax, *heights.rbegin()};
  }
  // Compares number by number, and the count of numbers too.
  static auto Is(std::vector<double> box, double within = 1e-6) { return Pointwise(DoubleNear(within), box); }
};

// "id:kind" for each result; 27 is success.
String Kinds(const Answer& answer) {
  std::vector<String> kinds;
  // Ends at the first index that the answer does not have.
  for (int i = 0; answer.At(Format("assetMaps/addResults/%d", i)) != "absent"; ++i) {
    const String code = answer.At(Format("assetMaps/addResults/%d/error/code", i));
    const String id = answer.At(Format("assetMaps/addResults/%d/globalId", i));
    // The ids that the tests give begin with a run of A and have their number in the last group,
    // which starts at character 25 of an id in braces. So an id that ends in 000000000011 gives
    // 11. Other ids were made by the service and differ in each run, so they all read "new".
    const String number = id.starts_with("{AAAAAAAA") ? std::to_string(LeadingInteger(id.substr(25)))
                          : id == "null"              ? id
                                                      : "new";
    // Only the low byte of an error is kept, to make the lists short: a code of 0x80040231 would
    // show as 49, since 0x31 is 49.
    kinds.push_back(Format("%s:%d", number, code == "absent" ? 27 : LeadingInteger(code) & 0xFF));
  }
  // Without any result the whole body is returned, so that a failed comparison shows what the
  // service said.
  return kinds.empty() ? answer.body : Join(kinds, " ");
}

TEST_F(AssetMaps, PutAModelOnTheMap) {
  const Answer tied = TieShed();
  // The fourth result is for the glb that the service has made from the obj, under an id of its
  // own.
  EXPECT_EQ(Kinds(tied), "11:27 12:27 13:27 new:27");
  EXPECT_EQ(tied.At("assetMaps/addResults/*/details/0/assetType"), "png,3D_obj,mtl,3D_glb");
  // The origin of house 1 is at 100, 200, 0. The shed itself reaches from 1, 2, 0 to 5, 8, 3,
  // which gives these corners.
  EXPECT_THAT(BoxOf(1), Is({101, 202, 0, 105, 208, 3}));

  const auto findAt = [&](const char* box) {
    return Ask("query3D",
               Format(R"({"geometry": {"bbox": %s}, "outFields": "creator", "formatOf3DObjects": "3D_obj"})", box));
  };
  // This box lies within that of the shed, which goes from 101 to 105 and from 202 to 208.
  const Answer found = findAt("[102, 203, 103, 204]");
  EXPECT_EQ(found.At("features/*/attributes/global_id"), Id(1)) << found.body;
  EXPECT_EQ(found.At("assetMaps/*/assetName"), "shed.obj,shed.mtl,wall.png");
  EXPECT_THAT(found.At("assetMaps/0/assetURL"), EndsWith("/0/assets/" + Sha256Hex(kShed)));
  EXPECT_THAT(found.At("assetMapFields/*/name"), HasSubstr("ParentGlobalId"));
  // This one holds the origin at 100, 200 but ends at 100.5, short of the shed at 101. So the
  // search goes by the model's box and not by its origin.
  EXPECT_EQ(findAt("[90, 190, 100.5, 210]").At("assetMaps"), "[]");

  EXPECT_EQ(Files("3D_glb"), "shed.glb");
  EXPECT_EQ(Files("3D_fbx"), "");
  // Asset maps come with a query only when it names a format.
  EXPECT_EQ(Ask("query", R"({"where": "1=1"})").At("assetMaps"), "absent");
  EXPECT_EQ(Service().Ask("layers/0/features/1").At("feature/assetMappings/*/assetName"),
            "shed.obj,shed.glb,shed.mtl,wall.png");
  EXPECT_EQ(Service()
                .Ask("layers/0/features/1", "", R"({"formatOf3DObjects": "3D_glb"})")
                .At("feature/assetMappings/*/sourceHash"),
            Sha256Hex(kShed));
}

TEST_F(AssetMaps, ThePlacementShapesTheBoxAndTheSameModelMovesNothing) {
  // In x the shed goes from 1 to 5, doubled from 2 to 10. The quarter turn makes that its y, and
  // its y from 2 to 8 becomes x from -8 to -2. With the origin at 100, 200 and the shift of 1, x
  // goes from 93 to 99 and y from 202 to 210. The origin's height of 50 lifts z to 50 and 53.
  Update(houses, 1, {{"kelvo3do_oz", 50.0}, {"kelvo3do_sx", 2.0}, {"kelvo3do_angle", 90.0}, {"kelvo3do_tx", 1.0}});
  for (int round = 0; round < 2; ++round) {
    TieShed();
    EXPECT_THAT(BoxOf(1), Is({93, 202, 50, 99, 210, 53}));
  }
  // Without an origin it stands on the middle of the shape that is there.
  Update(houses, 1,
         {{"kelvo3do_ox", nullptr}, {"kelvo3do_oy", nullptr}, {"kelvo3do_oz", nullptr}, {"kelvo3do_angle", 0.0}});
  // The middle of the old box is 96, 206 and its foot is at 50. Scale and shift still hold, so x
  // goes from 96 + 1 + 2 = 99 to 96 + 1 + 10 = 107. The second round must not start from the
  // middle of this new box, or the shed would wander with each tie.
  for (int round = 0; round < 2; ++round) {
    TieShed();
    EXPECT_THAT(BoxOf(1), Is({99, 208, 50, 107, 214, 53}));
  }
  // House 2 then has neither a full origin nor a shape to stand on. The maps are accepted all the
  // same, and the shape stays empty.
  Update(houses, 2, {{"kelvo3do_ox", nullptr}});
  EXPECT_EQ(Kinds(Tie({Map(21, 2, "tent.obj", kTent)})), "21:27 new:27");
  EXPECT_TRUE(ValueOf(houses, 2, "shape").IsNothing());
}

// The address is the one that the client has written.
TEST(CachedAssetMaps, LeadEverybodyToHisOwnAddress) {
  const PlannedGeodatabase data(R"({"tables": [{"name": "houses", "geometry": "MultiPatch", "objects3d": true}]})");
  Insert(data.Open("houses"), {{"global_id", Id(1)}});
  TestService service(data, {.mapProperties = {{"layerCache", R"([{"id": 0}])"}}});
  service.Ask("layers/0", "uploadAssets",
              Format(R"({"assets": [{"assetType": "3D_obj", "assetData": "%s"}]})", EncodeBase64(kTent)));
  service.Ask("layers/0", "applyEdits", Format(R"({"assetMaps": {"adds": [%s]}})", Map(11, 1, "tent.obj", kTent)));
  // The same question is asked twice with a cache hint, so the second answer must not carry the
  // address of the first.
  for (const char* address : {"https://a.example", "https://b.example"}) {
    service.baseUrl = address;
    const Answer answer =
        service.Ask("layers/0", "query", R"({"where": "1=1", "formatOf3DObjects": "3D_obj", "cacheHint": true})");
    EXPECT_THAT(answer.At("assetMaps/0/assetURL"), StartsWith(address)) << answer.body;
  }
}

struct AssetMapsInFeet : AssetMaps {
  AssetMapsInFeet() : AssetMaps(R"("spatialReference": 2222)") {}
};

TEST_F(AssetMapsInFeet, AreScaledFromMetres) {
  Tie({Map(11, 1, "tent.obj", kTent)});
  // The tent measures 1 m each way, and 1 m is 3.28084 feet. The tolerance is wider because that
  // factor is rounded.
  EXPECT_THAT(BoxOf(1), Is({100, 200, 0, 103.28084, 203.28084, 3.28084}, 1e-4));
  const Answer converted =
      Ask("convert3D", Format(R"({"targetFormat": "3D_glb", "assets": [%s]})", Map(1, 1, "a.obj", kTent)));
  EXPECT_THAT(converted.At("transform/scaleZ"), StartsWith("3.2808"));
}

struct AssetMapsInDegrees : AssetMaps {
  AssetMapsInDegrees() : AssetMaps(R"("spatialReference": 4326)") {}
};

// At 60 degrees north a degree is 55,800 m along the parallel and 111,412 m along the meridian. House 2 is off the
// earth.
TEST_F(AssetMapsInDegrees, KeepTheirSizeOnTheGround) {
  Update(houses, 1, {{"kelvo3do_oy", 60.0}});
  // A map that succeeds has a result for itself and one for its new glb. The failed one has two as
  // well, both under its own id.
  EXPECT_EQ(Kinds(Tie({Map(11, 1, "tent.obj", kTent), Map(21, 2, "tent.obj", kTent)})), "11:27 new:27 21:49 21:49");
  // The tent is 1 m wide, so its width in degrees is one part in 55,800. The height stays in
  // metres. At this latitude the tolerance of 1e-8 degrees is about a millimetre.
  EXPECT_THAT(BoxOf(1), Is({100, 60, 0, 100 + 1 / 55'800.0, 60 + 1 / 111'412.0, 1}, 1e-8));
}

TEST_F(AssetMaps, EachFailureHasItsResultAndLeavesTheModelAsItWas) {
  TieShed();
  // Comes after the tie, so the box in place is still the right one. From here on, a new placement
  // of a model on house 1 would go beyond all coordinates and fail.
  Update(houses, 1, {{"kelvo3do_sx", 1e300}});
  const String tent = Map(14, 1, "tent.obj", kTent);
  // Each list of maps is followed by the kinds that it must give. In the first, two maps fail, for
  // a house that is not there and for bytes that were never stored, and the third still succeeds.
  // The next shows that the id of the parent must match in case too.
  const std::pair<std::vector<String>, const char*> cases[] = {
      {{Map(31, 3, "tent.obj", kTent), Map(22, 2, "a.png", "unknown"), Map(21, 2, "tent.obj", kTent)},
       "31:29 22:52 21:27 new:27"},
      {{Replace(tent, Id(1), ToLower(Id(1)))}, "14:29"},
      {{Replace(tent, Id(14), "14"), Replace(tent, "parentG", "g_"), Replace(tent, "assetName", "n"),
        Replace(tent, "assetHash", "h"), Replace(tent, "{\"g", R"({"flags": "x", "g)")},
       "null:19 14:29 14:50 14:51 14:0"},
      {{tent, Map(15, 1, "shed.obj", kShed), Map(16, 1, "wall.png", kWallPicture)}, "14:49 15:55 16:49"},
      {{Map(16, 1, "wall.png", kWallPicture)}, "1:54 1:49 16:49"},
      {{Map(14, 1, "loop.dae", kEndlessCollada)}, "14:49 14:49"},
      // Its box would be beyond all coordinates.
      {{tent}, "14:49 14:49"},
  };
  // The lists run one after the other on the same data, so what one leaves behind is there for the
  // next.
  for (const auto& [maps, kinds] : cases) {
    EXPECT_EQ(Kinds(Tie(maps)), kinds);
    // The tent's glb comes from the first list, which ties it to house 2. It must neither vanish
    // nor get a second one through the lists that fail.
    EXPECT_EQ(Files("3D_glb"), "shed.glb,tent.glb");
    EXPECT_THAT(BoxOf(1), Is({101, 202, 0, 105, 208, 3}));
  }
}

struct AssetMapsWithoutHistory : AssetMaps {
  AssetMapsWithoutHistory() : AssetMaps(R"("history": "none")") {}
};

// The second asset map takes the id of the first.
TEST_F(AssetMapsWithoutHistory, AFailureHalfWayUndoesTheWholeList) {
  // With history, the same two maps are refused with status 400 before anything is written, as the
  // next test shows. Here the failure comes only while the list is being applied.
  const Answer answer =
      Tie({Map(11, 1, "tent.obj", kTent), Map(11, 2, "shed.obj", kShed)}, R"(, "rollbackOnFailure": false)");
  // The codes of all results are joined by commas, so a bare 500 also says that there is just one
  // result. The list is undone although the request asks for no rollback.
  EXPECT_EQ(answer.At("assetMaps/addResults/*/error/code"), "500") << answer.body;
  EXPECT_EQ(Files(), "");
  EXPECT_TRUE(ValueOf(houses, 1, "shape").IsNothing());
  // The glb made for the first map must not stay behind among the assets either.
  EXPECT_THAT(data.Sql("SELECT 1 FROM houses__assets WHERE AssetType = '3D_glb'"), IsEmpty());
}

TEST_F(AssetMaps, WhatWouldBePassedOverIsRefused) {
  const String tent = Map(11, 1, "tent.obj", kTent);
  // An id that cannot be read fails the request as a whole and not only its own map.
  EXPECT_NE(Tie({tent, Replace(tent, Id(1), "no id")}).status, 200);
  EXPECT_EQ(Tie({tent}, "", "deletes").status, 400);
  const Answer taken = Tie({tent, Map(11, 2, "shed.obj", kShed)});
  EXPECT_EQ(taken.status, 400);
  EXPECT_THAT(taken.body, HasSubstr("An asset map of " + Id(2) + " has the global id of another."));
  // The brackets are missing: "adds" is an object here and not a list.
  EXPECT_EQ(Ask("applyEdits", Format(R"({"assetMaps": {"adds": %s}})", tent)).status, 400);
  EXPECT_THAT(Service().Ask("layers/1", "applyEdits", Format(R"({"assetMaps": {"adds": [%s]}})", tent)).body,
              HasSubstr("Not a 3D object feature layer"));
  // Several of these lists also held a good map, and it was not tied either.
  EXPECT_EQ(Files(), "");
}

TEST_F(AssetMaps, NeedTheRightToChangeTheFeature) {
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}};
  // The houses belong to somebody else. The code is the one that a missing house gets.
  Service().caller.user = "bob";
  EXPECT_EQ(Kinds(Tie({Map(11, 1, "tent.obj", kTent)})), "11:29");
}

TEST_F(AssetMaps, WhoMayOnlyCreateReplacesNoModel) {
  options.capabilities = "Query,Create,Editing";
  // The house has no model yet, so this only creates. The shed in the next line would take the
  // place of the tent and is refused.
  EXPECT_EQ(Kinds(Tie({Map(11, 1, "tent.obj", kTent)})), "11:27 new:27");
  EXPECT_EQ(Kinds(Tie({Map(12, 1, "shed.obj", kShed)})), "12:55");
  EXPECT_NE(Tie({Map(11, 1, "shed.obj", kShed)}, "", "updates").status, 200);
  EXPECT_EQ(Files("3D_obj"), "tent.obj");
}

TEST_F(AssetMaps, ComeAndGoWithTheirFeatureAndStayInItsPast) {
  // The map refers to a feature that the same request adds. That works because useGlobalIds keeps
  // the given id, so the map can name it beforehand.
  const Answer added = Service().Ask("", "applyEdits",
                                     Format(R"({"useGlobalIds": true, "returnEditMoment": true,
      "edits": [{"id": 0, "adds": [{"attributes": {"global_id": "%s", "kelvo3do_ox": 0, "kelvo3do_oy": 0}}],
                 "assetMaps": {"adds": [%s]}}]})",
                                            Id(3), Map(31, 3, "tent.obj", kTent)));
  EXPECT_EQ(added.At("items/0/assetMaps/addResults/*/success"), "true,true") << added.body;
  // The map has a new id but the same house, so the shed takes the tent's place.
  Tie({Map(32, 3, "shed.obj", kShed)}, "", "updates");
  EXPECT_EQ(Files(), "shed.obj,shed.glb");
  Ask("deleteFeatures", R"({"objectIds": "3"})");
  EXPECT_THAT(data.Sql("SELECT 1 FROM houses__assetmaps"), IsEmpty());
  // The moment of the first edit, when the tent was still there. At that moment the feature and
  // its files must be found, although the tables of today have neither.
  const String then = R"("historicMoment": )" + added.At("items/0/editMoment");
  EXPECT_EQ(Files("any", "," + then), "tent.obj,tent.glb");
  EXPECT_EQ(Service().Ask("layers/0/features/3", "", "{" + then + "}").At("feature/assetMappings/0/assetName"),
            "tent.obj");
}

TEST_F(AssetMaps, AlsoComeInAnUploadOfProtocolBuffers) {
  kelvoPBuffer::LayerEditCollection edits;
  kelvoPBuffer::LayerEdit& edit = *edits.add_layer_edits();
  edit.set_layer_id(0);
  kelvoPBuffer::AssetMap& map = *edit.add_added_asset_maps();
  const std::pair<String, String> members[] = {
      {"globalId", Id(11)}, {"parentGlobalId", Id(1)}, {"assetName", "tent.obj"}, {"assetHash", Sha256Hex(kTent)}};
  // Names and values are two parallel lists, so each pass must add one to both.
  for (const auto& [name, value] : members) {
    map.add_names(name);
    map.add_values()->set_text(value);
  }
  char size[10];
  // Each message in the file follows its own length, written as a varint: 300 bytes would have the
  // prefix AC 02. PutVarint returns how many bytes it has used, and ten are enough for any 64-bit
  // number.
  const String file(size, PutVarint(size, edits.ByteSizeLong()));
  const RunningProgram program({data.Path()});
  HttpClient client = program.Service("test");
  const String item =
      client.PostFile("/uploads/upload", {"file", "edits.pbf", "", file + edits.SerializeAsString()}).At("item/itemID");
  const HttpResult applied = client.Post("/0/applyEdits", {{"editsUploadId", item}, {"editsUploadFormat", "PBF"}});
  EXPECT_EQ(applied.At("assetMaps/addResults/0/success"), "true") << applied.body;
}

TEST_F(AssetMaps, AlsoComeFromACallerInTheProcess) {
  orvane::TableEdit edit{.layerOrTableId = 0};
  edit.assetMaps = ParseJSON(Format(R"({"adds": [%s]})", Map(11, 1, "tent.obj", kTent)));
  ComPtr<orvane::ITableEditResults> results;
  // Goes past HTTP, straight to the interface of the service object, and must have the same
  // effect.
  ASSERT_OK(query<orvane::IGraphicOrvane>(Service().Service().Unknown())
                ->ApplyEdits(orvane::ToFace(orvane::TableEdits{edit}), results.Out()));
  EXPECT_EQ(Files(), "tent.obj,tent.glb");
}

TEST_F(AssetMaps, FeaturesWithTheSameModelKeepTheirOwnMaps) {
  EXPECT_EQ(Kinds(Tie({Map(11, 1, "tent.obj", kTent), Map(21, 2, "tent.obj", kTent)})), "11:27 new:27 21:27 new:27");
  // The ids are the same but the names are new. Each glb takes its name from the obj of its own
  // house, and no file named after the tent is left.
  EXPECT_EQ(Kinds(Tie({Map(11, 1, "a.obj", kTent), Map(21, 2, "b.obj", kTent)})), "11:27 new:27 21:27 new:27");
  EXPECT_EQ(Files(), "a.obj,a.glb,b.obj,b.glb");
}

// 0 when the program runs none.
int ConverterOf(const RunningProgram& program) {
  // Linux lists a child under the thread that has started it, so all threads of the program have
  // to be searched.
  for (const auto& thread : std::filesystem::directory_iterator(Format("/proc/%d/task", program.ProcessId()))) {
    std::ifstream children(thread.path() / "children");
    for (int child = 0; children >> child;) {
      String name;
      std::ifstream(Format("/proc/%d/comm", child)) >> name;
      // The system cuts this name to 15 characters; with 12 it is there in full.
      if (name == "kelvo-models") return child;
    }
  }
  return 0;
}

TEST_F(AssetMaps, ASlowModelHoldsUpNoOtherEdit) {
  const String slow = DoublingCollada(40);
  Upload(slow, "3D_dae");
  const RunningProgram program({data.Path()});
  // The request returns only after the conversion, so it has to wait in a thread of its own.
  auto tied = std::async(std::launch::async, [&] {
    const String maps = Format(R"({"adds": [%s]})", Map(11, 1, "slow.dae", slow));
    return program.Service("test").Post("/0/applyEdits", {{"assetMaps", maps}});
  });
  int converter = 0;
  while ((converter = ConverterOf(program)) == 0) {
    // Looks again every 5 ms. Should the request end before a converter is seen, the test stops
    // and shows its answer.
    ASSERT_EQ(tied.wait_for(std::chrono::milliseconds(5)), std::future_status::timeout) << tied.get().body;
  }
  // A stopped converter cannot finish, so the request is certain to be still open while the other
  // edit runs. If it held a lock on the data, that edit would fail.
  kill(converter, SIGSTOP);
  EXPECT_NO_THROW(Update(houses, 2, {{"kelvo3do_oz", 1.0}}));
  // Ends a stopped process too, and thereby the request, whose result must name the signal.
  kill(converter, SIGKILL);
  EXPECT_THAT(tied.get().At("assetMaps/addResults/0"), HasSubstr(Format("signal %d", SIGKILL)));
}

TEST_F(AssetMaps, TheirTablesAreNotListedEvenWhereAMapNamesThem) {
  EXPECT_EQ(TestService(data).Ask("layers").At("layers/*/name"), "houses,wells");
  // The map lists both tables on purpose. They must stay out of the lists of tables and
  // relationships, while relationshipsFor3D still names theirs.
  options.map = R"({"layers": [{"id": 0, "name": "h", "source": "houses"}], "tables": [
      {"id": 1, "name": "a", "source": "houses__assets"}, {"id": 2, "name": "m", "source": "houses__assetmaps"}]})";
  EXPECT_EQ(Service().Ask("").At("tables"), "[]");
  EXPECT_EQ(Service().Ask("relationships").At("relationships"), "[]");
  EXPECT_EQ(Service().Ask("layers/0/relationshipsFor3D").At("relationships/*/name"), "houses__has_assetmaps");
  const Answer layer = Service().Ask("layers/0");
  EXPECT_EQ(layer.At("relationships"), "[]");
  EXPECT_THAT(layer.At("infoFor3D/formats/*"), "3D_glb,3D_gltf,3D_obj,3D_dae,3D_fbx");
  // The table can still be queried under its id. Row 1 is the shed, the first file that SetUp
  // stores. Its bytes are left out even when all fields are asked for.
  const Answer rows = Service().Ask("layers/1", "query", R"({"objectIds": "1", "outFields": "*"})");
  EXPECT_EQ(rows.At("features/0/attributes/AssetHash"), Sha256Hex(kShed));
  EXPECT_EQ(rows.At("features/0/attributes/AssetData"), "absent");
}

TEST_F(AssetMapsWithoutHistory, ALaterPlanGivesThemTheHistoryOfTheirClassAndTheyGoWithIt) {
  constexpr char kPlan[] = R"({"history": "branches", "tables": [{"name": "houses", "objects3d": true}]})";
  Prepare(data, kPlan);
  // A plan that is already fulfilled must change nothing.
  EXPECT_THAT(Prepare(data, kPlan), IsEmpty());
  // Only the maps take over the versioning of their class. The files themselves are never
  // versioned.
  EXPECT_EQ(data.Open("houses__assetmaps")->Info()->registration, Registration::BranchVersioned);
  EXPECT_EQ(data.Open("houses__assets")->Info()->registration, Registration::NotVersioned);
  EXPECT_THAT(RefusalOf(data, R"({"tables": [{"name": "wells", "objects3d": true}]})"), HasSubstr("no MultiPatch"));
  // Deleting the class takes both of its asset tables along, so only the other dataset is left.
  houses->Delete();
  EXPECT_THAT(data.Sql("SELECT name FROM kelvo_dataset"), ElementsAre("wells"));
}

// Its validator knows no polyhedral surfaces, so it can only judge the file before there is one.
TEST_F(AssetMaps, GdalReadsTheBox) {
  EXPECT_EQ(GdalComplaints(data.Path()), "");
  TieShed();
  // GDAL gives the low and the high value of each axis in turn, unlike BoxOf, which gives the
  // three low ones first.
  EXPECT_EQ(GdalScript(data.Path(),
                       "house = data.GetLayer('houses').GetFeature(1)\n"
                       "print(house.GetGeometryRef().GetEnvelope3D())"),
            "(101.0, 105.0, 202.0, 208.0, 0.0, 3.0)\n");
}

}  // namespace
}  // namespace kelvo::test
