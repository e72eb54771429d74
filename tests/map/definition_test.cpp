/*
 * Checks how a map definition is parsed from JSON or derived from a GeoPackage, and how the layers
 * of a server loaded with one behave. Parsed completes a test's members to a whole document and
 * hands over the folder that relative database names start from. Names flattens a list of layers
 * so that numbering and order are compared together. The layer tests then go a step further: they
 * build a temporary geodatabase, load a server from its folder and look at the result through
 * GetLayer or GetMap.
 */
#include "map/definition.h"

#include <gmock/gmock.h>

#include "com/error_info.h"
#include "com/stream.h"
#include "geodatabase/attachments.h"
#include "map/map_server.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

std::vector<String> Names(const std::vector<LayerDefinition>& layers) {
  std::vector<String> names;
  for (const LayerDefinition& layer : layers) names.push_back(Format("%d %s", layer.info.id, layer.info.name));
  return names;
}

// The members come without outer braces and must not be empty, because the text already ends its
// own part with a comma. With the default folder, "test.gpkg" resolves to "/maps/test.gpkg".
MapDefinition Parsed(std::string_view members, const path& folder = "/maps") {
  return MapDefinition::Parse(Format(R"({"kelvoMap":1,"database":"test.gpkg",%s})", members), folder.native());
}

TEST(MapDefinition, RefusesMistakesWithTheirPath) {
  // Paths count from zero and go down through groups, as in layers[0].layers[0].minScale. Layers
  // and tables share one range of ids: when both use 3, the complaint names the table, which is
  // read as the second. A group has no rows of its own, so a definition or a list of fields on it
  // is refused rather than ignored.
  const std::pair<const char*, const char*> cases[] = {
      {R"("layers":[{"id":0,"source":"a","visibel":false}])", "layers[0].visibel is not known"},
      {R"("layers":[{"id":0,"layers":[{"id":1,"source":"a","minScale":"far"}]}])", "layers[0].layers[0].minScale"},
      {R"("layers":[{"id":3,"source":"a"}],"tables":[{"id":3,"source":"b"}])", "tables[0].id"},
      {R"("layers":[{"id":500000,"source":"a"}])", "layers[0].id"},
      {R"("layers":[{"id":0,"name":"Nothing"}])", "layers[0].source"},
      {R"("layers":[{"id":0,"definition":"a=1","layers":[{"id":1,"source":"a"}]}])", "layers[0].definition stands on"},
      {R"("layers":[{"id":0,"fields":[{"name":"a","visible":false}],"layers":[{"id":1,"source":"a"}]}])",
       "layers[0].fields stands on"},
      {R"("layers":[{"id":0,"source":"a","renderer":{"symbol":{"color":"red"}}}])", "renderer.symbol.color"},
      {R"("timeZone":"Moon/Tycho")", "timeZone"},
      {R"("extent":[3,3,1,1])", "extent"},
      {R"("layers":[)", "this is no JSON"},
  };
  for (const auto& [members, complaint] : cases) {
    // Guarded turns the exception into its HRESULT, and the wording comes from the error
    // information left behind. That is cleared after each case, so a later case cannot pass on the
    // message of an earlier one.
    const HRESULT result =
        Guarded([&] { MapDefinition::Parse(Format(R"({"kelvoMap":1,"database":"a",%s})", members), "/"); });
    EXPECT_EQ(result, E_FAIL) << members;
    EXPECT_THAT(Explain(result), HasSubstr(complaint));
    ClearErrorInfo();
  }
}

TEST(MapDefinition, AGroupHandsItsDatabaseDown) {
  const MapDefinition map = Parsed(R"("maxRecordCount":10,"layers":[
      {"id":5,"name":"Land","database":"../land.gpkg","layers":[{"id":6,"source":"lots"},{"id":2,"source":"woods"}]},
      {"id":0,"source":"roads"}])");
  // A group comes directly before its children, and the order is that of the document, not of the
  // ids. So woods, with id 2, stands at index 2 behind lots, with id 6.
  EXPECT_THAT(Names(map.layers), ElementsAre("5 Land", "6 lots", "2 woods", "0 roads"));
  EXPECT_TRUE(map.layers[0].info.isGroup);
  EXPECT_THAT(map.layers[0].info.subLayerIds, ElementsAre(6, 2));
  EXPECT_EQ(map.layers[2].info.parentId, 5);
  // woods names no database and takes its group's: "../land.gpkg" seen from "/maps" is
  // "/land.gpkg". roads lies outside the group and falls back to the database of the document.
  EXPECT_EQ(map.layers[2].database, "/land.gpkg");
  EXPECT_EQ(map.layers[3].database, "/maps/test.gpkg");
  // The document does not set this limit; it follows from maxRecordCount, where 10 gives 40.
  EXPECT_EQ(map.tileMaxRecordCount, 40);
}

TEST(MapDefinition, IsMadeFromAGeoPackageAndFindsItWhereverItIsSaved) {
  TestGeodatabase town;
  town.Create(Class("lots").Polygons().SubtypeField("kind").Subtype(1, "Farm"));
  const auto wells = town.Create(Class("wells").Points());
  town.Create(Class("owners").Text("name"));
  town.EnableAttachments(wells);

  const MapDefinition map = MapDefinition::Load(town.Path());
  // The ids follow the order in which the classes were made, yet the points are listed ahead of
  // the polygons. The attachment table of wells appears neither here nor among the tables.
  EXPECT_THAT(Names(map.layers), ElementsAre("1 wells", "0 lots"));
  EXPECT_THAT(Names(map.tables), ElementsAre("2 owners"));
  EXPECT_EQ(map.layers[1].renderer.classes.at(0).label, "Farm");
  EXPECT_EQ(map.layers.at(0).database, town.Path());
  EXPECT_EQ(Guarded([&] { MapDefinition::Load((town.Folder() / "missing").native()); }), E_INVALIDARG);
}

// Naming just depth gives it an alias but leaves it behind name, as in the table. Naming both
// makes the order of the list count, and depth comes first.
TEST(MapLayer, FieldsKeepTheOrderOfTheirTableUnlessAllAreNamed) {
  TestGeodatabase town;
  town.Create(Class("wells").Points().Text("name").Integer("depth"));
  const auto orderOf = [&](std::string_view fields) {
    const auto server = Make<IMapServer>();
    server->Load(Parsed(Format(R"("layers":[{"id":4,"source":"wells","fields":[%s]}])", fields), town.Folder()));
    std::vector<String> names;
    for (const MapField& field : *server->GetLayer(4)->GetFields()) {
      // The layer also returns fields that the table has besides these two, and they would blur
      // the comparison.
      if (field.name == "name" || field.name == "depth") names.push_back(field.name);
    }
    return Join(names, ",");
  };
  EXPECT_EQ(orderOf(R"({"name":"depth","alias":"Depth"})"), "name,depth");
  EXPECT_EQ(orderOf(R"({"name":"depth"},{"name":"name"})"), "depth,name");
}

TEST(MapLayer, OnlyACopyChangesAndItSurvivesAStream) {
  TestGeodatabase town;
  town.Create(Class("wells").Points().Text("name"));
  const auto server = Make<IMapServer>();
  server->Load(Parsed(R"("layers":[{"id":4,"source":"wells"}])", town.Folder()));
  const ComPtr<IMapLayer> layer = server->GetLayer(4);
  ComPtr<IMapLayer> loaded;
  ComPtr<IClone> copy;
  // The layer that the server hands out refuses changes. Its clone accepts the same call, and the
  // last check shows that the clone's templates do not reach back into the original.
  EXPECT_EQ(Guarded([&] { layer->PutTemplates({{"Deep"}}); }), E_ACCESSDENIED);
  ASSERT_OK(query<IClone>(layer)->Clone(copy.Out()));
  query<IFeatureLayer>(copy)->PutTemplates({{"Deep"}});

  const ComPtr<IMemoryStream> stream = CreateMemoryStream();
  ASSERT_OK(SaveObject(copy, stream, false));
  // Writing leaves the position behind the saved object, so loading has to start from the
  // beginning again.
  ASSERT_OK(stream->Seek(0, SeekFrom::start));
  ASSERT_OK(LoadObject(stream, loaded.Out()));
  EXPECT_EQ(loaded->GetTable()->Name(), "wells");
  EXPECT_EQ(loaded->Definition().templates.at(0).name, "Deep");
  EXPECT_TRUE(layer->Definition().templates.empty());
}

TEST(MapLayer, AMalformedShapeDoesNotHideWhereTheOthersLie) {
  const auto file = TestGeodatabase::Foreign(ForeignFeatures("sites", "POINT", "name TEXT") +
                                             "INSERT INTO sites(fid, geom) VALUES(1, " + ShapeLiteral(Point(1, 2)) +
                                             "), (42, x'47500001E6100000010100');");
  const auto server = Make<IMapServer>();
  // The definition lets both rows through, so row 42 takes part in the extent and is not merely
  // filtered out. Its unreadable shape is passed over, and the corner comes from the point (1, 2)
  // of row 1.
  server->Load(Parsed(R"("layers":[{"id":0,"source":"sites","definition":"fid > 0"}])", file.Folder()));
  const Envelope extent = server->GetMap()->GetExtent(true);
  EXPECT_EQ(std::pair(extent.xMin, extent.yMin), std::pair(1.0, 2.0));
}

}  // namespace
}  // namespace kelvo::test
