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
  HRESULT Read(const Cell* row, GeometryType* kind) {
    *kind = GeometryType::None;
    if (m_position < 0 || row[m_position].View().empty()) return S_OK;
    RETURN_IF_FAILED(ReadStored(row[m_position].View(), nullptr, &m_shape));
    if (!m_shape.IsEmpty()) *kind = m_shape.type;
    return S_OK;
  }

 private:
  int m_position;
  Shape m_shape;
};

// What must be known before the first row is written.
struct Layout {
  Fields fields;
  // One for each file; None for a table.
  std::set<GeometryType> kinds;
};

// Every row fills its columns to their width, which counts bytes where a field's length counts characters. So they are
// made as wide as their longest text: no wider, and no umlaut pushes the end of a text out.
HRESULT Survey(const ExportedLayer& layer, Layout* layout) {
  ExportedRows rows;
  RETURN_IF_FAILED(rows.Open(layer, {.datesAreDays = true}));
  Fields& fields = layout->fields = rows.GetFields();
  for (Field& field : fields) {
    if (field.type == FieldType::OID && field.length != sizeof(int64_t)) field.type = FieldType::Integer;
    field.length = 1;
  }
  KindReader kinds(fields);
  RETURN_IF_FAILED(rows.ForEach([&](const Cell* row) {
    for (int i = 0; i < fields.Count(); ++i) {
      if (row[i].kind == Cell::Text) fields[i].length = std::max(fields[i].length, static_cast<int32_t>(row[i].size));
    }
    GeometryType kind{};
    RETURN_IF_FAILED(kinds.Read(row, &kind));
    if (kind != GeometryType::None) layout->kinds.insert(kind);
    return S_OK;
  }));
  if (!layout->kinds.empty()) return S_OK;
  const int shape = fields.FindType(FieldType::Geometry);
  const GeometryType declared = shape < 0 ? GeometryType::None : fields[shape].geometryType;
  layout->kinds = {declared == GeometryType::Any ? GeometryType::Point : declared};
  return S_OK;
}

HRESULT CopyTable(const Conversion& conversion, const ExportedLayer& layer, const path& name, Converted* result) {
  Layout layout;
  ExportedRows rows;
  RETURN_IF_FAILED(Survey(layer, &layout));
  RETURN_IF_FAILED(rows.Open(layer, {.datesAreDays = true}));
  std::map<GeometryType, ShapefileWriter> files;
  const int shape = layout.fields.FindType(FieldType::Geometry);
  for (const GeometryType kind : layout.kinds) {
    if (shape >= 0) layout.fields[shape].geometryType = kind;
    const path file = name.native() + (layout.kinds.size() > 1 ? SuffixOf(kind) : "") + ".shp";
    RETURN_IF_FAILED(files[kind].Create(file, layout.fields, rows.Reference(), rows.GetProjector()));
  }

  KindReader kinds(rows.GetFields());
  int64_t cutRows = 0;
  RETURN_IF_FAILED(rows.ForEach([&](const Cell* row) {
    GeometryType kind{};
    RETURN_IF_FAILED(kinds.Read(row, &kind));
    const HRESULT written = (kind == GeometryType::None ? files.begin()->second : files.at(kind)).Write(row);
    cutRows += written == S_FALSE;
    return written;
  }));
  for (auto& [kind, file] : files) RETURN_IF_FAILED(file.Close());
  WarnOfCutTexts(conversion, layer, cutRows, result);
  return S_OK;
}

}  // namespace

HRESULT ConvertToShapefiles(const Conversion& conversion, Converted* result) {
  path folder;
  RETURN_IF_FAILED(CreateOutputFolder(conversion, "_opx_Shp_", &folder));
  const std::vector<String> names = BuildUniqueOutputNames(conversion);
  RETURN_IF_FAILED(ForEachLayer(conversion, [&](const ExportedLayer& layer, size_t place) {
    return CopyTable(conversion, layer, folder / names[place], result);
  }));
  return ZipFolder(folder, &result->file);
}

}  // namespace orvane
