#pragma once

#include "support/gdal.h"
#include "support/well_field.h"

// Exports, and what other programs read in them.
namespace kelvo::test {

inline constexpr const char* kExportFormats[] = {"csv", "excel", "geojson", "kml", "shapefile"};

class ExportService : public OfflineService {
 public:
  explicit ExportService(const TestGeodatabase& data, String map = "", Settings properties = {})
      : OfflineService(data, std::move(properties), "Query,Extract", std::move(map)) {}

  // Of all rows of layer 0, unless the members say otherwise.
  Answer AskExport(std::string_view format, std::string_view members = "") {
    return CreateReplica(Format(R"("syncModel": "none", "geometry": null, "dataFormat": "%s"%s%s)", format,
                                members.empty() ? "" : ",", members));
  }
  path Export(std::string_view format, std::string_view members = "") { return FileOf(AskExport(format, members)); }
};

// A member of the request that takes every row of these layers, tables too.
inline String AllOf(std::initializer_list<int> ids) {
  std::vector<String> layers, queries;
  for (const int id : ids) {
    layers.push_back(std::to_string(id));
    queries.push_back(Format(R"("%d": {"queryOption": "all"})", id));
  }
  return Format(R"("layers": "%s", "layerQueries": {%s})", Join(layers, ","), Join(queries, ","));
}

inline std::vector<String> PythonLines(std::string_view script, const path& file, std::string_view argument = "") {
  return Split(Gdal({"/usr/bin/python3", "-c", String(script), file, String(argument)}), "\n", false);
}

// As GDAL reads it: for each layer "# file", then for each row the values of those fields that the layer has, with "|"
// between them and "null" for none. "*" names all and puts their names first. The field "shape" is WKT in `kWgs84`
// with three decimals, "raw" the same as it stands in the file, and "style" how it is drawn.
inline std::vector<String> ReadBack(const path& file, std::string_view fields) {
  constexpr char kScript[] = R"py(
import os, sys, zipfile
from osgeo import gdal, ogr, osr
gdal.UseExceptions()
gdal.SetConfigOption("OGR_WKT_PRECISION", "8")
gdal.SetConfigOption("LIBKML_RESOLVE_STYLE", "YES")
earth = osr.SpatialReference()
earth.SetFromUserInput("OGC:CRS84")
earth.SetAxisMappingStrategy(osr.OAMS_TRADITIONAL_GIS_ORDER)

def rounded(shape):
    for i in range(shape.GetGeometryCount()):
        rounded(shape.GetGeometryRef(i))
    for i, point in enumerate(shape.GetPoints() or []) if shape.GetGeometryCount() == 0 else []:
        (shape.SetPoint if len(point) > 2 else shape.SetPoint_2D)(i, *(round(n, 3) + 0 for n in point))
    return shape

def value(feature, name):
    shape = feature.GetGeometryRef()
    if name == "style": return feature.GetStyleString()
    if name == "raw": return shape and shape.ExportToIsoWkt()
    if name != "shape": return feature.GetField(name)
    if not shape: return None
    shape = shape.Clone()
    shape.TransformTo(earth)
    return rounded(shape).Normalize().ExportToIsoWkt()

file, asked = sys.argv[1], sys.argv[2].split(",")
files = [file]
if file.endswith(".zip"):
    names = sorted(zipfile.ZipFile(file).namelist())
    zipfile.ZipFile(file).extractall(file + ".parts")
    files = [file + ".parts/" + name for name in names if not name.endswith((".shp", ".shx", ".prj", ".cpg"))]
for part in files:
    shapes = part[:-4] + ".shp"
    data = gdal.OpenEx(shapes if os.path.exists(shapes) else part, gdal.OF_VECTOR)
    for layer in map(data.GetLayer, range(data.GetLayerCount())):
        print("#", os.path.basename(part))
        own = [field.name for field in layer.schema]
        names = own if asked == ["*"] else [name for name in asked if name in own + ["shape", "raw", "style"]]
        if asked == ["*"]: print("|".join(names))
        for feature in layer:
            values = (value(feature, name) for name in names)
            print("|".join("null" if one is None else str(one).replace("\n", "\\n") for one in values))
)py";
  return PythonLines(kScript, file, fields);
}

// As openpyxl reads it: for each sheet "# name", then its rows as Python writes them.
inline std::vector<String> ReadWorkbook(const path& file) {
  return PythonLines(R"(
import sys, openpyxl
for sheet in openpyxl.load_workbook(sys.argv[1]):
    print("#", sheet.title)
    for row in sheet.values:
        print("|".join(str(value) if hasattr(value, "year") else repr(value) for value in row))
)",
                     file);
}

}  // namespace kelvo::test
