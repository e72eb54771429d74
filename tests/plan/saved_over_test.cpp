/*
 * Saves changed, reduced or converted data over the layer parks by ogr2ogr and checks what becomes
 * of its reference, columns, rules, rows and related data. The usual path is to insert rows,
 * export them with Write, perhaps edit the layer meanwhile, and bring the file back with SaveOver,
 * which also makes the service look. The export leaves out the keys in nearly all cases, so rows
 * have to be recognised by their values and places, present or past. A kept object_id means that a
 * row was recognised, a new one that it was not. After a save the layer is opened again before it
 * is checked.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/following.h"
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "geometry/geometry.h"
#include "geometry/projection.h"
#include "support/gdal.h"
#include "support/plans.h"

// Next month's data, saved over a prepared layer: they say what the layer is, and the history says who its rows are.
namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// The label comes from the rule, and shape_length and shape_area are filled by the service, so
// they must come out right although the new data lack them.
constexpr char kParks[] = R"json({"history": "branches", "spatialReference": 25832, "tables": [
    {"name": "parks", "geometry": "Polygon", "attachments": true, "tracking": true, "fields": [
       {"name": "name", "type": "String"}, {"name": "benches", "type": "Integer"}, {"name": "label", "type": "String"},
       {"name": "shape_length", "type": "Double"}, {"name": "shape_area", "type": "Double"}],
     "rules": [{"name": "labels", "kind": "Calculation", "field": "label", "expression": "UPPER(name)"}]},
    {"name": "roads"}]})json";

// What another office sends next month.
String Write(const TestGeodatabase& data, const String& sql) {
  // The file has the same path at each call, and the former one is removed first. A path kept from
  // an earlier call therefore names the newest export, so the last use of a file must come before
  // the next Write.
  const String file = data.Folder() / "next.gpkg";
  std::filesystem::remove(file);
  Gdal({"ogr2ogr", "-nln", "parks", "-sql", sql, file, data.Path()});
  return file;
}

// The options go in right behind the program's name. The look of the service is included; a test
// that runs Gdal itself has to call FollowOthers on its own.
void SaveOver(const TestGeodatabase& data, const String& file, const std::vector<String>& options = {}) {
  std::vector<String> command{"ogr2ogr", "-overwrite", "-nln", "parks", data.Path(), file};
  command.insert(command.begin() + 1, options.begin(), options.end());
  Gdal(command);
  FollowOthers(data.Get());
}

// The numbers are taken as they are: the reference is only attached, and nothing is projected.
Shape BoxIn(int32_t reference, double xMin, double yMin, double xMax, double yMax) {
  Shape box = ShapeOf(Box(xMin, yMin, xMax, yMax));
  box.reference = Reference(reference);
  return box;
}

Variant BoxAt(int32_t reference, double x, double y, double size) {
  return MakeGeometry(BoxIn(reference, x, y, x + size, y + size));
}

TEST(SavedOver, TheNewDataSayWhereALayerLiesAndItsPastFollows) {
  const PlannedGeodatabase data(kParks);
  const auto parks = data.Open("parks");
  Insert(parks, {{"name", "Elm"}, {"shape", BoxAt(25832, 566000, 5933000, 100)}});
  const Moment before = data->GetMoment();
  // The version branches off before Elm is moved, so in it Elm still stands at 566000.
  const ComPtr<IVersion> version = query<IVersion>(data.Get())->CreateVersion({"plans", -1});
  const auto drawn = query<IWorkspace>(version)->OpenTable("parks");
  Insert(drawn, {{"name", "Ash"}, {"shape", BoxAt(25832, 567000, 5933000, 100)}});
  Update(parks, 1, {{"shape", BoxAt(25832, 568000, 5933000, 100)}});

  SaveOver(data, Write(data, "SELECT name, shape FROM parks"), {"-t_srs", "EPSG:4326"});
  const auto saved = data.Open("parks");
  EXPECT_EQ(saved->GetSpatialReference()->Code(), 4326);
  Insert(saved, {{"name", "Oak"}, {"shape", BoxAt(25832, 569000, 5933000, 100)}});
  // Each park alone in its street, in degrees.
  const auto namesAt = [](ITable* table, double x) {
    // The street reaches 10 metres beyond a park of 100 on each side. That of 566000 ends at
    // 566110, far from the next, which begins at 566990.
    Shape street = BoxIn(25832, x - 10, 5932990, x + 110, 5933110);
    Project(&street, Reference(4326));
    String names;
    const ComPtr<ICursor> found = table->Search({.geometry = street}, false);
    for (const String& name : Rows(found, "name")) names += name + " ";
    return names;
  };
  const auto past = OpenTableAt(saved, "", before), later = OpenTableAt(saved, version->GetInfo().name, -1);
  String seen;
  for (ITable* table : {saved.Get(), past.Get(), later.Get()}) {
    for (const double x : {566000, 567000, 568000, 569000}) seen += namesAt(table, x) + "|";
  }
  // One line for each table, with a bar after each of the four streets. Now Elm is in the third
  // and Oak in the fourth; at the former moment Elm is in the first; the version has Elm in the
  // first and Ash in the second. The search is in degrees, so past and version must have been
  // brought into the new reference too.
  EXPECT_EQ(seen,
            "||Elm |Oak |"
            "Elm ||||"
            "Elm |Ash |||");
}

TEST(SavedOver, ALayerRoundItsOwnOriginIsNotTakenForDegreesWhenTheNewDataNameNoReference) {
  const PlannedGeodatabase data(kParks);
  Insert(data.Open("parks"), {{"name", "Elm"}, {"shape", Box(0, 0, 10, 5)}});
  // Coordinates from 0 to 10 would pass for degrees as well. Without a reference in the file, the
  // layer keeps the one it had.
  SaveOver(data, Write(data, "SELECT name, shape FROM parks"), {"-a_srs", "NONE"});
  const auto saved = data.Open("parks");
  EXPECT_EQ(saved->GetSpatialReference()->Code(), 25832);
  EXPECT_EQ(saved->Count({.geometry = BoxIn(25832, 1, 1, 2, 2)}), 1);
}

TEST(SavedOver, ALayerOfATopologyStaysInItsReference) {
  const PlannedGeodatabase data(R"({"history": "branches", "spatialReference": 25832, "tables": [
      {"name": "parks", "geometry": "Polygon"}], "topologies": [{"name": "cover", "rules": [
      {"rule": "NoOverlap", "table": "parks"}]}]})");
  Insert(data.Open("parks"), {{"shape", BoxAt(25832, 566000, 5933000, 100)}});
  // The file comes in degrees, but the layer keeps its reference, and the shapes are brought back
  // into it: the search box lies 10 to 20 metres inside the park.
  SaveOver(data, Write(data, "SELECT shape FROM parks"), {"-t_srs", "EPSG:4326"});
  const auto saved = data.Open("parks");
  EXPECT_EQ(saved->GetSpatialReference()->Code(), 25832);
  EXPECT_EQ(saved->Count({.geometry = BoxIn(25832, 566010, 5933010, 566020, 5933020)}), 1);
  EXPECT_EQ(GdalComplaints(data.Path()), "");
}

TEST(SavedOver, ColumnsAreThoseOfTheNewDataAndThoseThatTheServiceFills) {
  const PlannedGeodatabase data(kParks);
  const auto parks = data.Open("parks");
  for (const char* name : {"Elm", "Ash"}) Insert(parks, {{"name", name}, {"benches", 3}, {"shape", Box(0, 0, 10, 5)}});
  // NAME differs from the former column in its letters alone and goes on as name. trees is new,
  // and benches goes because the file lacks it. A box of 10 by 5 gives a length of 30 and an area
  // of 50.
  SaveOver(data, Write(data, "SELECT name AS NAME, '4' AS trees, shape FROM parks WHERE name = 'Elm'"));
  const auto saved = data.Open("parks");
  EXPECT_EQ(saved->Info()->fields[saved->Info()->fields.Find("name")].name, "name");
  EXPECT_EQ(saved->Info()->fields.Find("benches"), -1);
  EXPECT_THAT(Rows(saved, "name, trees, label, shape_length, shape_area"), ElementsAre("Elm|4|ELM|30|50"));
  Insert(saved, {{"name", "Oak"}, {"shape", Box(0, 0, 2, 2)}});
  EXPECT_THAT(Rows(saved, "name, label, shape_length, shape_area", "name = 'Oak'"), ElementsAre("Oak|OAK|8|4"));

  // Points have no measures.
  SaveOver(data, Write(data, "SELECT name, shape FROM parks"),
           {"-dialect", "SQLITE", "-sql", "SELECT name, ST_Centroid(shape) FROM parks"});
  const TableInfoPtr info = data.Open("parks")->Info();
  EXPECT_EQ(info->fields[info->shape].geometryType, GeometryType::Point);
  // The insert must not fail for want of a length or an area.
  Insert(data.Open("parks"), {{"name", "Yew"}, {"shape", Point(1, 1)}});
}

TEST(SavedOver, TheShapesKeepTheirNameWhateverTheNewDataCallThem) {
  const PlannedGeodatabase data(kParks);
  Insert(data.Open("parks"), {{"name", "Elm"}, {"shape", Box(0, 0, 10, 5)}});
  const String next = Write(data, "SELECT name, shape AS place, 'round' AS shape FROM parks");
  // In the new table the shapes are called place, and a column of texts has their former name. The
  // shapes get the name shape back, and the texts have to make way as shape_1.
  Gdal({"ogr2ogr", "-overwrite", "-nln", "parks", "-lco", "GEOMETRY_NAME=place", data.Path(), next});
  // The index is made on the names of the moment, texts first and shapes second. It must follow
  // both columns to their new names, not stay with the names.
  data.Sql("CREATE INDEX forms ON parks(shape, place)");
  FollowOthers(data.Get());
  const auto saved = data.Open("parks");
  EXPECT_THAT(Rows(saved, "object_id, name, shape_1, shape_area"), ElementsAre("1|Elm|round|50"));
  EXPECT_EQ(std::ranges::count(saved->Info()->fields, FieldType::Geometry, &Field::type), 1);
  EXPECT_THAT(data.Sql("SELECT name FROM pragma_index_info('forms')"), ElementsAre("shape_1", "shape"));

  // The other way round: they come under the name of a column of numbers, and a park that has moved is another.
  const String moved = Write(data, "SELECT name, shape FROM parks");
  Gdal({"ogr2ogr", "-overwrite", "-nln", "parks", "-lco", "GEOMETRY_NAME=benches", "-dialect", "SQLITE", "-sql",
        "SELECT name, ST_Translate(shape, 50, 0, 0) FROM parks", data.Path(), moved});
  FollowOthers(data.Get());
  // The park is 10 wide and has moved by 50, too far to be the same, so it gets number 2.
  EXPECT_THAT(Rows(data.Open("parks"), "object_id, name, shape_area"), ElementsAre("2|Elm|50"));
}

TEST(SavedOver, ARuleWhoseColumnIsGoneStopsTheEditsOfItsLayerAlone) {
  const PlannedGeodatabase data(R"({"history": "archive", "tables": [{"name": "roads"}, {"name": "parks",
      "geometry": "Polygon", "fields": [{"name": "name", "type": "String"}, {"name": "kind", "type": "String"}],
      "rules": [{"name": "known", "kind": "Constraint", "expression": "kind IS NOT NULL"}]}]})");
  Insert(data.Open("parks"), {{"name", "Elm"}, {"kind", "a"}, {"shape", Box(0, 0, 1, 1)}});
  SaveOver(data, Write(data, "SELECT name, shape FROM parks"));
  // The broken rule of parks may stop neither the edits of roads nor the reading of parks.
  Insert(data.Open("roads"), {});
  const auto parks = data.Open("parks");
  EXPECT_THAT(Rows(parks, "name"), ElementsAre("Elm"));
  EXPECT_TRUE(Failed(Guarded([&] { Insert(parks, {{"name", "Oak"}}); })));
  EXPECT_EQ(TakeErrorInfo().value().description, "The rule 'known' cannot be read: Field 'kind' does not exist.");
  // The plan gives the rule a new expression under its old name; after the next look the layer can
  // be edited again.
  Prepare(data, R"({"tables": [{"name": "parks", "rules": [{"name": "known", "expression": "name IS NOT NULL"}]}]})");
  FollowOthers(data.Get());
  Insert(data.Open("parks"), {{"name", "Oak"}});
}

TEST(SavedOver, ARowIsTheOneThatSaysTheSameWhereverItStands) {
  const PlannedGeodatabase data(kParks);
  const auto parks = data.Open("parks");
  // Two of them are alike.
  for (const char* name : {"Elm", "Ash", "Yew", "Yew"}) {
    const int64_t id = Insert(parks, {{"name", name}, {"benches", 2}, {"shape", Box(0, 0, 1, 1)}});
    parks->GetAttachments()->Add(id, {.name = Format("%d", id), .data = "."});
  }
  String images;
  // Lists name, benches and attachment of each row, and also notes the count of kelvo_h1 in
  // `images`, which thus belongs to the latest call. An attachment is named after the number its
  // row had at first, so a mix-up of rows shows.
  const auto photos = [&] {
    images = data.Sql("SELECT count(*) FROM kelvo_h1").at(0);
    return Join(data.Sql("SELECT p.name || coalesce(benches, '') || ' ' || coalesce(a.name, '') FROM parks p LEFT JOIN "
                         "parks_attachments a ON a.parent_global_id = p.global_id ORDER BY p.object_id"),
                ", ");
  };
  const String rows = "SELECT name, benches, shape FROM parks";
  const String january = Write(data, rows);
  SaveOver(data, january);
  EXPECT_EQ(photos(), "Elm2 1, Ash2 2, Yew2 3, Yew2 4");
  const String before = images;
  // The same file once more must change nothing, so kelvo_h1 may not gain a row.
  SaveOver(data, january);
  EXPECT_EQ(photos(), "Elm2 1, Ash2 2, Yew2 3, Yew2 4");
  EXPECT_EQ(images, before) << "the file does not grow";

  // A crew has counted anew, which January's file does not know.
  Update(data.Open("parks"), 2, {{"benches", 5}});
  // Ash has 5 benches by now and 2 in the file, so it can be recognised only by what it said
  // before. That the polygons come as multipolygons must not matter either.
  SaveOver(data, january, {"-nlt", "PROMOTE_TO_MULTI"});
  EXPECT_EQ(photos(), "Elm2 1, Ash2 2, Yew2 3, Yew2 4");

  // Oak stands first and has the shape of Elm, but it says something else and gets a new row
  // without an attachment. Only the second Yew is left, yet the file does not say which one it
  // was. Of two rows that are alike the first is taken, so the one with attachment 3 stays.
  SaveOver(data, Write(data, "SELECT 'Oak' AS name, 7 AS benches, shape FROM parks WHERE name = 'Elm' UNION ALL " +
                                 rows + " WHERE object_id <> 3"));
  EXPECT_EQ(photos(), "Elm2 1, Ash2 2, Yew2 3, Oak7 ");
}

TEST(SavedOver, ARowIsTheSameInWhateverFormatItComes) {
  const PlannedGeodatabase data(R"({"history": "archive", "spatialReference": 25832, "tables": [
      {"name": "parks", "geometry": "Polygon", "fields": [{"name": "name", "type": "String"},
         {"name": "note", "type": "String"}, {"name": "width", "type": "Double"}, {"name": "slope", "type": "Single"},
         {"name": "opened", "type": "DateOnly"}, {"name": "seen", "type": "Date"}]}]})");
  double x = 566000.0512;
  // The notes differ in what formats like to lose: a blank at the end, and an empty text against a
  // null. The widths and places have more digits than a format may keep.
  for (const Variant& note : {Variant("new"), Variant("with a blank "), Variant(""), Variant()}) {
    x += 100 / 3.;
    Insert(data.Open("parks"), {{"name", "Elm"},
                                {"note", note},
                                {"width", x / 7},
                                {"slope", 1 / 7.},
                                {"opened", "2024-05-01"},
                                {"seen", "2024-05-02T10:20:30Z"},
                                {"shape", BoxAt(25832, x, x, 7.7)}});
  }
  const std::vector<String> ids = Rows(data.Open("parks"), "object_id, global_id");
  const std::vector<String> formats[] = {{"geojson", "-lco", "RFC7946=YES"},
                                         {"geojson", "-sql",
                                          "SELECT name, note, width, slope, opened || 'T00:00:00+02:00' AS opened, "
                                          "seen, shape FROM parks"},
                                         {"csv", "-lco", "GEOMETRY=AS_WKT"},
                                         {"tab"},
                                         {"fgb"},
                                         {"gpkg", "-dim", "XYZ"},
                                         {"shp"}};
  // Each round exports what the round before has left, so the losses of the formats could add up.
  // The time set for the shapefile is 22:00 on the 2nd in UTC, while the day written is the 3rd.
  for (const std::vector<String>& format : formats) {
    // A shapefile gets the day that is written there, not that of UTC.
    if (format[0] == "shp") data.Sql("UPDATE parks SET seen = '2024-05-03T00:00:00+02:00' WHERE object_id = 2");
    const path next = data.Folder() / ("next." + format[0]);
    const char* const rows = "SELECT name, note, width, slope, opened, seen, shape FROM parks ORDER BY width DESC";
    std::vector<String> command{"ogr2ogr", next, data.Path()};
    command.insert(command.end(), format.begin() + 1, format.end());
    if (std::ranges::count(format, "-sql") == 0) command.insert(command.end(), {"-sql", rows});
    // It warns of the times that the format has no room for.
    ASSERT_EQ(RunTool(command).exitCode, 0) << format[0];
    // The column of shapes has either name, by the version of GDAL.
    const std::vector<String> asCsv{
        "-a_srs", "EPSG:25832", "-oo", "AUTODETECT_TYPE=YES", "-oo", "GEOM_POSSIBLE_NAMES=WKT,shape"};
    // A CSV file names no reference and no types, so the reference is stated and the types are
    // detected. The others are projected back, which GeoJSON in degrees needs.
    SaveOver(data, next, format[0] == "csv" ? asCsv : std::vector<String>{"-t_srs", "EPSG:25832"});
    EXPECT_EQ(Rows(data.Open("parks"), "object_id, global_id"), ids) << format[0];
    // Midnight at two hours ahead is still 30 April in UTC. A day must be taken as it is written.
    EXPECT_EQ(data.Sql("SELECT opened FROM parks")[0], "2024-05-01") << format[0];
  }
}

TEST(SavedOver, APlaceMayMoveALittleButBringsBackNoRowThatHasGone) {
  const PlannedGeodatabase data(R"({"history": "archive", "spatialReference": 25832, "tables": [
      {"name": "parks", "geometry": "Point", "fields": [{"name": "name", "type": "String"}]}]})");
  // Two of them are half a metre apart.
  for (const double x : {10.05, 10.55, 30.5, 60.})
    Insert(data.Open("parks"), {{"name", "Elm"}, {"shape", Point(x, 0)}});
  const String first = Write(data, "SELECT name, shape FROM parks");
  // Each month is made from the first file, so the shifts do not add up there. All points are
  // called Elm, and only the places tell them apart. A shift of 0.3 keeps rows 3 and 4. In the
  // third month 1 and 2 return at their exact places, and 4 goes. In the fourth, 60.1 is merely
  // near where 4 was, so it becomes 5. In the fifth, 60 goes to 5, which is there, and not to 4,
  // which is gone. A shift of 1.2 is too far and makes 6.
  const std::pair<const char*, const char*> months[] = {
      {"SELECT name, ST_Translate(shape, 0.004, -0.004, 0) FROM parks ORDER BY ST_X(shape) DESC", "1 2 3 4"},
      {"SELECT name, ST_Translate(shape, 0.3, 0, 0) FROM parks WHERE ST_X(shape) > 20", "3 4"},
      {"SELECT name, shape FROM parks WHERE ST_X(shape) < 50", "1 2 3"},
      {"SELECT name, ST_Translate(shape, 0.1, 0, 0) FROM parks WHERE ST_X(shape) > 20", "3 5"},
      {"SELECT name, shape FROM parks", "1 2 3 5"},
      {"SELECT name, ST_Translate(shape, 1.2, 0, 0) FROM parks WHERE ST_X(shape) > 50", "6"},
  };
  for (const auto& [next, ids] : months) {
    SaveOver(data, first, {"-dialect", "SQLITE", "-sql", next});
    EXPECT_EQ(Join(data.Sql("SELECT object_id FROM parks ORDER BY ST_MinX(shape)"), " "), ids) << next;
  }
}

// Each pair says the same. A client has edited the first of it, and the new file has them in the other order.
TEST(SavedOver, PlacesThatHaveMovedALittleMixUpNoRows) {
  const auto lamp = [](double x, double height) {
    Shape shape{.type = GeometryType::Point, .hasZ = true};
    shape.AddVertex({x, 0, height});
    return MakeGeometry(shape);
  };
  // `moved` is the SQL that makes the new shape, and `which` a WHERE clause or an empty text. The
  // cases make the nearest place a poor guide: points half a metre apart, one box inside another,
  // two lamps that differ in height alone. In the last two the heights are lost or come for the
  // first time, so only x and y can decide.
  const struct {
    const char* what;
    GeometryType type;
    bool hasZ;
    Variant first, second;
    const char *moved, *which;
  } cases[] = {
      {"neighbours", GeometryType::Point, false, Point(10.05, 0), Point(10.55, 0), "ST_Translate(shape, 0.03, 0.03, 0)",
       ""},
      {"the second has gone", GeometryType::Point, false, Point(10.05, 0), Point(10.55, 0),
       "ST_Translate(shape, 0.03, 0.03, 0)", "WHERE was = 1"},
      {"a tank in its wall", GeometryType::Polygon, false, Box(0, 0, 9, 9), Box(1, 1, 8, 8),
       "ST_Translate(shape, 0.03, 0.03, 0)", ""},
      {"lamps on a mast", GeometryType::Point, true, lamp(10, 3), lamp(10, 6), "ST_Translate(shape, 0.03, 0.03, 0.03)",
       ""},
      {"no heights any more", GeometryType::Point, true, lamp(10, 3), lamp(20, 6), "CastToXYZ(CastToXY(shape))", ""},
      {"the first heights", GeometryType::Point, false, Point(10, 0), Point(20, 0),
       "ST_Translate(CastToXYZ(shape), 0, 0, 35)", ""},
  };
  for (const auto& [what, type, hasZ, first, second, moved, which] : cases) {
    SCOPED_TRACE(what);
    TestGeodatabase data;
    const auto parks =
        data.Create(Class("parks").Shapes(type, 25832, hasZ).Text("name").History(Registration::ArchivingOnly));
    for (const Variant& shape : {first, second}) Insert(parks, {{"name", "Elm"}, {"shape", shape}});
    // `was` carries the former number along as an ordinary column, so that the result can be
    // compared with it. The sum makes it a computed value instead of the key.
    const String next = Write(data, "SELECT object_id + 0 AS was, name, shape FROM parks");
    // The edit comes after the export, so row 1 is Oak in the layer and Elm in the file. Row 2 is
    // then the only one that still says Elm, and it must not be taken for the point of row 1.
    Update(parks, 1, {{"name", "Oak"}});
    SaveOver(
        data, next,
        {"-dialect", "SQLITE", "-sql", Format("SELECT was, name, %s FROM parks %s ORDER BY was DESC", moved, which)});
    EXPECT_EQ(data.Sql("SELECT group_concat(object_id || ' ' || was) FROM parks")[0], *which ? "1 1" : "1 1,2 2");
  }
}

TEST(SavedOver, ARowIsTheOneThatLastSaidTheSameWhetherItHasGoneOrNot) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "parks", "fields": [
      {"name": "name", "type": "String"}, {"name": "state", "type": "String"}]}]})");
  const auto parks = data.Open("parks");
  for (int i = 0; i < 2; ++i) Insert(parks, {{"name", "Elm"}, {"state", "open"}});
  Update(parks, 2, {{"state", "closed"}});
  const String next = Write(data, "SELECT name, state FROM parks");
  SaveOver(data, next, {"-where", "name = 'Oak'"});
  // The layer was emptied in between. Row 2 has said both "open" and "closed", and it returns as
  // what it said last.
  SaveOver(data, next);
  EXPECT_THAT(Rows(data.Open("parks"), "object_id, state"), ElementsAre("1|open", "2|closed"));

  for (const char* state : {"dug", "sold"}) Update(data.Open("parks"), 2, {{"state", state}});
  // Row 2 is "sold" now, which the file does not have, but it was "closed" and then "dug". The
  // later of the two names it, and "closed" becomes a new row.
  SaveOver(data,
           Write(data, "SELECT 'Elm' AS name, 'open' AS state UNION SELECT 'Elm', 'closed' UNION SELECT 'Elm', 'dug'"));
  EXPECT_THAT(Rows(data.Open("parks"), "object_id, state"), ElementsAre("1|open", "2|dug", "3|closed"));
}

TEST(SavedOver, DaysMayHaveDotsAndGuidsSmallLetters) {
  const PlannedGeodatabase data(R"({"history": "archive", "tables": [{"name": "parks", "geometry": "Point", "fields": [
      {"name": "opened", "type": "DateOnly"}, {"name": "seen", "type": "Date"}, {"name": "owner", "type": "GUID"}]}]})");
  const char* const owner = "11111111-aaaa-4aaa-8aaa-aaaaaaaaaaaa";
  // With dots the day comes first, with or without zeros, so the first two are 2 March and match
  // the rows inserted below. There is no 30 February, slashes leave open which number is the
  // month, and "unknown" is no day: these three become null.
  const std::vector<String> days{"02.03.2021", "2.3.2021", "30.02.2021", "02/03/2021", "unknown"};
  String next;
  for (size_t i = 0; i < days.size(); ++i) {
    if (i < 2) {
      Insert(data.Open("parks"),
             {{"opened", "2021-03-02"}, {"seen", "2021-03-02T13:45:00Z"}, {"owner", owner}, {"shape", Point(i, 0)}});
    }
    next +=
        Format("%s SELECT '%s' AS opened, '02.03.2021 13:45' AS seen, '%s' AS owner, MakePoint(%d, 0, 3857) AS shape",
               i == 0 ? "" : " UNION ALL", days[i], owner, i);
  }
  // The query makes all its rows from constants; the export only gives ogr2ogr a source to open.
  SaveOver(data, Write(data, "SELECT shape FROM parks"), {"-dialect", "SQLITE", "-sql", next});
  EXPECT_THAT(Rows(data.Open("parks"), "object_id, opened"),
              ElementsAre("1|2021-03-02", "2|2021-03-02", "3|null", "4|null", "5|null"));
  EXPECT_EQ(data.Open("parks")->Count({.where = "seen = TIMESTAMP '2021-03-02 13:45:00'"}), 5);
}

TEST(SavedOver, AColumnThatWasAlwaysEmptyTakesTheTypeOfTheFirstValuesAndKeepsItWhenItIsEmptyAgain) {
  const PlannedGeodatabase data(R"({"history": "branches",
      "domains": [{"name": "masts", "type": "String", "codes": {"3": "Wood"}}],
      "tables": [{"name": "parks", "geometry": "Point", "fields": [
        {"name": "watt", "type": "String"}, {"name": "note", "type": "String"}, {"name": "mast", "type": "String"},
        {"name": "house", "type": "String", "length": 9},
        {"name": "kind", "type": "Integer"}],
        "subtypes": {"field": "kind", "codes": [{"code": 1, "name": "Lamp", "domains": {"mast": "masts"}}]}}]})");
  const auto parks = data.Open("parks");
  Insert(parks, {{"watt", ""}, {"note", "old"}, {"shape", Point(0, 0)}});
  Update(parks, 1, {{"note", Variant()}});
  // All values come as numbers. watt has never had one, so it becomes a column of numbers: as
  // texts, "35" would not be above "9". The others stay texts: note once held "old", the subtype
  // gives mast a domain of texts, and house has a length.
  SaveOver(data, Write(data, "SELECT 35 AS watt, 7 AS note, 3 AS mast, 14 AS house, 1 AS kind, shape FROM parks"));
  EXPECT_EQ(data.Open("parks")->Count({.where = "watt > 9 AND note = '7' AND mast = '3' AND house = '14'"}), 1);
  // An empty text must neither turn watt back into texts nor match the query.
  SaveOver(data, Write(data, "SELECT '' AS watt, shape FROM parks"));
  EXPECT_EQ(data.Open("parks")->Count({.where = "watt > 9"}), 0);
}

TEST(SavedOver, WhatNamesARowByTheTownsNumberStaysWhileARowHasIt) {
  const PlannedGeodatabase data(R"({"history": "archive", "tables": [
      {"name": "parks", "geometry": "Point", "fields": [{"name": "number", "type": "String"}, {"name": "size", "type": "Integer"}]},
      {"name": "visits", "fields": [{"name": "park", "type": "String"}]}, {"name": "owners"}],
    "relationships": [
      {"name": "park_visits", "origin": "parks", "destination": "visits", "originKey": "number", "foreignKey": "park",
       "composite": true},
      {"name": "park_owners", "origin": "parks", "destination": "owners", "originKey": "number", "foreignKey": "park",
       "destinationForeignKey": "owner", "cardinality": "ManyToMany"}]})");
  Insert(data.Open("owners"), {});
  for (const char* number : {"P1", "P2", "P3"}) {
    Insert(data.Open("parks"), {{"number", number}, {"size", 1}, {"shape", Point(0, 0)}});
    Insert(data.Open("visits"), {{"park", number}});
    Insert(data.Open("park_owners"), {{"park", number}, {"owner", 1}});
  }
  String log;
  // The sink holds a reference to `log`, so it is taken away again before the test ends.
  SetLogSink([&](std::string_view line) { log += line; });
  // The comparison adds 1 for P2 alone. P1 stays row 1; P2 has another size, so row 2 goes and row
  // 4 comes. Its visit and its pair stay all the same, because they hang on the number P2, which a
  // row still has. Only P3 leaves no row with its number, so what hangs on it goes too.
  SaveOver(data, Write(data, "SELECT number, size + (number = 'P2') AS size, shape FROM parks WHERE number < 'P3'"));
  SetLogSink({});
  // The visit and the pair of P3.
  EXPECT_THAT(log, HasSubstr("parks anew. New rows: 1. Attachments and related rows that went with former ones: 2."));
  EXPECT_THAT(Rows(data.Open("parks"), "object_id, number"), ElementsAre("1|P1", "4|P2"));
  EXPECT_THAT(Rows(data.Open("visits"), "park"), ElementsAre("P1", "P2"));
  EXPECT_THAT(Rows(data.Open("park_owners"), "park"), ElementsAre("P1", "P2"));
  EXPECT_EQ(data.Open("owners")->Count({}), 1);
}

TEST(SavedOver, GdalUpdatesRowsThatKeepWhatHangsOnThem) {
  const PlannedGeodatabase data(kParks);
  const auto parks = data.Open("parks");
  for (const char* name : {"Elm", "Ash"})
    Insert(parks, {{"name", name}, {"creator", "ann"}, {"shape", Box(0, 0, 1, 1)}});
  // GDAL needs a unique index for -upsert, to find the row that a name belongs to.
  data.Sql("CREATE UNIQUE INDEX park_names ON parks(name)");
  const std::vector<String> ids = Rows(parks, "global_id, creator, label");
  const String next = Write(data, "SELECT name, 8 AS benches, shape FROM parks WHERE name = 'Ash'");
  Gdal({"ogr2ogr", "-upsert", "-nln", "parks", data.Path(), next});
  FollowOthers(data.Get());
  // The file knows neither creator nor global id, and the update in place must leave both as they
  // were.
  EXPECT_EQ(Rows(data.Open("parks"), "global_id, creator, label"), ids);
  EXPECT_THAT(Rows(data.Open("parks"), "benches, shape_area"), ElementsAre("null|1", "8|1"));
}

}  // namespace
}  // namespace kelvo::test
