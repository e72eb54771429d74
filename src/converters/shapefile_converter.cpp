// A zip with a shapefile for each layer. A layer that mixes kinds of shapes gets one for each kind.

#include <algorithm>
#include <map>
#include <set>

#include "converters/exported_rows.h"
#include "converters/format_converter.h"
#include "geodatabase/shapefile.h"
#include "geometry/stored.h"

namespace orvane {
namespace {

// No valid name has a hyphen, so these never give another layer's.
const char* SuffixOf(GeometryType kind) {
  constexpr std::pair<GeometryType, const char*> kSuffixes[] = {{GeometryType::Point, "-points"},
                                                                {GeometryType::Multipoint, "-multipoints"},
                                                                {GeometryType::Polyline, "-lines"},
                                                                {GeometryType::Polygon, "-areas"}};
  const auto* found = std::ranges::find(kSuffixes, kind, &std::pair<GeometryType, const char*>::first);
  return found == std::end(kSuffixes) ? "-surfaces" : found->second;
}

// Tells the kinds of shapes apart in a layer that takes any.
class KindReader {
 public:
  explicit KindReader(const Fields& fields) : m_position(fields.FindType(FieldType::Geometry)) {
    if (m_position >= 0 && fields[m_position].geometryType != GeometryType::Any) m_position = -1;
  }

  // None for a row without shape, and for all rows of other layers.
  GeometryType Read(const Cell* row) {
    if (m_position < 0 || row[m_position].View().empty()) return GeometryType::None;
    ReadStored(row[m_position].View(), nullptr, &m_shape);
    return m_shape.IsEmpty() ? GeometryType::None : m_shape.type;
  }

 private:
  int m_position;
  Shape m_shape;
};

// What must be known before the first row is written.
struct Layout {
  Fields fields;
  // One for each file; None for a table.
  std::set<GeometryType> kinds{};
};

// Every row fills its columns to their width, which counts bytes where a field's length counts characters. So they are
// made as wide as their longest text: no wider, and no umlaut pushes the end of a text out.
Layout Survey(const ExportedLayer& layer) {
  ExportedRows rows(layer, {.datesAreDays = true});
  Layout layout{.fields = rows.GetFields()};
  Fields& fields = layout.fields;
  for (Field& field : fields) {
    if (field.type == FieldType::OID && field.length != sizeof(int64_t)) field.type = FieldType::Integer;
    field.length = 1;
  }
  KindReader kinds(fields);
  rows.ForEach([&](const Cell* row) {
    for (int i = 0; i < fields.Count(); ++i) {
      if (row[i].kind == Cell::Text) fields[i].length = std::max(fields[i].length, static_cast<int32_t>(row[i].size));
    }
    const GeometryType kind = kinds.Read(row);
    if (kind != GeometryType::None) layout.kinds.insert(kind);
  });
  if (!layout.kinds.empty()) return layout;
  const int shape = fields.FindType(FieldType::Geometry);
  const GeometryType declared = shape < 0 ? GeometryType::None : fields[shape].geometryType;
  layout.kinds = {declared == GeometryType::Any ? GeometryType::Point : declared};
  return layout;
}

void CopyTable(const Conversion& conversion, const ExportedLayer& layer, const path& name, Converted& result) {
  Layout layout = Survey(layer);
  ExportedRows rows(layer, {.datesAreDays = true});
  std::map<GeometryType, ShapefileWriter> files;
  const int shape = layout.fields.FindType(FieldType::Geometry);
  for (const GeometryType kind : layout.kinds) {
    if (shape >= 0) layout.fields[shape].geometryType = kind;
    const path file = name.native() + (layout.kinds.size() > 1 ? SuffixOf(kind) : "") + ".shp";
    files.try_emplace(kind, file, layout.fields, rows.Reference(), rows.GetProjector());
  }

  KindReader kinds(rows.GetFields());
  int64_t cutRows = 0;
  rows.ForEach([&](const Cell* row) {
    const GeometryType kind = kinds.Read(row);
    cutRows += !(kind == GeometryType::None ? files.begin()->second : files.at(kind)).Write(row);
  });
  for (auto& [kind, file] : files) file.Close();
  WarnOfCutTexts(conversion, layer, cutRows, result);
}

}  // namespace

Converted ConvertToShapefiles(const Conversion& conversion) {
  Converted result;
  const path folder = CreateOutputFolder(conversion, "_opx_Shp_");
  const std::vector<String> names = BuildUniqueOutputNames(conversion);
  ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t place) {
    CopyTable(conversion, layer, folder / names[place], result);
  });
  result.file = ZipFolder(folder);
  return result;
}

}  // namespace orvane
