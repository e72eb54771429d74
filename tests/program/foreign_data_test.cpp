/*
 * Writes small files in the formats of other programs, turns them into GeoPackages with Convert,
 * and reads the results back through GDAL's tools or the running program. Where a conversion needs
 * a decision or cannot help, the tests check the words that WhatIsSaidOf returns instead. All
 * files of a test lie in the fixture's temporary folder, so names within one test must not collide
 * unless the collision is the point.
 */
#include <gmock/gmock.h>

#include "base/archive.h"
#include "base/text.h"
#include "support/foreign_file.h"
#include "support/gdal.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

class ForeignData : public ::testing::Test {
 protected:
  // Returns the full path, so that a call can stand where a file is expected. A second call with
  // the same name replaces the content.
  path Write(std::string_view name, std::string_view content) const {
    WriteWholeFile(folder.Path() / name, content);
    return folder.Path() / name;
  }

  // A sheet of texts, with its headings in the first row.
  path WriteSheet(std::string_view name, std::string_view content) const {
    // The CSV takes the stem of the sheet and stays beside it: kinds.xlsx leaves a kinds.csv. A
    // sheet called merged.xlsx would therefore overwrite the merged.csv of another case.
    const path sheet = folder.Path() / name;
    Gdal({"ogr2ogr", sheet, Write(sheet.stem().native() + ".csv", content)});
    return sheet;
  }

  const TempFolder folder;
};

TEST_F(ForeignData, ThePrintedCommandKeepsEveryValue) {
  // GDAL alone would guess from the first megabyte.
  String lateText = "id,code\n";
  while (lateText.size() < 1'100'000) lateText += "7,123456789012\n";
  // About 73,000 rows of 15 bytes come before this one, and in all of them code looks like a
  // number. A type chosen from the first megabyte would have no room for 32a.
  lateText += "8,32a\n";
  // Numbers become texts here: the versions of GDAL differ in which of them they quote.
  const struct {
    // The sql runs on the converted file, and rows is its output without the heading. Where the
    // source has its own geom column, the shape moves to geom_. A fid that occurs twice must not
    // cost a row, so both Oak and Elm come back with 7. The postcode 01067 keeps its zero, and
    // 3000000000 is beyond 32 bits.
    String name, content, sql, rows;
  } cases[] = {
      {"trees.csv", "name,postcode,lon,lat\nOak,01067,13.7,51.1\n",
       "SELECT name, postcode, ST_X(geom), ST_SRID(geom) || '' FROM trees", "Oak,\"01067\",13.7,\"4326\""},
      {"mayor's trees.txt", "name;stop_lat;stop_lon;height;planted\nOak;51,1;13,7;7,5;2024-05-01\n",
       "SELECT name, ST_X(geom), height, planted FROM \"mayor's trees\"", "Oak,13.7,7.5,2024/05/01"},
      {"codes.csv", lateText, "SELECT code FROM codes WHERE id = 8", "32a"},
      {"wells.csv", "fid,geom,phone,lon,lat\nA7,0101,+4935112345,+13.7,+51.1\n",
       "SELECT fid, geom, 'T' || phone, ST_X(geom_) FROM wells", "A7,\"0101\",T+4935112345,13.7"},
      {"merged.csv", "fid,fid_,name\n7,1,Oak\n7,1,Elm\n", "SELECT 'F' || fid, name FROM merged", "F7,Oak\nF7,Elm"},
      {"merged_too.xlsx", "fid,name\n7,Oak\n7,Elm\n", "SELECT 'F' || fid, name FROM merged_too", "F7,Oak\nF7,Elm"},
      {"joined.geojson", R"({"type": "FeatureCollection", "features": [
          {"type": "Feature", "properties": {"fid": 7, "geom": "a"}, "geometry": {"type": "Point", "coordinates": [1, 2]}},
          {"type": "Feature", "properties": {"fid": 7, "geom": "b"}, "geometry": {"type": "Point", "coordinates": [3, 4]}}]})",
       "SELECT 'F' || fid, geom, ST_X(geom_) FROM joined", "F7,a,1\nF7,b,3"},
      {"cities.csv", "município;população;área\nOlinda;367.902;41,3\n", "SELECT 'T' || população, área FROM cities",
       "T367.902,41.3"},
      {"lakes.csv", "name;depth;area\nUmsee;12.402;0.25\n", "SELECT depth, area FROM lakes", "12.402,0.25"},
      {"words.tsv", "name\tkind\nOak\ttree\n", "SELECT name, kind FROM words", "Oak,tree"},
      {"metres.csv", "x,y,number\n570000.5,5900000,3000000000\n", "SELECT ST_X(geom), number || '' FROM metres",
       "570000.5,\"3000000000\""},
      {"lots.csv", "id,geometry\n7,\"POLYGON ((9 50,9 51,8 51,9 50))\"\n8,\n",
       "SELECT id || '', ST_GeometryType(geom), ST_SRID(geom) || '' FROM lots", "\"7\",MULTIPOLYGON,\"4326\"\n\"8\",,"},
      {"roads.geojson", R"({"type": "FeatureCollection", "features": [
          {"type": "Feature", "properties": {}, "geometry": {"type": "LineString", "coordinates": [[0, 0], [1, 1]]}},
          {"type": "Feature", "properties": {}, "geometry": {"type": "MultiLineString", "coordinates": [[[0, 0], [1, 1]]]}}]})",
       "SELECT DISTINCT ST_GeometryType(geom) FROM roads", "MULTILINESTRING"},
      {"kinds.xlsx", "name,kind\nOak,tree\n", "SELECT name, kind FROM kinds", "Oak,tree"},
      {"sorts.ods", "name,kind\nOak,tree\n", "SELECT name, kind FROM sorts", "Oak,tree"},
  };
  // This takes the name that trees.csv would most simply be converted to. The conversion has to
  // choose another, and the check after the loop proves that these words survived.
  const path served = Write("trees.gpkg", "This is still in use.");
  for (const auto& [name, content, sql, rows] : cases) {
    const bool isSheet = name.ends_with(".xlsx") || name.ends_with(".ods");
    const path made = Convert(isSheet ? WriteSheet(name, content) : Write(name, content));
    // The sqlite dialect supplies the ST_ functions for any source, and /vsistdout/ sends the CSV
    // to standard output, where it can be compared.
    const String read = Gdal({"ogr2ogr", "-f", "CSV", "/vsistdout/", made, "-dialect", "sqlite", "-sql", sql});
    // Everything up to the first line break is the heading.
    EXPECT_EQ(read.substr(read.find('\n') + 1), rows + "\n") << name;
    EXPECT_GT(RunningProgram({made}).Port(), 0) << name;
  }
  EXPECT_EQ(ReadWholeFile(served), "This is still in use.");
}

// Many programs say nothing of the encoding, or what they say of every file.
TEST_F(ForeignData, TextsOfAShapefileAreReadByTheirBytes) {
  // The literals are split because a hexadecimal escape takes in all hex digits that follow: the c
  // of cker and the d would otherwise become part of the number.
  constexpr char kLatin[] =
      "B\xE4"
      "cker \x80",
                 kPolish[] =
                     "\xA3\xF3"
                     "d\x9F    ";
  const struct {
    const char* texts;
    char language;
    // An empty codePage means that there is no .cpg file at all. Valid UTF-8 wins over any label,
    // and bytes that are not UTF-8 disprove a label that says so. The Polish texts are no guess,
    // because a .cpg or the language byte names their encoding.
    const char *codePage, *read;
    bool isGuess = false;
  } cases[] = {
      {"Bäcker ", 87, "", "Bäcker"},          {"Bäcker ", 0, "ANSI 1252", "Bäcker"}, {kLatin, 87, "", "Bäcker €", true},
      {kLatin, 0, "UTF-8", "Bäcker €", true}, {kPolish, 0, "ANSI 1250", "Łódź"},     {kPolish, '\xC8', "", "Łódź"},
  };
  // The eight signs hold the place for texts of exactly eight bytes, the two-byte ä and the
  // trailing spaces included. A .dbf has records of fixed width, so a text of another length would
  // shift everything after it.
  const path source = Write("names.csv", "name,WKT\n########,POINT (9 50)\n");
  for (const auto& [texts, language, codePage, read, isGuess] : cases) {
    SCOPED_TRACE(Format("%s, %d, %s", read, language, codePage));
    const TempFolder own;
    const path shapes = own.Path() / "towns.shp", table = own.Path() / "towns.dbf";
    Gdal({"ogr2ogr", shapes, source, "-oo", "KEEP_GEOM_COLUMNS=NO"});
    String bytes = Replace(ReadWholeFile(table), "########", texts);
    // Byte 29 of a .dbf header is the language driver, which names the code page.
    bytes[29] = language;
    WriteWholeFile(table, bytes);
    WriteWholeFile(own.Path() / "towns.cpg", codePage);
    // Removing the file, rather than not writing it, also gets rid of one that ogr2ogr may have
    // made.
    if (*codePage == 0) std::filesystem::remove(own.Path() / "towns.cpg");
    const path archive = own.Path() / "packed.zip";
    // Packed only now, so that the archive holds the altered table and the right .cpg, but nothing
    // that the conversions below produce.
    Zip(archive, ListFolder(own.Path()));
    for (const path& file : {shapes, table, archive}) {
      // The line break in the expected text makes sure that the padding is gone from the end of
      // the value.
      EXPECT_THAT(Gdal({"ogrinfo", "-q", "-al", Convert(file)}), HasSubstr(Format("name (String) = %s\n", read)));
      EXPECT_EQ(WhatIsSaidOf(file).find("CP1252 is Western Europe's") != String::npos, isGuess);
    }
  }
}

// An island that is read and sent back is still one.
TEST_F(ForeignData, AreasOfSeveralPartsComeAndGo) {
  // The first area has a property whose value is Point, so a search for geometry types in the raw
  // text would find one that no feature has. Only the second has two parts.
  constexpr char kLots[] = R"({"type": "FeatureCollection", "features": [
    {"type": "Feature", "properties": {"type": "Point"}, "geometry": {"type": "Polygon",
      "coordinates": [[[0, 0], [0, 1], [1, 1], [0, 0]]]}},
    {"type": "Feature", "properties": {"type": "b"}, "geometry": {"type": "MultiPolygon",
      "coordinates": [[[[0, 0], [0, 1], [1, 1], [0, 0]]], [[[5, 5], [5, 6], [6, 6], [5, 5]]]]}}]})";
  const path json = Write("lots.geojson", kLots);
  // The spaces in folder and file have to survive the conversion, the archive and the name of the
  // service.
  const path shapes = folder.Path() / "old town" / "lots and more.shp";
  CreateFolder(shapes.parent_path());
  Gdal({"ogr2ogr", shapes, json});
  const path archive = folder.Path() / "packed.zip";
  // With sh -c the next argument becomes $0, so the path of the folder needs no quoting of its
  // own. The shapefile lies one folder deep in the archive.
  Gdal({"sh", "-c", "cd \"$0\" && python3 -m zipfile -c packed.zip 'old town'", folder.Path()});

  for (const path& source : {json, shapes, path(shapes).replace_extension("dbf"), archive}) {
    const path made = Convert(source);
    EXPECT_EQ(GdalComplaints(made), "") << source;
    const RunningProgram program({made});
    HttpClient layer = program.Service(made.stem().native());
    const String island = layer.Get("/0/query?where=type='b'").At("features/0");
    // The feature goes back just as it was received, so whatever form the query gives to an area
    // of several parts must also be accepted by the update.
    const String sent = layer.Post("/0/updateFeatures", {{"features", "[" + island + "]"}}).body;
    EXPECT_THAT(sent, HasSubstr("\"success\":true")) << source;
    const HttpResult kept = layer.Get("/0/query?where=type='b'");
    EXPECT_EQ(kept.At("features/0/geometry/type"), "MultiPolygon") << source;
    // Index 1 is the second part, and [6,6] occurs nowhere else in the data.
    EXPECT_THAT(kept.At("features/0/geometry/coordinates/1"), HasSubstr("[6,6]")) << source;
  }
}

// The other layers of its file keep theirs.
TEST_F(ForeignData, ALayerInMetresWithoutAReferenceSaysHowToGiveItOne) {
  const path file = Convert(Write("mayor's poles.csv", "x,y,name\n570000,5900000,Oak\n"));
  // Adds a layer with a reference to the same file. What is said of the file must then concern the
  // poles alone.
  Gdal({"ogr2ogr", "-update", "-a_srs", "EPSG:4326", "-nln", "trees", file,
        Write("trees.csv", "id,WKT\n1,POINT (9 50)\n")});
  const auto ask = [](const path& served, Parameters asked) {
    asked.emplace_back("where", "1=1");
    return RunningProgram({served}).Service(served.stem().native()).Get("/layers/0/query", asked).body;
  };
  EXPECT_THAT(ask(file, {}), HasSubstr("[570000,5900000]"));
  EXPECT_THAT(ask(file, {{"outSR", "4326"}}), HasSubstr("ogr2ogr -overwrite -a_srs"));

  const String said = WhatIsSaidOf(file);
  EXPECT_THAT(said, Not(HasSubstr("'trees'")));
  const size_t start = said.find("ogr2ogr");
  ASSERT_NE(start, said.npos) << said;
  // Takes the rest of the line from ogr2ogr on, or of the whole text if no line break follows. The
  // ellipsis stands where the user puts a code.
  const String command = Replace(said.substr(start, said.find('\n', start) - start), "…", "25832");
  Gdal({"sh", "-c", "cd \"$0\" && " + command, folder.Path()});
  // In EPSG:25832 the easting 570000 lies 70 km east of the 9 degree meridian. At this latitude
  // that is a little over one degree, hence a longitude of about 10.05.
  EXPECT_THAT(ask(folder.Path() / "new.gpkg", {{"outSR", "4326"}}), HasSubstr("[10.0"));
}

TEST_F(ForeignData, WhatNoCommandHelpsIsToldInWords) {
  CreateFolder(folder.Path() / "county.gdb");
  const std::pair<path, const char*> cases[] = {
      {Write("torn.csv", "a,b\n1,2,3\n"), "Line 2 of 'torn.csv' cannot be read: it has 3 values, the header 2."},
      {Write("latin.csv", "a,b\n\xe4,2\n"), "it is not UTF-8"},
      {Write("names.csv", "name\nOak\n"), "It has a single column"},
      {folder.Path() / "county.gdb", "It holds no GeoPackage."},
      {Write("town.qgz", "PK"), "Name the GeoPackage that the project shows."},
  };
  for (const auto& [file, said] : cases) EXPECT_THAT(WhatIsSaidOf(file), HasSubstr(said)) << file;
}

}  // namespace
}  // namespace kelvo::test
