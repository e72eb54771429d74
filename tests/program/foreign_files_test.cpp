#include <gmock/gmock.h>

#include "base/sqlite.h"
#include "geodatabase/features.pb.h"
#include "geometry/geometry.h"
#include "program/outside.h"
#include "support/gdal.h"
#include "support/running_program.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;

// Tables first and areas before points, against the order of drawing; keys and shapes not in the first columns.
constexpr char kOtherProgramsSql[] = R"sql(
SELECT gpkgCreateBaseTables();
SELECT gpkgInsertEpsgSRID(25832);

CREATE TABLE kinds (id INT PRIMARY KEY, flag BOOLEAN, small TINYINT, single FLOAT, amount NUMERIC(5, 2), big INTEGER,
  day DATE, moment DATETIME, bytes BLOB, code VARCHAR(5) UNIQUE, loose, twice GENERATED ALWAYS AS (small * 2),
  stamp TEXT NOT NULL DEFAULT (upper('filled')));
INSERT INTO gpkg_contents(table_name, data_type) VALUES ('kinds', 'attributes');
INSERT INTO kinds VALUES (7, 1, 2, 0.1, 1.25, 5000000000, '2020-01-02', '2020-01-02 03:04:05', x'0102', 'abc', 42, 'old');

CREATE TABLE "Flächen ""alt"" d'Or" ("Höhe, in m" REAL, "die Form" POLYGON, "order" TEXT, "a""b" TEXT,
  "Nr, laufend" INTEGER PRIMARY KEY);
INSERT INTO gpkg_contents(table_name, data_type, srs_id) VALUES ('Flächen "alt" d''Or', 'features', 25832);
INSERT INTO gpkg_geometry_columns VALUES ('Flächen "alt" d''Or', 'die Form', 'POLYGON', 25832, 0, 0);
INSERT INTO "Flächen ""alt"" d'Or" VALUES
  (1.5, AsGPB(BuildMbr(500000, 0, 500010, 10, 25832)), 'b', 'Süd', 1),
  (2.5, AsGPB(BuildMbr(500000, 5000000, 500010, 5000010, 25832)), 'a', 'Nord', 2),
  (3.5, x'47500011E8640000010300000000000000', 'c', 'leer', 3);

CREATE TABLE soundings (fid INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT);
SELECT gpkgAddGeometryColumn('soundings', 'geom', 'POINT', 1, 1, 4326);
SELECT gpkgAddGeometryTriggers('soundings', 'geom');
SELECT gpkgAddSpatialIndex('soundings', 'geom');
INSERT INTO soundings VALUES (1, 'deep', AsGPB(MakePointZM(9, 50, -30, 4, 4326))), (2, 'nowhere', NULL),
  (3, 'shallow', AsGPB(MakePointZM(10, 0, -2, 5, 4326))),
  (4, 'empty', x'47500011E610000001B90B0000000000000000F87F000000000000F87F000000000000F87F000000000000F87F');

CREATE TABLE stations (code TEXT PRIMARY KEY);
SELECT gpkgAddGeometryColumn('stations', 'geom', 'POINT', 0, 0, 4326);
INSERT INTO stations VALUES ('N', AsGPB(MakePoint(9, 50, 4326))), ('S', AsGPB(MakePoint(9, 0, 4326)));

CREATE VIEW named AS SELECT fid, geom, length(name) AS letters FROM soundings;
INSERT INTO gpkg_contents(table_name, data_type, srs_id) VALUES ('named', 'features', 4326), ('dropped', 'attributes', NULL);
INSERT INTO gpkg_geometry_columns VALUES ('named', 'geom', 'POINT', 4326, 1, 1);

SELECT gpkgCreateTilesTable('backdrop', 4326, -180, -90, 180, 90)
)sql";

constexpr char kKinds[] = "/layers/0", kAreas[] = "/layers/1", kSoundings[] = "/layers/2", kStations[] = "/layers/3",
               kView[] = "/layers/4";

String At(const HttpResult& answer, std::string_view path) { return JsonAt(answer.Json(), path); }

class ForeignFile : public ::testing::Test {
 protected:
  static String Make(const path& file) {
    SqliteConnection connection;
    connection.Open(file.native(), SqliteOpen::create);
    connection.Execute("PRAGMA application_id = 0x47504B47; CREATE TABLE own_notes (note TEXT)");
    connection.Close();
    Spatialite(file, String("PRAGMA synchronous = OFF;") + kOtherProgramsSql);
    return file;
  }

  HttpResult Query(const String& layer, const Parameters& parameters) {
    return client.Get(layer + "/query", parameters);
  }
  HttpResult Apply(const String& layer, Parameters edits) {
    edits.emplace_back("rollbackOnFailure", "true");
    return client.Post(layer + "/applyEdits", edits);
  }

  const TempFolder folder;
  const String file = Make(folder.Path() / "survey.gpkg");
  RunningProgram program{{file}};
  HttpClient client = program.Service("survey");
};

TEST_F(ForeignFile, IsDescribed) {
  const HttpResult root = client.Get("/");
  EXPECT_EQ(At(root, "layers/*/name"), R"(Flächen "alt" d'Or,soundings,stations,named)");
  EXPECT_EQ(At(root, "layers/*/id"), "1,2,3,4");
  EXPECT_EQ(At(root, "tables/*/name"), "kinds");

  const struct {
    const char *layer, *path, *expected;
  } cases[] = {
      {kAreas, "objectIdField", "Nr, laufend"},
      {kAreas, "geometryType", "kelvoGeometryPolygon"},
      {kAreas, "fields/*/name", R"(Höhe, in m,order,a"b,Nr, laufend)"},
      {kSoundings, "hasZ", "true"},
      {kSoundings, "hasM", "true"},
      {kSoundings, "extent/bbox", "[9,0,10,50]"},
      {kStations, "objectIdField", ""},
      {kView, "objectIdField", "fid"},
      {kView, "capabilities", "Query,Extract"},
      {kStations, "capabilities", "Query,Extract"},
      {kKinds, "fields/11/editable", "false"},
      {"/layers", "layers/3/capabilities", "Query,Extract"},
      {kSoundings, "capabilities", "Query,Create,Update,Delete,Uploads,Editing,Extract,Append"},
      {"/", "capabilities", "Query,Create,Update,Delete,Uploads,Editing,Extract,Append"},
  };
  for (const auto& [layer, path, expected] : cases) EXPECT_EQ(At(client.Get(layer), path), expected) << layer << path;
  EXPECT_EQ(
      Replace(At(client.Get(kKinds), "fields/*/type"), "kelvoFieldType", ""),
      "OID,SmallInteger,SmallInteger,Single,Double,BigInteger,DateOnly,Date,Blob,String,BigInteger,BigInteger,String");
}

TEST_F(ForeignFile, IsQueried) {
  const std::pair<String, String> all = {"where", "1=1"}, everything = {"outFields", "*"}, inDegrees = {"inSR", "4326"};
  const struct {
    const char* layer;
    Parameters parameters;
    const char *path, *expected;
  } cases[] = {
      {kKinds,
       {all, everything},
       "features/0/attributes",
       R"({"id":7,"flag":1,"small":2,"single":0.1,"amount":1.25,"big":5000000000,"day":"2020-01-02",)"
       R"("moment":1577934245000,"bytes":"AQI=","code":"abc","loose":42,"twice":4,"stamp":"old"})"},
      {kKinds, {{"where", "moment = TIMESTAMP '2020-01-02 03:04:05'"}, {"returnIdsOnly", "true"}}, "objectIds", "[7]"},
      {kAreas,
       {{"where", R"("a""b" = 'Süd' AND "Höhe, in m" < 2)"}, everything},
       "features/*/attributes",
       R"({"Höhe, in m":1.5,"order":"b","a\"b":"Süd","Nr, laufend":1})"},
      {kAreas,
       {all,
        {"outFields", R"(a"b, "Höhe, in m")"},
        {"orderByFields", "order DESC"},
        {"resultOffset", "1"},
        {"resultRecordCount", "1"}},
       "features/*/attributes",
       R"({"a\"b":"Süd","Höhe, in m":1.5})"},
      {kAreas, {{"geometry", "8,44,10,46"}, inDegrees, {"returnIdsOnly", "true"}}, "objectIds", "[2]"},
      {kAreas,
       {all, {"outFields", R"("Höhe, in m")"}, {"returnDistinctValues", "true"}, {"returnCountOnly", "true"}},
       "count",
       "3"},
      {kAreas,
       {{"objectIds", "1"}, {"outSR", "25832"}, {"returnExtentOnly", "true"}},
       "extent/bbox",
       "[500000,0,500010,10]"},
      {kAreas,
       {{"objectIds", "1"}, {"f", "geojson"}, {"geometryPrecision", "2"}},
       "features/0/geometry/coordinates/0/0",
       "[9,0]"},
      {kAreas, {{"objectIds", "3"}}, "features/0/geometry/coordinates", "[]"},
      {kSoundings,
       {all, {"returnZ", "true"}, {"returnM", "true"}},
       "features/*/geometry/coordinates",
       "[9,50,-30,4],absent,[10,0,-2,5],[]"},
      {kSoundings,
       {{"objectIds", "3"}, {"outSR", "3857"}, {"geometryPrecision", "0"}},
       "features/0/geometry/coordinates",
       "[1113195,0]"},
      {kSoundings, {{"geometry", "-180,-90,180,90"}, {"returnIdsOnly", "true"}}, "objectIds", "[1,3]"},
      {kSoundings,
       {all, everything, {"f", "geojson"}, {"orderByFields", "name"}, {"resultRecordCount", "3"}},
       "features/*/properties/name",
       "deep,empty,nowhere"},
      {kStations, {{"geometry", "8,-1,10,1"}, everything}, "features/*/attributes/code", "S"},
      {kStations, {all, {"orderByFields", "code DESC"}, {"resultOffset", "1"}}, "features/*/attributes/code", "N"},
      {kView, {{"where", "letters = 4"}, everything}, "features/*/attributes", R"({"fid":1,"letters":4})"},
      {kView, {{"geometry", "8,49,10,51"}, everything}, "features/*/attributes", R"({"fid":1,"letters":4})"},
  };
  for (const auto& [layer, parameters, path, expected] : cases) {
    const HttpResult answer = Query(layer, parameters);
    EXPECT_EQ(At(answer, path), expected) << layer << ::testing::PrintToString(parameters) << answer.body;
  }
}

TEST_F(ForeignFile, GivesAsPbfWhatItGivesAsJson) {
  for (const char* layer : {kKinds, kAreas, kSoundings, kStations, kView}) {
    Parameters parameters = {{"where", "1=1"}, {"outFields", "*"}, {"outSR", "3857"}, {"returnZ", "true"}};
    const HttpResult json = Query(layer, parameters);
    parameters.emplace_back("f", "pbf");
    kelvoPBuffer::Answer collection;
    ASSERT_TRUE(collection.ParseFromString(Query(layer, parameters).body)) << layer;
    const kelvoPBuffer::Features& features = collection.features();
    std::vector<String> names;
    for (const auto& field : features.fields()) names.push_back(field.name());
    EXPECT_EQ(Join(names, ","), At(json, "fields/*/name"));
    EXPECT_EQ(features.features_size(), (*Member<ComPtr<IJSONArray>>(json.Json(), "features"))->Count()) << layer;
  }
}

TEST_F(ForeignFile, IsEditedAndStaysValidForItsProgram) {
  const std::vector<String> schema = Spatialite(file, "SELECT name FROM sqlite_master");
  const std::pair<const char*, Parameters> edits[] = {
      {kKinds,
       {{"adds", R"([{"attributes": {"flag": 0, "small": 4, "twice": null, "day": "2021-03-04",
                                     "moment": 1500, "bytes": "Aw=="}}])"},
        {"updates", R"([{"attributes": {"id": 7, "small": 5, "twice": "4"}}])"}}},
      {kAreas,
       {{"adds", R"([{"attributes": {"Höhe, in m": 9, "a\"b": "d'Äcker"},
                      "geometry": {"type": "Polygon", "coordinates": [[[0, 0], [4, 0], [4, 3], [0, 0]]],
                                   "spatialReference": 25832}}])"},
        {"updates", R"([{"attributes": {"Nr, laufend": 2, "order": "z"}}])"},
        {"deletes", "1,3"}}},
      {kSoundings,
       {{"adds", R"([{"geometry": {"type": "Point", "coordinates": [1, 2, 3, 4]}}])"},
        {"updates", R"([{"attributes": {"fid": 4}, "geometry": {"type": "Point", "coordinates": [5, 6, 7, 8]}},
                        {"attributes": {"fid": 3}, "geometry": {"type": "Point", "coordinates": []}}])"},
        {"deletes", "1"}}},
  };
  for (const auto& [layer, form] : edits) {
    const HttpResult answer = Apply(layer, form);
    EXPECT_EQ(answer.At("addResults/0/success"), "true") << answer.body;
  }
  ASSERT_EQ(program.Stop(), 0);

  EXPECT_THAT(
      Spatialite(file, "SELECT id, twice, day, moment, hex(bytes), typeof(loose), stamp FROM kinds ORDER BY id"),
      ElementsAre("7|10|2020-01-02|2020-01-02 03:04:05|0102|integer|old",
                  "8|8|2021-03-04|1970-01-01T00:00:01.500Z|03|null|FILLED"));
  EXPECT_THAT(Spatialite(file, R"sql(SELECT EnableGpkgMode();
      SELECT "order", "a""b", GeometryType("die Form"), Srid("die Form"), Area("die Form"), IsValid("die Form")
      FROM "Flächen ""alt"" d'Or")sql"),
              ElementsAre("z|Nord|POLYGON|25832|100.0|1", "|d'Äcker|POLYGON|25832|6.0|1"));
  EXPECT_THAT(Spatialite(file, R"(SELECT fid, AsText(GeomFromGPB(geom)), minx, maxy
                                  FROM soundings LEFT JOIN rtree_soundings_geom ON id = fid)"),
              ElementsAre("2|||", "3|||", "4|POINT ZM(5 6 7 8)|5.0|6.0", "5|POINT ZM(1 2 3 4)|1.0|2.0"));
  EXPECT_THAT(Spatialite(file, "PRAGMA integrity_check; PRAGMA foreign_key_check; SELECT CheckGeoPackageMetaData()"),
              ElementsAre("ok", "1"));
  EXPECT_EQ(Spatialite(file, "SELECT name FROM sqlite_master"), schema);
}

TEST_F(ForeignFile, RefusesEditsThatItCannotHold) {
  const std::vector<String> before = Spatialite(file, ".dump\nSELECT 1");
  const std::pair<const char*, const char*> refused[] = {
      {kStations, R"({"attributes": {"code": "W"}})"},
      {kView, R"({"attributes": {"letters": "1"}})"},
      {kKinds, R"({"attributes": {"code": "new"}}, {"attributes": {"code": "abc"}})"},
      {kKinds, R"({"attributes": {"stamp": null}})"},
      {kSoundings, R"({"geometry": {"type": "Point", "coordinates": [1, 2]}})"},
  };
  for (const auto& [layer, features] : refused) {
    const HttpResult answer = Apply(layer, {{"adds", Format("[%s]", features)}});
    EXPECT_GE(answer.status, 400) << features << answer.body;
    EXPECT_EQ(answer.At("error/code"), std::to_string(answer.status));
  }
  EXPECT_EQ(Spatialite(file, ".dump\nSELECT 1"), before);
}

TEST(PlainSqlFile, WithoutOptionalTablesIsServedAndEdited) {
  const auto data = TestGeodatabase::Foreign(
      ForeignFeatures("Wege 'neu'", "LINESTRING", "name TEXT") +
      Format(
          R"(INSERT INTO "Wege 'neu'" VALUES (-3, %1, 'below'), (0, %1, 'zero'), (7, x'4711', 'corrupt'),
            (5000000000, NULL, 'far');)",
          ShapeLiteral(Line({{0, 0}, {1, 1}}))));
  const String file = UnopenedCopy(data, "ways.gpkg");
  const RunningProgram program({file});
  HttpClient client = program.Service("ways");
  const HttpResult edited = client.Post(
      "/layers/0/applyEdits", {{"adds", R"([{"geometry": {"type": "LineString", "coordinates": [[1, 0], [0, 1]]}}])"},
                               {"updates", R"([{"attributes": {"fid": 0, "name": "none"}},
          {"attributes": {"fid": 7}, "geometry": {"type": "LineString", "coordinates": [[1, 0], [0, 1]]}}])"},
                               {"deletes", "5000000000"}});
  EXPECT_EQ(edited.At("deleteResults/0/success"), "true") << edited.body;
  EXPECT_EQ(client.Get("/layers/0/query", {{"geometry", "0,0,2,2"}, {"returnIdsOnly", "true"}}).At("objectIds"),
            "[-3,0,7,5000000001]");
  EXPECT_THAT(Spatialite(file, R"(SELECT name, AsText(GeomFromGPB(geom)) FROM "Wege 'neu'" WHERE fid >= 0)"),
              ElementsAre("none|LINESTRING(0 0, 1 1)", "corrupt|LINESTRING(1 0, 0 1)", "|LINESTRING(1 0, 0 1)"));
}

// GDAL puts the islands of a shapefile into a column of single polygons.
TEST(PlainSqlFile, AnIslandThatAQueryGaveCanBeSentBack) {
  Shape county = ShapeOf(Box(0, 0, 1, 1));
  county.AddPart(ShapeOf(Box(5, 5, 6, 6)));
  const auto data =
      TestGeodatabase::Foreign(ForeignFeatures("counties", "POLYGON", "name TEXT") +
                               Format("INSERT INTO counties(geom) VALUES(%s);", ShapeLiteral(MakeGeometry(county))));
  const String file = UnopenedCopy(data, "counties.gpkg");
  const RunningProgram program({file});
  HttpClient client = program.Service("counties");
  const String given = client.Get("/layers/0/query", {{"where", "1=1"}}).At("features/0");
  for (const char* operation : {"updateFeatures", "addFeatures"}) {
    const HttpResult answer = client.Post(Format("/layers/0/%s", operation), {{"features", "[" + given + "]"}});
    EXPECT_EQ(answer.status, 200) << answer.body;
  }
  EXPECT_EQ(GdalScript(file, R"py(
layer = data.GetLayer(0)
print(ogr.GeometryTypeToName(layer.GetGeomType()), *(row.geometry().GetGeometryCount() for row in layer)))py"),
            "Multi Polygon 2 2\n");
}

// Clients that know of no reference draw in degrees.
TEST(PlainSqlFile, TheFirstHouseOfALayerWithoutAReferenceKeepsItsCorners) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("houses", "POLYGON", "name TEXT", 0));
  const RunningProgram program({UnopenedCopy(data, "houses.gpkg")});
  HttpClient client = program.Service("houses");
  const String house =
      "[[[8.5,47.3],[8.5001,47.3],[8.5001,47.30004],[8.50004,47.30004],[8.50004,47.3001],[8.5,47.3001],[8.5,47.3]]]";
  client.Post("/layers/0/addFeatures",
              {{"features", Format(R"([{"geometry": {"type": "Polygon", "coordinates": %s}}])", house)}});
  EXPECT_EQ(client.Get("/layers/0/query", {{"where", "1=1"}}).At("features/0/geometry/coordinates"), house);
}

TEST_F(ForeignFile, AMapOverItOffersNoEditsWhenItIsReadOnly) {
  ASSERT_EQ(program.Stop(), 0);
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  const String map = folder.Path() / "fixed.map.json";
  WriteWholeFile(map, R"({"kelvoMap": 1, "database": "survey.gpkg", "layers": [{"id": 0, "source": "soundings"}]})");
  const RunningProgram fixed({map});
  HttpClient reader = fixed.Service("fixed");
  EXPECT_EQ(reader.Get("/").At("capabilities"), "Query,Extract");
  EXPECT_EQ(reader.Get("/layers/0").At("capabilities"), "Query,Extract");
  EXPECT_EQ(reader.Get("/layers/0").At("supportsCalculate"), "false");
}

TEST(PlainSqlFile, WithShapesOfAllKindsIsServedUntilOneIsCorrupt) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("things", "GEOMETRY", "name TEXT"));
  const String file = UnopenedCopy(data, "things.gpkg");
  Spatialite(file, R"(ALTER TABLE things ADD COLUMN size REAL GENERATED ALWAYS AS (ST_Area(GeomFromGPB(geom)));
      INSERT INTO things(fid, geom) VALUES (1, AsGPB(GeomFromText('POINT(1 1)'))),
        (2, AsGPB(GeomFromText('GEOMETRYCOLLECTION(POINT(3 3), LINESTRING(0 0, 4 4))'))))");
  const RunningProgram program({file});
  HttpClient client = program.Service("things");
  const auto ask = [&](Parameters parameters) {
    parameters.insert(parameters.end(), {{"where", "1=1"}, {"outFields", "*"}});
    return client.Get("/layers/0/query", parameters);
  };
  EXPECT_EQ(At(ask({}), "features/*/geometry/type"), "Point,LineString");
  EXPECT_EQ(At(ask({{"geometry", "2,1,3,2.5"}}), "features/*/attributes/fid"), "2");

  Spatialite(file, "INSERT INTO things(fid, geom) VALUES (42, x'47500001000000000101')");
  const Parameters reads[] = {{},
                              {{"f", "geojson"}},
                              {{"f", "pbf"}},
                              {{"outSR", "4326"}},
                              {{"geometry", "0,0,9,9"}},
                              {{"returnExtentOnly", "true"}}};
  for (const Parameters& read : reads) {
    const HttpResult answer = ask(read);
    EXPECT_GE(answer.status, 400);
    EXPECT_THAT(answer.body, ::testing::HasSubstr("row 42 of things")) << ::testing::PrintToString(read);
  }
}

class OutsideEdits : public ::testing::Test {
 protected:
  OutsideEdits() {
    const auto wells = data.Create(Class("wells").Points().Text("name").History(Registration::BranchVersioned));
    for (const char* name : {"first", "second"}) Insert(wells, {{"name", name}, {"shape", Point(1, 1)}});
    file = UnopenedCopy(data, "wells.gpkg");
    WriteWholeFile(configuration, R"({"services": [{"name": "wells", "map": "wells.gpkg",
        "properties": {"enableQueryResponseCaching": true},
        "extensions": {"Orvane": {"properties": {"enableQueryResponseCaching": true}}}}]})");
  }

  // Gives its moment.
  static String AddWell(HttpClient& client, const char* name) {
    const String adds = Format(R"([{"attributes": {"name": "%s"}}])", name);
    return client.Post("/layers/0/applyEdits", {{"adds", adds}, {"returnEditMoment", "true"}}).At("editMoment");
  }

  static String Names(HttpClient& client, Parameters parameters = {}) {
    parameters.insert(parameters.end(), {{"where", "1=1"}, {"outFields", "name"}, {"cacheHint", "true"}});
    return At(client.Get("/layers/0/query", parameters), "features/*/attributes/name");
  }

  void EditOutside() {
    Spatialite(file, R"(SELECT EnableGpkgMode();
        INSERT INTO wells(name, shape) VALUES ('outside', GeomFromText('POINT(50 60)', 3857));
        UPDATE wells SET name = 'renamed' WHERE name = 'first';
        DELETE FROM wells WHERE name = 'second')");
  }

  void ExpectHistory(HttpClient& client, const String& before) {
    EXPECT_EQ(Names(client), "renamed,ours,outside");
    EXPECT_EQ(Names(client, {{"geometry", "49,59,51,61"}}), "outside");
    const String after = AddWell(client, "later");
    Spatialite(file, "DELETE FROM wells");
    EXPECT_EQ(Names(client, {{"historicMoment", before}}), "first,second,ours");
    EXPECT_EQ(Names(client, {{"historicMoment", after}}), "renamed,ours,outside,later");
    EXPECT_EQ(Names(client), "");
  }

  TestGeodatabase data;
  String file, configuration = data.Folder() / "host.json";
};

TEST_F(OutsideEdits, WhileServedReachAnswersAndHistory) {
  const RunningProgram program({configuration});
  HttpClient client = program.Service("wells");
  const String before = AddWell(client, "ours");
  EXPECT_EQ(Names(client), "first,second,ours");
  EditOutside();
  ExpectHistory(client, before);
}

TEST_F(OutsideEdits, ReachCountsLimitsAndExtents) {
  const RunningProgram program({configuration});
  HttpClient client = program.Service("wells");
  const auto ask = [&](const char* key, const char* value) {
    return client.Get("/layers/0/query", {{"where", "1=1"}, {key, value}});
  };
  constexpr char kLimit[] = R"([{"statisticType": "exceedslimit", "name": "over", "limit": 2}])";
  EXPECT_EQ(ask("outStatistics", kLimit).At("features/0/attributes/over"), "0");
  Spatialite(file, "INSERT INTO wells(shape) VALUES (AsGPB(MakePoint(50, 60, 3857)))");
  EXPECT_EQ(ask("outStatistics", kLimit).At("features/0/attributes/over"), "1");
  EXPECT_EQ(ask("returnCountOnly", "true").At("count"), "3");
  EXPECT_EQ(ask("returnExtentOnly", "true").At("extent/bbox"), "[1,1,50,60]");
}

TEST_F(OutsideEdits, BetweenStartsReachAnswersAndHistory) {
  RunningProgram first({configuration});
  HttpClient firstClient = first.Service("wells");
  const String before = AddWell(firstClient, "ours");
  ASSERT_EQ(first.Stop(), 0);
  EditOutside();
  const RunningProgram second({configuration});
  HttpClient client = second.Service("wells");
  ExpectHistory(client, before);
}

}  // namespace
}  // namespace kelvo::test
