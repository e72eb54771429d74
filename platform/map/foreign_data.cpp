#include "map/foreign_data.h"

#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>

#include <algorithm>
#include <vector>

#include "base/archive.h"
#include "base/shell_word.h"
#include "base/text.h"
#include "com/stream.h"
#include "geodatabase/csv.h"

namespace kelvo {
namespace {

// As the user would write it.
path FromHere(const path& file) {
  path name = file.lexically_proximate(std::filesystem::current_path());
  return name.native().size() < file.native().size() ? name : file;
}

String Typed(const path& file) { return ShellWord(FromHere(file)); }

// With -overwrite other layers of a file that is there already stay.
String Command(const path& file, std::string_view options, const String& source) {
  return Format("ogr2ogr -overwrite%s %s %s", options, Typed(path(file).replace_extension("gpkg")), source);
}

// A shapefile's lines and areas may have one part or several, and GDAL goes by the first.
std::string_view OptionsForShapes(std::string_view shapefile) {
  constexpr size_t kKindAt = 32;
  constexpr std::string_view kPoints("\x01\x0b\x15", 3);
  const bool hasPoints = shapefile.size() > kKindAt && kPoints.find(shapefile[kKindAt]) != kPoints.npos;
  return hasPoints ? "" : " -nlt PROMOTE_TO_MULTI";
}

String ForShapefile(const path& file) {
  String header(100, 0);
  uint32_t read = 0;
  ThrowIfFailed(OpenFile(file.native())->Read(header.data(), static_cast<uint32_t>(header.size()), &read));
  return Command(file, OptionsForShapes(std::string_view(header).substr(0, read)), Typed(file));
}

// The types stand in a file of their own, so that next month's data get the same ones.
String ForCsv(const path& file) {
  const CsvColumns columns = DescribeCsvColumns(file);
  if (columns.types.size() == 1) Fail(E_FAIL, "It has a single column, and GDAL reads no such CSV file: add another.");
  String options = " -oo HEADERS=YES";
  // Else the shapes stay as texts too.
  if (columns.hasShapes) options += " -oo KEEP_GEOM_COLUMNS=NO";
  if (!columns.shapeColumn.empty()) options += " -lco GEOMETRY_NAME=" + columns.shapeColumn;
  if (!columns.idColumn.empty()) options += " -lco FID=" + columns.idColumn;
  if (!columns.shapeType.empty()) options += Format(" -nlt %s", columns.shapeType);
  if (columns.areDegrees) options += " -a_srs EPSG:4326";
  return Format("echo %s > %s && ", Join(columns.types, ","), Typed(path(file).replace_extension("csvt"))) +
         Command(file, options, "CSV:" + Typed(file));
}

String ForArchive(const path& file) {
  std::vector<ArchivedFile> shapes = ListArchive(file);
  std::erase_if(
      shapes, [](const ArchivedFile& entry) { return !EqualNoCase(PathOf(entry.name).extension().native(), ".shp"); });
  if (shapes.size() != 1) Fail(E_FAIL, "Unzip it first.");
  return Command(file, OptionsForShapes(shapes[0].beginning),
                 ShellWord(Format("/vsizip/%s/%s", FromHere(file).native(), shapes[0].name)));
}

// Reads a GeoJSON file for as long as its shapes are all flat lines or all flat areas.
class ShapeCheck : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, ShapeCheck> {
 public:
  // The column type that takes them with one part and with several.
  std::string_view ColumnType() const { return m_type; }

  bool StartObject() { return Open(); }
  bool EndObject(size_t) { return Close(); }
  bool StartArray() { return Open(); }
  bool EndArray(size_t count) {
    const bool isPlace = std::exchange(m_afterNumber, false);
    return Close() && !(m_inGeometry && isPlace && count != 2);
  }
  bool Key(const char* text, size_t size, bool) {
    m_key = std::string_view(text, size);
    // The document, its features, and one of them are open.
    if (m_depth == 3) m_inGeometry = m_key == "geometry";
    return true;
  }
  bool String(const char* text, size_t size, bool) {
    if (!m_inGeometry || m_depth != 4 || m_key != "type") return true;
    const std::string_view type(text, size), before = m_type;
    m_type = type.ends_with("Polygon") ? "MULTIPOLYGON" : type.ends_with("LineString") ? "MULTILINESTRING" : "";
    return !m_type.empty() && (before.empty() || before == m_type);
  }
  bool Default() {
    m_afterNumber = true;
    return true;
  }

 private:
  bool Open() {
    ++m_depth;
    m_afterNumber = false;
    return true;
  }
  bool Close() {
    --m_depth;
    return true;
  }

  int m_depth = 0;
  std::string m_key;
  std::string_view m_type;
  bool m_inGeometry = false, m_afterNumber = false;
};

// Else GDAL makes a column for any shape where some have one part and others several.
String ForGeoJson(const path& file, std::string_view json) {
  rapidjson::MemoryStream stream(json.data(), json.size());
  ShapeCheck check;
  const bool isWhole = !rapidjson::Reader().Parse<rapidjson::kParseIterativeFlag>(stream, check).IsError();
  const bool hasType = isWhole && !check.ColumnType().empty();
  return Command(file, hasType ? Format(" -nlt %s", check.ColumnType()) : "", Typed(file));
}

String ForSheet(const path& file, const char* option) {
  return Command(file, Format(" --config %s FORCE", option), Typed(file));
}

}  // namespace

void RefuseForeignData(const path& file, std::string_view text) {
  const String kind = ToLower(file.extension().native());
  const auto is = [&](std::initializer_list<std::string_view> kinds) {
    return std::ranges::find(kinds, kind) != kinds.end();
  };
  if (is({".gpkg"})) Fail(E_FAIL, "It is damaged, or no GeoPackage.");
  if (is({".qgz", ".qgs"})) Fail(E_FAIL, "Name the GeoPackage that the project shows.");

  String command, hint;
  if (is({".shp"})) {
    command = ForShapefile(file);
  } else if (is({".csv", ".tsv", ".txt"})) {
    command = ForCsv(file);
  } else if (is({".zip"})) {
    command = ForArchive(file);
  } else if (is({".xlsx", ".ods"})) {
    command = ForSheet(file, kind == ".ods" ? "OGR_ODS_HEADERS" : "OGR_XLSX_HEADERS");
    hint = "; for places, save it as CSV UTF-8";
  } else {
    command = ForGeoJson(file, text);
  }
  Fail(E_FAIL, Format("It is no GeoPackage. This makes one, with Debian's gdal-bin%s:\n\n  %s\n", hint, command));
}

}  // namespace kelvo
