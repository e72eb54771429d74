// Files as others publish them go all the way that the README shows, and GDAL reads every value again.

#include "support/foreign_file.h"

#include "base/process.h"
#include "office.h"
#include "support/gdal.h"

namespace kelvo::test {
namespace {

using Story = Office;

struct PublishedFile {
  // The extension decides how the file comes to be: for .shp the content is still CSV text, which
  // GDAL turns into a shapefile first.
  String name, content;
  String columns;  // the first is the one that is edited
};

// Excerpts of real ones, each with what made it hard.
const PublishedFile kFiles[] = {
    // A ring that nobody closed, at the edge of the world.
    {"data.csv",
     "lake,level,area,WKT\n"
     "7333-W,2,87.3725530987,\"POLYGON ((-180 65.393473,-179.765833 65.428333,-179.954167 65.385556,-180 "
     "65.321635))\"\n"
     "7333-E,2,12.5,\"POLYGON ((179 65.3,180 65.321635,180 65.393473,179 65.3))\"\n",
     "lake,level,area"},
    // Names in many languages, and missing values.
    {"data.geojson",
     R"({"type": "FeatureCollection", "features": [
     {"type": "Feature", "properties": {"town": "São Paulo", "people": 18845000},
      "geometry": {"type": "Point", "coordinates": [-46.626966, -23.556734]}},
     {"type": "Feature", "properties": {"town": "Nukuʻalofa", "people": null},
      "geometry": {"type": "Point", "coordinates": [-175.220564, -21.138512]}},
     {"type": "Feature", "properties": {"town": "서울", "people": 9796000}, "geometry": null}]})",
     "town,people"},
    // Metres, and a track that has only begun.
    {"data.shp",
     "track,speed,WKT\nALLISON,35.5,\"LINESTRING (421391.58 4662335.33,421398.74 4662235.31)\"\n"
     "BARRY,,\"MULTILINESTRING ((421405.65 4662113.08,421410.6 4662067.27),(421443.16 4661768.42,421524 4662344.9))\"\n"
     "CHANTAL,20,LINESTRING (421443.16 4661768.42)\n",
     "track,speed"},
};

// Prints the rows of the first file, then a "But" block for each other file whose rows differ, so
// one comparison covers them all. Formats may reorder rows, keep numbers as text or close a ring.
// Rows are therefore sorted, "2" and 2 both become 2.0, empty text becomes None, and a shape is
// the set of its 2D corners, whatever their order or parts. A .geodatabase is renamed on disk to
// .gpkg, so its old path is gone afterwards.
constexpr char kRead[] = R"py(
import os, sys, zipfile
from osgeo import gdal
gdal.UseExceptions()
gdal.PushErrorHandler("CPLQuietErrorHandler")

def corners(shape):
    if shape is None:
        return set()
    parts = [corners(shape.GetGeometryRef(i)) for i in range(shape.GetGeometryCount())]
    return set.union({shape.GetPoint_2D(i) for i in range(shape.GetPointCount())}, *parts)

def plain(value):
    try:
        return float(value)
    except (TypeError, ValueError):
        return value or None

def read(file):
    if file.endswith(".geodatabase"):
        os.rename(file, file + ".gpkg")
        file += ".gpkg"
    if file.endswith(".zip"):
        packed = [name for name in zipfile.ZipFile(file).namelist() if name.endswith(".gpkg")]
        file = "/".join(["/vsizip", file] + packed)
    data = gdal.OpenEx(file, gdal.OF_VECTOR, open_options=["HEADERS=FORCE"] if file.endswith("xlsx") else [])
    rows = [str([plain(row.GetField(column)) for column in columns.split(",")] + sorted(corners(row.GetGeometryRef())) * bool(shapes))
            for layer in [data.GetLayer(i) for i in range(data.GetLayerCount())] for row in layer]
    return "\n".join(sorted(rows))

columns, shapes, first, *others = sys.argv[1:]
rows = read(first)
print(rows)
for file in others:
    if read(file) != rows:
        print("But", file, "has", read(file), sep="\n")
)py";

// The rows of the first file, and of others that have not the same.
String Read(const String& columns, const std::vector<String>& files, bool shapes = true) {
  // The order matches the unpacking of sys.argv[1:] in the script. An empty second argument is
  // false in Python, and a list of corners times False is empty.
  std::vector<String> command = {"/usr/bin/python3", "-c", kRead, columns, shapes ? "shapes" : ""};
  command.insert(command.end(), files.begin(), files.end());
  return Gdal(command);
}

TEST_F(Story, AFileOfOthersIsLoadedEditedTakenAlongRenewedAndHandedOutWhole) {
  for (const auto& [name, content, columns] : kFiles) {
    SCOPED_TRACE(name);
    const path source = folder.Path() / name;
    if (source.extension() == ".shp") {
      WriteWholeFile(folder.Path() / "tracks.csv", content);
      Gdal({"ogr2ogr", source, folder.Path() / "tracks.csv", "-oo", "KEEP_GEOM_COLUMNS=NO", "-oo",
            "AUTODETECT_TYPE=YES", "-nlt", "LINESTRING", "-a_srs", "EPSG:32618"});
    } else {
      WriteWholeFile(source, content);
    }
    // Taken from the source before it is loaded, as the measure for the renewed data and the
    // exports.
    const String published = Read(columns, {source});
    ASSERT_EQ(Convert(source), data);
    Prepare(R"("history": "branches")");
    Serve();

    const String edited = columns.substr(0, columns.find(','));
    Edit(0, {{"updates", Format(R"([{"attributes": {"fid": 1, "%s": "office"}}])", edited)}});
    // The rows lie outside the box from 0 to 100 that TakeReplica asks for by default, and one has
    // no shape at all, so the whole layer is requested.
    FieldCopy copy = TakeReplica({{"layerQueries", R"({"0": {"queryOption": "all"}})"}});
    copy.Run(Format("UPDATE data SET %s = 'field' WHERE fid = 2", edited));
    Synchronise(copy);
    EXPECT_THAT(Values(0, edited), ::testing::StartsWith("office,field"));

    // Next month's shapefile has lost its reference.
    std::filesystem::remove(path(source).replace_extension("prj"));
    // The source was never edited, so "office" and "field" have to give way to the published
    // values.
    Renew(source);
    String rows;
    // Waits for up to 1000 pauses of 20 ms, about 20 seconds. The file is read only when the layer
    // answers 200, and rows that do not match yet are read again.
    for (int pauses = 0; pauses < 1000 && rows != published; ++pauses, SleepFor(20)) {
      if (Ask(kFeatures, "/0").status == 200) rows = Read(columns, {data});
    }
    EXPECT_EQ(rows, published);
    Synchronise(copy);
    // The copy still held the edits until it was synchronised just before. A file that differs
    // adds its block to the text, so this equality speaks for all five.
    EXPECT_EQ(Read(columns, {copy.Path(), Export("sqlite"), Export("filegdb"), Export("geojson"), Export("shapefile")}),
              published);
    // The published rows include corners, so a comparison of values alone needs its own reading of
    // the source.
    const String values = Read(columns, {source}, false);
    EXPECT_EQ(Read(columns, {Export("csv"), Export("excel"), Export("kml")}, false), values);
    // The next round makes a new file at the same path. After the last round none is left, so
    // TearDown has nothing to check.
    StopServing();
    std::filesystem::remove(data);
  }
}

TEST_F(Story, MetresThatNameNoReferenceAreAlsoDrawnInTheField) {
  const path source = folder.Path() / "data.csv";
  WriteWholeFile(source, "name,WKT\nHall,POINT (566300 5889200)\n");
  Convert(source);
  Prepare(R"("history": "branches")");
  Serve();
  FieldCopy copy = TakeReplica({{"layerQueries", R"({"0": {"queryOption": "all"}})"}});
  // There is one row to select from, so this adds one shed, at the very place of the hall.
  copy.Run("INSERT INTO data(name, geom) SELECT 'Shed', geom FROM data");
  Synchronise(copy);
  EXPECT_EQ(Values(0, "name"), "Hall,Shed");
}

}  // namespace
}  // namespace kelvo::test
