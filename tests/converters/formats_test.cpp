// What each format makes of values, shapes and names.

#include "base/log.h"
#include "exports.h"
#include "geometry/geometry.h"

namespace kelvo::test {
namespace {

using testing::_;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

// In a file as another program leaves it: no history, no global ids, and names that fit nowhere.
TestGeodatabase AwkwardValues() {
  // The first row has values that are easily bent: 9007199254740993 is 2^53 + 1, which no double
  // can hold, 0.10000000149011612 is what a float makes of 0.1, and the label has a comma, quotes,
  // markup and a line feed. The second is null throughout, its shape included. The third has a
  // text that looks like a formula and a date before 1900.
  return TestGeodatabase::Foreign(
      ForeignFeatures("spots", "POINT",
                      "größe_in_metern DOUBLE, größe_in_fuß FLOAT, label TEXT(14), n MEDIUMINT, big INTEGER, "
                      "seen DATETIME, day DATE, photo BLOB") +
      Format(R"(INSERT INTO spots(geom, größe_in_metern, größe_in_fuß, label, n, big, seen, day, photo) VALUES
                (%s, 1.5e-20, 0.10000000149011612, 'Öl,"ß" <&>' || char(10) || 'äöü', -7, 9007199254740993,
                 '2020-05-01T13:45:10.250Z', '2021-02-03', x'00FF'),
                (NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL),
                (%s, 1e30, 1234567.89, '<r>=1+1</r>', 0, 5, '1850-01-02T00:00:00.000Z', NULL, NULL))",
             ShapeLiteral(Point(9.5, 53.25)), ShapeLiteral(Point(-70, -33))));
}

// The name tries to climb out of its folder and has signs that files or sheets do not allow.
constexpr char kAwkwardMap[] = R"({"layers": [{"id": 0, "name": "../Süd: a.b/[c]", "source": "spots"}]})";

TEST(ExportedValues, InCSV) {
  const TestGeodatabase data = AwkwardValues();
  ExportService service(data, kAwkwardMap);
  // Nulls come out as empty texts, the blob gets no column, and the coordinates follow as x and y.
  // In the file name each sign other than a letter becomes "_": the "../" in front gives three of
  // them.
  EXPECT_THAT(
      ReadBack(service.Export("csv"), "*"),
      ElementsAre("# ___Süd__a_b__c_.csv", "fid|größe_in_metern|größe_in_fuß|label|n|big|seen|day|x|y",
                  R"(1|1.5e-20|0.1|Öl,"ß" <&>\näöü|-7|9007199254740993|2020-05-01 13:45:10.250|2021-02-03|9.5|53.25)",
                  "2|||||||||", "3|1e+30|1234567.89|<r>=1+1</r>|0|5|1850-01-02 00:00:00||-70|-33"));
  // The format "s" puts a "T" before the time and drops the fraction of a second.
  EXPECT_THAT(ReadBack(service.Export("csv", R"("replicaOptions": {"exportDateTimeFormat": "s"})"), "fid,seen"),
              ElementsAre(_, "1|2020-05-01T13:45:10", "2|", "3|1850-01-02T00:00:00"));
}

TEST(ExportedValues, InAWorkbook) {
  const TestGeodatabase data = AwkwardValues();
  ExportService service(data, kAwkwardMap);
  const path file = service.Export("excel");
  EXPECT_THAT(file.filename().native(), MatchesRegex(R"(_Süd__a_b_\[c\]_[0-9]{8}T[0-9]{6}Z\.xlsx)"));
  // The sheet keeps ten characters of the name and adds "_" and 19 digits, 30 in all and so within
  // the 31 that Excel allows. The type is chosen for each cell, not for the column: numbers in
  // Excel are doubles, so 2^53 + 1 is written as text while 5 stays a number, and a day in 1850 is
  // text because Excel's dates start in 1900.
  EXPECT_THAT(
      ReadWorkbook(file),
      ElementsAre(
          MatchesRegex(R"(# \.\._Süd_ a\._[0-9]{17}00)"),
          "'fid'|'x'|'y'|'größe_in_metern'|'größe_in_fuß'|'label'|'n'|'big'|'seen'|'day'",
          R"(1|9.5|53.25|1.5e-20|0.1|'Öl,"ß" <&>\näöü'|-7|'9007199254740993'|2020-05-01 13:45:10.250000|'2021-02-03')",
          "2|None|None|None|None|None|None|None|None|None",
          "3|-70|-33|1e+30|1234567.89|'<r>=1+1</r>'|0|5|'1850-01-02'|None"));
}

TEST(ExportedValues, InGeoJSON) {
  const TestGeodatabase data = AwkwardValues();
  ExportService service(data, kAwkwardMap);
  const path file = service.Export("geojson");
  // These coordinates are in degrees already, so the document has no "crs", unlike one in
  // EPSG:3857.
  EXPECT_EQ(KeysOf(service.DocumentAt(file).json), "type,features");
  // Times are milliseconds since 1970, negative before it: 1850-01-02 is 43,828 days earlier,
  // hence -3786739200000. The two bytes of the photo are in Base64.
  EXPECT_THAT(
      ReadBack(file, "fid,größe_in_metern,größe_in_fuß,label,big,seen,day,photo,shape"),
      ElementsAre(_,
                  R"(1|1.5e-20|0.1|Öl,"ß" <&>\näöü|9007199254740993|1588340710250|2021/02/03|AP8=|POINT (9.5 53.25))",
                  "2|null|null|null|null|null|null|null|null",
                  "3|1e+30|1234567.89|<r>=1+1</r>|5|-3786739200000|null|null|POINT (-70 -33)"));
}

TEST(ExportedValues, InKML) {
  const TestGeodatabase data = AwkwardValues();
  ExportService service(data, kAwkwardMap);
  // The photo is asked for but has no field in KML, and `ReadBack` skips names that the layer
  // lacks, so the rows have eight values for nine names. A time at midnight is written as a day
  // alone.
  EXPECT_THAT(
      ReadBack(service.Export("kml"), "fid,größe_in_metern,größe_in_fuß,label,n,big,seen,photo,shape"),
      ElementsAre("# ___Süd__a_b__c_.kmz",
                  R"(1|1.5e-20|0.1|Öl,"ß" <&>\näöü|-7|9007199254740993|2020-05-01 13:45:10.250|POINT (9.5 53.25))",
                  "2|null|null|null|null|null|null|null",
                  "3|1e+30|1234567.89|<r>=1+1</r>|0|5|1850-01-02|POINT (-70 -33)"));
}

TEST(ExportedValues, InAShapefile) {
  const TestGeodatabase data = AwkwardValues();
  ExportService service(data, kAwkwardMap);
  // Names in a DBF have at most 10 bytes, and "ö" and "ß" take two each: "größe_in" fills them
  // exactly. The second field would get the same name, so it is cut to "größe_" and ends in "_1".
  // The time of day is lost from "seen", and "big" is stored as a double, which makes
  // 9007199254740993 an even ...992.
  EXPECT_THAT(
      ReadBack(service.Export("shapefile"), "*"),
      ElementsAre("# ___Süd__a_b__c_.dbf", "fid|größe_in|größe__1|label|n|big|seen|day",
                  R"(1|1.5e-20|0.1|Öl,"ß" <&>\näöü|-7|9007199254740992.0|2020/05/01|2021-02-03)",
                  "2|null|null|null|null|null|null|null", "3|1e+30|1234567.89|<r>=1+1</r>|0|5.0|1850/01/02|null"));
}

TEST(ExportedValues, ThatAFormatCannotSpellLeaveItsFileReadable) {
  // Row 1 has a control character, a byte that is not UTF-8 and an infinite number. Row 2 has "a"
  // and 40,000 times "ü", since `hex` writes two digits for each of the 20,000 bytes. Row 3 has a
  // plain text that looks like an escape of Excel.
  const auto data = TestGeodatabase::Foreign(
      ForeignFeatures("spots", "POINT", "label TEXT, size DOUBLE") +
      "INSERT INTO spots(label, size) VALUES ('a' || char(1) || CAST(x'FF' AS TEXT) || 'z', 9e999),"
      "('a' || replace(hex(zeroblob(20000)), '0', 'ü'), 1), ('a_x000D_b', 2)");
  ExportService service(data);
  const std::vector<String> sheet = ReadWorkbook(service.Export("excel"));
  EXPECT_THAT(sheet.at(2), MatchesRegex("1\\|None\\|None\\|'a\uFFFD\uFFFDz'\\|'[Ii]nf.*'"));
  // The limit of a cell counts characters: in bytes this text is almost twice as long.
  EXPECT_EQ(CountChars(Split(sheet.at(3), "'").at(1)), 32'767u);
  // As it stands in the file: this reader leaves the code to its caller.
  EXPECT_THAT(sheet.at(4), HasSubstr("'a_x005F_x000D_b'"));
  EXPECT_THAT(ReadBack(service.Export("kml"), "label"), Contains("a\uFFFD\uFFFDz"));
  EXPECT_THAT(service.AskExport("geojson", "").At("warnings/0"), HasSubstr("in 1 of its rows an infinite number"));

  // From here on the long text is the first row, which is why it is found at 1 below.
  data.Sql("DELETE FROM spots WHERE fid = 1");
  const String kept = ReadBack(service.Export("shapefile"), "label").at(1);
  // 1 + 126 * 2 = 253 bytes. One more "ü" would need 255 where 254 are allowed, and half a
  // character must not be written.
  EXPECT_EQ(kept, "a" + Replace(String(126, 'u'), "u", "ü"));
  for (const char* format : {"Excel", "SHAPEFILE"}) {
    EXPECT_THAT(service.log.Texts(kLogDegraded), Contains(HasSubstr(Format("too long for the format %s", format))));
  }
}

// Metres of 3857 for whole degrees near the equator.
constexpr double kOne = 111'319.49, kOneNorth = 111'325.14, kTwoNorth = 222'684.21, kThreeNorth = 334'111.17;

TEST(ExportedShapes, KeepTheirHolesPartsAndPlaceOnTheEarth) {
  TestGeodatabase data;
  // Outer ring and hole run in the same direction here, while the islands below have the outer
  // ring reversed. A writer that told holes by their direction would get one of the two wrong.
  const Vertices outer = {{0, 0}, {3 * kOne, 0}, {3 * kOne, kThreeNorth}, {0, kThreeNorth}};
  const Vertices hole = {{kOne, kOneNorth}, {2 * kOne, kOneNorth}, {2 * kOne, kTwoNorth}};
  Shape islands = ShapeOf(Polygon({{outer.rbegin(), outer.rend()}, hole}));
  islands.AddPart(ShapeOf(Polygon({{{5 * kOne, 0}, {6 * kOne, 0}, {6 * kOne, kOneNorth}}})));
  const auto land = data.Create(Class("land").Polygons());
  Insert(land, {{"shape", Polygon({outer, hole})}});
  Insert(land, {{"shape", MakeGeometry(islands)}});
  ExportService service(data);

  for (const char* format : {"geojson", "kml", "shapefile"}) {
    for (const char* members : {"", R"("replicaSR": 25831)"}) {
      // With 25831 the file holds metres of another projection. `ReadBack` turns them back into
      // degrees, rounds to three decimals and normalizes the order of rings and points, so one
      // text fits all six cases.
      EXPECT_THAT(ReadBack(service.Export(format, members), "shape"),
                  ElementsAre(_, "POLYGON ((0 0,0 3,3 3,3 0,0 0),(1 1,2 1,2 2,1 1))",
                              "MULTIPOLYGON (((0 0,0 3,3 3,3 0,0 0),(1 1,2 1,2 2,1 1)),((5 0,6 1,6 0,5 0)))"))
          << format << members;
    }
  }
  // CSV has columns for points only, so polygons leave just the ids.
  EXPECT_THAT(ReadBack(service.Export("csv"), "*"), Contains("object_id|global_id"));
}

TEST(ExportedShapes, OfNoReferenceAreInDegreesWhereTheyMayBe) {
  // In a GeoPackage `srs_id` 0 means geographic coordinates of an undefined reference. Both tables
  // state it, so both are changed. The numbers must arrive as they are, since there is nothing to
  // transform them from.
  const auto data = TestGeodatabase::Foreign(
      ForeignFeatures("spots", "POINT", "") +
      Format("INSERT INTO spots(geom) VALUES (%s); UPDATE gpkg_geometry_columns SET srs_id = 0;"
             "UPDATE gpkg_contents SET srs_id = 0",
             ShapeLiteral(Point(9.5, 53.25))));
  ExportService service(data);
  for (const char* format : {"geojson", "kml"})
    EXPECT_THAT(ReadBack(service.Export(format), "shape"), ElementsAre(_, "POINT (9.5 53.25)")) << format;
}

TEST(ExportedShapes, KeepHeightsAndMeasuresAndFollowArcs) {
  TestGeodatabase data;
  const auto pipes = data.Create(Class("pipes").Shapes(GeometryType::Polyline, kWgs84, true, true));
  // Two points of four numbers each: x, y, height and measure.
  const Shape pipe{GeometryType::Polyline, true, true, {1, 2, 3, 4, 5, 6, 7, 8}, {{.end = 2}}};
  Insert(pipes, {{"shape", MakeGeometry(pipe)}});
  // Half a circle with a radius of 0.01 degrees, from (0, 0) over (0.01, 0.01) to (0.02, 0).
  Shape arc{.type = GeometryType::Polyline};
  arc.AddVertex({0, 0});
  arc.AddArc({0.01, 0.01}, {0.02, 0});
  Insert(data.Create(Class("bends").Lines(kWgs84)), {{"shape", MakeGeometry(arc)}});
  ExportService service(data);

  // GeoJSON and KML have no place for measures and keep the heights; a shapefile keeps both.
  const std::pair<const char*, const char*> cases[] = {{"geojson", "LINESTRING Z (1 2 3,5 6 7)"},
                                                       {"kml", "LINESTRING Z (1 2 3,5 6 7)"},
                                                       {"shapefile", "LINESTRING ZM (1 2 3 4,5 6 7 8)"}};
  for (const auto& [format, wkt] : cases) {
    EXPECT_THAT(ReadBack(service.Export(format), "raw"), ElementsAre(_, wkt));
    // None of these formats knows arcs, so the curve becomes a chain of short lines. Its points
    // are counted by the commas in the WKT; a writer that kept the ends alone would give 2.
    EXPECT_GT(Split(ReadBack(service.Export(format, R"("layers": "1")"), "raw").at(1), ",").size(), 50u) << format;
  }
}

TEST(ExportedShapes, OfMixedKindsGetAShapefileForEachKind) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("things", "GEOMETRY", "") +
                                             Format("INSERT INTO things(geom) VALUES (%s), (%s), (NULL), (%s)",
                                                    ShapeLiteral(Line({{1, 2}, {3, 4}})), ShapeLiteral(Point(5, 6)),
                                                    ShapeLiteral(Line({{7, 8}, {9, 9}}))));
  ExportService service(data);
  // A shapefile holds one kind of shape, hence the two files. The row without a shape fits either
  // and must be in exactly one, here with the points. The fids show which rows went where.
  EXPECT_THAT(ReadBack(service.Export("shapefile"), "fid,shape"),
              ElementsAre("# things-lines.dbf", "1|LINESTRING (1 2,3 4)", "4|LINESTRING (7 8,9 9)",
                          "# things-points.dbf", "2|POINT (5 6)", "3|null"));
}

TEST(ExportedShapes, AreDrawnInKMLAsTheMapDrawsThem) {
  TestGeodatabase data;
  const auto land = data.Create(Class("land").Polygons().Text("use").Double("size"));
  Insert(land, {{"use", "wood"}, {"size", 10}, {"shape", Box(0, 0, 9, 9)}});
  Insert(land, {{"use", "field"}, {"size", 11}, {"shape", Box(0, 0, 9, 9)}});
  Insert(land, {{"shape", Box(0, 0, 9, 9)}});
  // Gives "name#RRGGBBAA" for each row: the display name, then the nine characters after
  // "BRUSH(fc:" in GDAL's style. The first line, which names the file, is dropped.
  const auto fills = [&](std::string_view renderer, std::string_view members = "") {
    ExportService service(data, Format(R"({"layers": [{"id": 0, "source": "land", "displayField": "use",
                                           "renderer": {"symbol": {"color": "#999999"}, %s}}]})",
                                       renderer));
    std::vector<String> rows = ReadBack(service.Export("kml", members), "Name,style");
    for (String& row : rows)
      row = String(SplitOnce(row, '|').first) + String(SplitOnce(row, "BRUSH(fc:").second.substr(0, 9));
    return Join(std::span(rows).subspan(1), " ");
  };
  constexpr char kByUse[] = R"("type": "uniqueValues", "fields": ["use"], "classes": [
      {"value": "wood", "symbol": {"color": "#11223344"}}, {"value": "<Null>", "symbol": {"color": "#550000"}}])";
  // "field" matches no class and takes the symbol of the renderer itself, while a null has its own
  // class "<Null>". A colour without alpha becomes opaque: #550000 is read as #550000FF.
  EXPECT_EQ(fills(kByUse), "wood#11223344 field#999999FF null#550000FF");
  // "use" is not among the fields asked for, so it may show neither as a name nor through the
  // colour of its class: all rows get the common symbol.
  EXPECT_EQ(fills(kByUse, R"("layerQueries": {"0": {"fields": "size"}})"), "null#999999FF null#999999FF null#999999FF");
  // The upper end of a class belongs to it: 10 is drawn by the first class and 11 by the second,
  // while a null falls in none.
  EXPECT_EQ(fills(R"("type": "classBreaks", "fields": ["size"], "classes": [
      {"from": 0, "to": 10, "symbol": {"color": "#000001"}}, {"from": 10, "to": 20, "symbol": {"color": "#000002"}}])"),
            "wood#000001FF field#000002FF null#999999FF");
}

TEST(ExportedNames, OfFilesStayApart) {
  TestGeodatabase data;
  // Neither table gets a row: a layer without rows must still have its files.
  data.Create(Class("a").Lines());
  data.Create(Class("b").Lines());
  // "A-B" and "a b" become "A_B" and "a_b", which would be one file where case does not count, so
  // both get the id of their layer. "A" and "B" do not collide and stay as they are.
  const struct {
    const char *format, *first, *second, *names;
  } cases[] = {{"csv", "Roads", "Roads", "RoadsL0.csv RoadsL3.csv"},
               {"csv", "A-B", "a b", "A_BL0.csv a_bL3.csv"},
               {"kml", "Roads", "Roads", "Roads_ 0.kmz Roads_ 3.kmz"},
               {"shapefile", "A", "B", "A.cpg A.dbf A.prj A.shp A.shx B.cpg B.dbf B.prj B.shp B.shx"}};
  for (const auto& [format, first, second, names] : cases) {
    ExportService service(data, Format(R"({"layers": [{"id": 0, "name": "%s", "source": "a"},
                                                      {"id": 3, "name": "%s", "source": "b"}]})",
                                       first, second));
    EXPECT_THAT(PythonLines("import sys, zipfile; print(*zipfile.ZipFile(sys.argv[1]).namelist())",
                            service.Export(format, AllOf({0, 3}))),
                ElementsAre(names));
  }
}

TEST(ExportedNames, OfCoordinatesGiveWayToFields) {
  TestGeodatabase data;
  const auto wells = data.Create(Class("wells").Text("a").Points().Integer("X"));
  Insert(wells, {{"a", "b"}, {"X", 7}, {"shape", Point(1, 2)}});
  const String id(ValueOf(wells, 1, "global_id").Text());
  ExportService service(data);
  // The field "X" takes the name "x" from the coordinate, as case does not count, and the
  // coordinate becomes "x_1". In CSV "y" is free and stays; the workbook below renames the pair
  // together and puts it in the place of the shape, not at the end.
  EXPECT_THAT(ReadBack(service.Export("csv"), "*"),
              ElementsAre(_, "object_id|a|X|global_id|x_1|y", "1|b|7|" + id + "|1|2"));
  EXPECT_THAT(ReadWorkbook(service.Export("excel")),
              ElementsAre(_, "'object_id'|'a'|'x_1'|'y_1'|'X'|'global_id'", "1|'b'|1|2|7|'" + id + "'"));
  EXPECT_THAT(ReadBack(service.Export("shapefile"), "global_id"), ElementsAre(_, id));
}

TEST(ExportedCodes, BecomeTheirDescriptionsWhenAsked) {
  TestGeodatabase data;
  const auto trees = data.Create(Class("trees").Points().Double("code", Codes("heights", {{1.5, "low"}})));
  // The code 1 means "clay" in the first subtype, "steel" in the second and nothing in the third,
  // so a description can be found only together with the kind of the same row.
  Class wanted = Class("pipes").Points().SubtypeField("kind").Integer("code");
  wanted.info.fields[wanted.info.subtypeField].type = FieldType::SmallInteger;
  wanted.Subtype(1, "water", {}, {{"code", Codes("wet", {{1, "clay"}})}});
  wanted.Subtype(2, "gas", {}, {{"code", Codes("dry", {{1, "steel"}})}});
  const auto pipes = data.Create(wanted.Subtype(3, "other"));
  Insert(trees, {{"code", 1.5}});
  Insert(trees, {{"code", 1.5}});
  Insert(trees, {});
  // 4 is not in the domain of the heights; such a value must come out as it is.
  data.Sql("UPDATE trees SET code = 4 WHERE object_id = 2");
  for (const int kind : {1, 2, 3}) Insert(pipes, {{"kind", kind}, {"code", 1}});
  ExportService service(data);

  // The archive is read in the order of names, so pipes come before trees. The trees have no
  // "kind", so their rows are code and x alone, and the last has neither.
  EXPECT_THAT(
      ReadBack(service.Export("csv", R"("layers": "0,1", "exportFieldDomainDescription": true)"), "kind,code,x"),
      ElementsAre(_, "water|clay|", "gas|steel|", "other|1|", _, "low|", "4|", "|"));
  EXPECT_THAT(ReadBack(service.Export("csv", R"("layers": "1")"), "kind,code"), ElementsAre(_, "1|1", "2|1", "3|1"));
  // The same wish, now inside "replicaOptions". Only "code" is asked for, so the writer has to
  // read "kind" to find the description and yet leave it out of the file.
  const String asked = R"("layers": "1,0", "replicaOptions": {"exportFieldDomainDescription": true},
                          "layerQueries": {"1": {"fields": ["code"]}})";
  const Answer features = service.DocumentAt(service.FileOf(service.AskExport("geojson", asked)));
  // Pipes come first as the request names layer 1 first; the empty end is the tree without a code.
  EXPECT_EQ(features.At("features/*/properties/code"), "clay,steel,1,low,4,");
  EXPECT_THAT(features.body, Not(HasSubstr("kind")));
  EXPECT_THAT(ReadWorkbook(service.Export("excel", asked)), Contains(HasSubstr("'steel'")));
}

}  // namespace
}  // namespace kelvo::test
