#include "map/foreign_data.h"

#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>

#include <algorithm>
#include <array>
#include <functional>
#include <vector>

#include "base/archive.h"
#include "base/shell_word.h"
#include "base/text.h"
#include "com/stream.h"
#include "geodatabase/csv.h"
#include "geodatabase/shapefile.h"

namespace kelvo {
namespace {

// As the user would write it.
path FromHere(const path& file) {
  path name = file.lexically_proximate(std::filesystem::current_path());
  return name.native().size() < file.native().size() ? name : file;
}

String Typed(const path& file) { return ShellWord(FromHere(file)); }

// A line to paste, and what to know of it.
struct Offer {
  String command, note;
};

// Nearly all formats have the names of their columns there. Those of a workbook may also stand further behind: it
// counts as one with a `fid`.
String ReadBeginning(const path& file) {
  String bytes(64 << 10, 0);
  uint32_t read = 0;
  ThrowIfFailed(OpenFile(file.native())->Read(bytes.data(), static_cast<uint32_t>(bytes.size()), &read));
  bytes.resize(read);
  if (!bytes.starts_with("PK")) return bytes;
  String unpacked = "fid";
  for (const ArchivedFile& entry : ListArchive(file, 16 << 10)) unpacked += ' ' + entry.beginning;
  return unpacked;
}

bool HasWord(std::string_view beginning, std::string_view word) {
  const auto goesOn = [&](size_t at) {
    return at < beginning.size() && (std::isalnum(static_cast<unsigned char>(beginning[at])) || beginning[at] == '_');
  };
  for (size_t at = 0; at + word.size() <= beginning.size(); ++at) {
    if (EqualAsciiNoCase(beginning.substr(at, word.size()), word) && !goesOn(at - 1) && !goesOn(at + word.size()))
      return true;
  }
  return false;
}

// GDAL adds a column for the ids and one for the shapes. Where layers were merged, a `fid` of the data has some twice.
String NameAdded(std::string_view option, String name, std::string_view beginning) {
  if (!HasWord(beginning, name)) return "";
  while (HasWord(beginning, name)) name += '_';
  return Format(" -lco %s=%s", option, name);
}

// Nothing is there that the line could replace.
path FreeTarget(const path& file) {
  path target = path(file).replace_extension("gpkg");
  std::error_code ignored;
  for (int32_t number = 2; std::filesystem::exists(target, ignored); ++number)
    target.replace_filename(Format("%s_%d.gpkg", file.stem().native(), number));
  return target;
}

// -overwrite is for next month's data, which go into a file with other layers.
String Command(const path& file, std::string_view beginning, std::string_view options, const String& source) {
  return Format("ogr2ogr -overwrite%s%s %s %s", NameAdded("FID", "fid", beginning), options, Typed(FreeTarget(file)),
                source);
}

// A file by its name, piece by piece.
using ReadPart = std::function<void(const path& part, const std::function<void(std::string_view piece)>& take)>;

// GDAL believes what a shapefile says of its texts, takes it for UTF-8 if it says nothing, and does not know "ANSI
// 1252".
String EncodingOf(const EncodingSurvey& texts, std::string_view named) {
  constexpr size_t kLanguageAt = 29;
  // Many programs write it, whatever the texts are.
  constexpr char kAnyLanguage = 87;
  constexpr std::string_view kAnsi = "ANSI ";
  if (texts.IsAscii()) return "";
  if (texts.IsUtf8()) return "UTF-8";
  if (StartsWithNoCase(named, kAnsi)) return Format("CP%d", LeadingInteger(named.substr(kAnsi.size())));
  const char language = texts.Header()[kLanguageAt];
  const bool isNamed = named.empty() ? language != 0 && language != kAnyLanguage : !EqualNoCase(named, "UTF-8");
  return isNamed ? "" : "CP1252";
}

Offer ForShapes(const path& file, std::string_view shapes, const std::vector<path>& parts, const ReadPart& read,
                const path& shapefile, const String& source) {
  EncodingSurvey texts;
  String named;
  for (const path& part : parts) {
    if (path(part).replace_extension() != path(shapefile).replace_extension()) continue;
    const String kind = ToLower(part.extension().native());
    if (kind == ".dbf") read(part, [&](std::string_view piece) { texts.Add(piece); });
    if (kind == ".cpg") read(part, [&](std::string_view piece) { named += piece; });
  }
  // Its lines and areas may have one part or several, and GDAL goes by the first.
  constexpr size_t kKindAt = 32;
  constexpr std::string_view kPoints("\x01\x0b\x15", 3);
  const bool hasEdges = shapes.size() > kKindAt && kPoints.find(shapes[kKindAt]) == kPoints.npos;
  const String encoding = EncodingOf(texts, Trim(named));
  const String options = NameAdded("GEOMETRY_NAME", "geom", texts.Header()) +
                         (hasEdges ? " -nlt PROMOTE_TO_MULTI" : "") +
                         (encoding.empty() ? "" : " -oo ENCODING=" + encoding);
  return {Command(file, texts.Header(), options, source),
          encoding == "CP1252" ? "CP1252 is Western Europe's; Poland has CP1250, Japan CP932." : ""};
}

// Also by its table, with which GDAL opens the shapes beside it.
Offer ForShapefile(const path& file) {
  const std::vector<path> parts = ListFolder(file.parent_path());
  const auto shapes = std::ranges::find_if(parts, [&](const path& part) {
    return part.stem() == file.stem() && EqualNoCase(part.extension().native(), ".shp");
  });
  const auto read = [](const path& part, const auto& take) {
    const ComPtr<IStream> stream = OpenFile(part.native());
    std::array<char, 64 << 10> piece;
    for (uint32_t size = 1; size > 0; take(std::string_view(piece.data(), size)))
      ThrowIfFailed(stream->Read(piece.data(), piece.size(), &size));
  };
  return ForShapes(file, shapes == parts.end() ? "" : ReadBeginning(*shapes), parts, read, file, Typed(file));
}

Offer ForArchive(const path& file) {
  std::vector<path> parts;
  std::vector<ArchivedFile> shapes = ListArchive(file, 100);
  for (const ArchivedFile& entry : shapes) parts.emplace_back(entry.name);
  std::erase_if(shapes,
                [](const ArchivedFile& entry) { return !EqualNoCase(path(entry.name).extension().native(), ".shp"); });
  if (shapes.size() != 1) Fail(E_FAIL, "Unzip it first.");
  const auto read = [&](const path& part, const auto& take) { ReadArchived(file, part.native(), take); };
  return ForShapes(file, shapes[0].beginning, parts, read, shapes[0].name,
                   ShellWord(Format("/vsizip/%s/%s", FromHere(file).native(), shapes[0].name)));
}

// The types stand in a file of their own, so that next month's data get the same ones.
Offer ForCsv(const path& file) {
  const CsvColumns columns = DescribeCsvColumns(file);
  if (columns.types.size() == 1) Fail(E_FAIL, "It has a single column, and GDAL reads no such CSV file: add another.");
  String options = " -oo HEADERS=YES";
  const bool hasPlaces = columns.hasShapes || std::ranges::count(columns.types, "CoordX") > 0;
  // Else the places stay as texts and numbers too, which newer data may spell in another way.
  if (hasPlaces) options += " -oo KEEP_GEOM_COLUMNS=NO";
  if (columns.hasShapes || columns.shapeColumn != "geom") options += " -lco GEOMETRY_NAME=" + columns.shapeColumn;
  if (!columns.shapeType.empty()) options += Format(" -nlt %s", columns.shapeType);
  if (columns.areDegrees) options += " -a_srs EPSG:4326";
  return {Format("echo %s > %s && ", Join(columns.types, ","), Typed(path(file).replace_extension("csvt"))) +
              Command(file, ReadBeginning(file), options, "CSV:" + Typed(file)),
          hasPlaces ? ""
                    : "For places give their columns the types CoordX and CoordY, and add -oo KEEP_GEOM_COLUMNS=NO "
                      "-a_srs EPSG:CODE."};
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
String ShapeOption(std::string_view json) {
  rapidjson::MemoryStream stream(json.data(), json.size());
  ShapeCheck check;
  const bool isWhole = !rapidjson::Reader().Parse<rapidjson::kParseIterativeFlag>(stream, check).IsError();
  return isWhole && !check.ColumnType().empty() ? Format(" -nlt %s", check.ColumnType()) : "";
}

Offer ForOthers(const path& file, std::string_view json) {
  const String beginning = ReadBeginning(file);
  return {Command(file, beginning, NameAdded("GEOMETRY_NAME", "geom", beginning) + ShapeOption(json), Typed(file))};
}

Offer ForSheet(const path& file, const char* option) {
  return {Command(file, ReadBeginning(file), Format(" --config %s FORCE", option), Typed(file)),
          "For places and times of day, save it as CSV UTF-8."};
}

}  // namespace

void RefuseForeignData(const path& file, std::string_view json) {
  const String kind = ToLower(file.extension().native());
  const auto is = [&](std::initializer_list<std::string_view> kinds) {
    return std::ranges::find(kinds, kind) != kinds.end();
  };
  if (is({".gpkg"})) Fail(E_FAIL, "It is damaged, or no GeoPackage.");
  if (is({".qgz", ".qgs"})) Fail(E_FAIL, "Name the GeoPackage that the project shows.");

  Offer offer;
  std::string_view promise = "This";
  if (is({".shp", ".dbf"})) {
    offer = ForShapefile(file);
  } else if (is({".csv", ".tsv", ".txt"})) {
    offer = ForCsv(file);
  } else if (is({".zip"})) {
    offer = ForArchive(file);
  } else if (is({".xlsx", ".ods"})) {
    offer = ForSheet(file, kind == ".ods" ? "OGR_ODS_HEADERS" : "OGR_XLSX_HEADERS");
  } else {
    offer = ForOthers(file, json);
    if (json.empty()) promise = "If GDAL finds layers in it, this";
  }
  const String note = offer.note.empty() ? "" : Format("\n%s\n", offer.note);
  Fail(E_FAIL,
       Format("It is no GeoPackage. %s makes one, with Debian's gdal-bin:\n\n  %s\n%s", promise, offer.command, note));
}

}  // namespace kelvo
