/*
 * Writes the rows of a layer as a KML document and zips it. ExportKmz makes the document in a
 * temporary folder; WriteDocument checks the layer, runs the search in WGS 84 and hands the cursor
 * to KmlDocument. That one writes a head with the styles and the schema, then a placemark for each
 * row, whose style the Classifier finds. Text gathers in one buffer that goes to the file in
 * blocks. Styles and classes are tied by number alone: the number of a class is its position in
 * the renderer, and the one behind the last is the renderer's own symbol.
 */
#include "map/kml_export.h"

#include <algorithm>
#include <cmath>
#include <pugixml.hpp>
#include <unordered_map>

#include "base/archive.h"
#include "base/text_limits.h"
#include "com/stream.h"
#include "geodatabase/each_row.h"
#include "geometry/plain_shape.h"
#include "geometry/projection.h"
#include "geometry/unreadable_reference.h"
#include "map/map.h"
#include "sql/cell_text.h"
#include "sql/date_ways.h"

namespace kelvo {
namespace {

using pugi::xml_node;

// Head and tail are plain text because the document never exists as one tree: the elements between
// them are printed one at a time.
constexpr std::string_view kHead = R"(<?xml version="1.0" encoding="UTF-8"?>
<kml xmlns="http://www.opengis.net/kml/2.2"><Document>
)";
constexpr std::string_view kTail = "</Document></kml>\n";
// The second must stay the first with a # before it, or the data of the placemarks lose their
// schema.
constexpr char kSchemaId[] = "fields", kSchemaUrl[] = "#fields";
// The size of a symbol that is drawn as the viewer's own icon is.
constexpr double kPlainIconSize = 10;

void AddText(xml_node parent, const char* name, std::string_view text) {
  parent.append_child(name).text() = CarriableText(text).c_str();
}

// From #rrggbb or #rrggbbaa to aabbggrr.
void AddColor(xml_node style, const String& color) {
  // #ff8000 becomes ff0080ff, and #ff800080 becomes 800080ff. A text too short for a colour adds
  // no element, which leaves the choice to the viewer.
  if (color.size() < 7) return;
  const String opacity = color.size() > 7 ? color.substr(7) : "ff";
  AddText(style, "color", opacity + color.substr(5, 2) + color.substr(3, 2) + color.substr(1, 2));
}

void AddStyle(xml_node parent, size_t number, const Symbol& symbol, GeometryType type) {
  xml_node style = parent.append_child("Style");
  style.append_attribute("id") = Format("style%d", number).c_str();
  const bool isPoints = type == GeometryType::Point || type == GeometryType::Multipoint;
  // A layer of any type gets the styles for points, lines and areas together, since its rows may
  // hold each of them.
  if (isPoints || type == GeometryType::Any) {
    const xml_node icon = style.append_child("IconStyle");
    AddColor(icon, symbol.color);
    if (symbol.size > 0) AddText(icon, "scale", NumberText(symbol.size / kPlainIconSize));
  }
  if (isPoints) return;
  const bool isLine = type == GeometryType::Polyline;
  const xml_node line = style.append_child("LineStyle");
  // Lines have the symbol's own colour. For areas that is the filling, so their edge takes the
  // outline's colour, or the filling's where no outline is given.
  AddColor(line, isLine || symbol.outline.empty() ? symbol.color : symbol.outline);
  if (symbol.width > 0) AddText(line, "width", NumberText(symbol.width));
  if (!isLine) AddColor(style.append_child("PolyStyle"), symbol.color);
}

// KML has no integers of 64 bits.
const char* KmlType(FieldType type) {
  if (type == FieldType::SmallInteger || type == FieldType::Integer) return "int";
  return CellKindOf(type) == Cell::Real ? "double" : "string";
}

// Finds the class of a row. The number behind the last class stands for the renderer's own symbol.
class Classifier {
 public:
  // Keeps a reference to the renderer, which must outlive this object. If the rows lack even one
  // of the renderer's fields, no class can be told, and the emptied positions send each row to the
  // renderer's own symbol.
  Classifier(const Renderer& renderer, const Fields& fields) : m_renderer(renderer) {
    for (const String& name : renderer.fields) m_positions.push_back(fields.Find(name));
    if (std::ranges::count(m_positions, -1) > 0) m_positions.clear();
    // Of classes with the same value the first one stays, as emplace does not replace.
    for (size_t i = 0; i < renderer.classes.size(); ++i) m_byValue.emplace(renderer.classes[i].value, i);
  }

  size_t ClassOf(const Cell* row) {
    if (m_positions.empty() || m_renderer.kind == Renderer::Kind::Single) return m_renderer.classes.size();
    return m_renderer.kind == Renderer::Kind::UniqueValues ? ByValue(row) : ByBreaks(row[m_positions[0]]);
  }

 private:
  // Builds the same text that the values of the classes have: the fields in the renderer's order
  // with its delimiter between them, and kNullClassValue for a null. With a comma as delimiter, 3
  // and x look for "3,x".
  size_t ByValue(const Cell* row) {
    m_value.clear();
    for (const int& position : m_positions) {
      if (&position != m_positions.data()) m_value += m_renderer.delimiter;
      if (row[position].IsNull()) m_value += kNullClassValue;
      AppendCellText(row[position], &m_value);
    }
    const auto found = m_byValue.find(m_value);
    return found == m_byValue.end() ? m_renderer.classes.size() : found->second;
  }

  size_t ByBreaks(const Cell& cell) const {
    const std::vector<RendererClass>& classes = m_renderer.classes;
    if (cell.kind != Cell::Int && cell.kind != Cell::Real) return classes.size();
    const double value = cell.kind == Cell::Int ? static_cast<double>(cell.i) : cell.r;
    // Both ends belong to a class, and the search takes the first that fits: between the classes 0
    // - 2 and 2 - 4, a value of 2 goes to the lower. If none fits, the distance to the end is the
    // number of classes, which means the renderer's own symbol.
    const auto holds = [&](const RendererClass& range) { return range.from <= value && value <= range.to; };
    return std::ranges::find_if(classes, holds) - classes.begin();
  }

  const Renderer& m_renderer;
  std::vector<int> m_positions;
  std::unordered_map<String, size_t> m_byValue;
  String m_value;
};

// Each element is built, printed and dropped, so that memory stays flat.
class KmlDocument final : private pugi::xml_writer {
 public:
  KmlDocument(const LayerInfo& layer, const Renderer& renderer, ICursor& rows, const DateZonePtr& dates, IStream* file)
      : m_layer(layer),
        m_renderer(renderer),
        m_rows(rows),
        m_dates(FindDateWays(rows.GetFields(), dates, nullptr)),
        m_file(file) {}

  // The head must come before the rows, for it fills the style links and the columns that each
  // placemark uses. Without rows the result is still a whole document.
  void Write(GeometryType type, ISpatialReference* reference) {
    m_shape.reference = reference;
    m_pending = kHead;
    AddHead(type);
    Print();
    std::vector<Cell> cells;
    ForEachRow(m_rows, [&](const Cell* row) {
      // The cursor's row is read-only and the dates are changed in place, so this works on a copy
      // whose memory serves all rows.
      cells.assign(row, row + m_fields.Count());
      TellDates(m_dates, cells);
      ReadPlainShape(cells[m_shapeField].View(), m_rows.GetProjector().get(), &m_shape);
      AddPlacemark(cells.data());
      Print();
    });
    ThrowIfFailed(WriteBytes(m_file, m_pending.append(kTail)));
  }

 private:
  // Called by pugixml from within print, possibly several times for one element, so the pieces are
  // only gathered here.
  void write(const void* data, size_t size) override {
    m_pending += WithCarriageReturns({static_cast<const char*>(data), size});
  }

  void Print() {
    constexpr size_t kBlockSize = 64 << 10;
    m_tree.print(*this, "", pugi::format_raw);
    // Nodes of the tree are invalid from here on, so none may be kept from one element to the
    // next.
    m_tree.reset();
    m_pending += '\n';
    // Smaller pieces wait for the next call. What is left after the last row goes out together
    // with the tail.
    if (m_pending.size() < kBlockSize) return;
    ThrowIfFailed(WriteBytes(m_file, m_pending));
    m_pending.clear();
  }

  void AddHead(GeometryType type) {
    AddText(m_tree, "name", m_layer.name);
    const std::vector<RendererClass>& classes = m_renderer.classes;
    // Runs one past the last class on purpose: three classes give style0 to style2, and style3 is
    // the renderer's own symbol.
    for (size_t i = 0; i <= classes.size(); ++i) {
      AddStyle(m_tree, i, i < classes.size() ? classes[i].symbol : m_renderer.symbol, type);
      m_styleUrls.push_back(Format("#style%d", i));
    }
    xml_node schema = m_tree.append_child("Schema");
    schema.append_attribute("name") = CarriableText(m_layer.name).c_str();
    schema.append_attribute("id") = kSchemaId;
    for (int i = 0; i < m_fields.Count(); ++i) {
      if (CellKindOf(m_fields[i].type) == Cell::Blob) continue;
      xml_node field = schema.append_child("SimpleField");
      // The column keeps the name as it stands in the schema, since the data of each placemark
      // must repeat it exactly. Blobs get no column and so are missing there too.
      field.append_attribute("name") = m_columns.emplace_back(i, CarriableText(m_fields[i].name)).second.c_str();
      field.append_attribute("type") = KmlType(m_fields[i].type);
    }
  }

  // The result lives in a buffer that the next call and AddCoordinates overwrite, so use it at
  // once.
  const String& TextOf(const Cell* row, int position) {
    m_text.clear();
    AppendCellText(row[position], &m_text);
    return m_text;
  }

  void AddPlacemark(const Cell* row) {
    xml_node placemark = m_tree.append_child("Placemark");
    // The display field may be missing from the rows, as the filter chooses the fields.
    if (m_nameField >= 0 && !row[m_nameField].IsNull()) AddText(placemark, "name", TextOf(row, m_nameField));
    AddText(placemark, "styleUrl", m_styleUrls[m_classifier.ClassOf(row)]);
    xml_node data = placemark.append_child("ExtendedData").append_child("SchemaData");
    data.append_attribute("schemaUrl") = kSchemaUrl;
    for (const auto& [position, name] : m_columns) {
      if (row[position].IsNull()) continue;
      AddText(data, "SimpleData", TextOf(row, position));
      data.last_child().append_attribute("name") = name.c_str();
    }
    // The shape comes last because KML fixes the order within a placemark: name, style, data,
    // shape.
    if (!m_shape.IsEmpty()) AddShape(placemark);
  }

  void AddShape(xml_node placemark) {
    const bool isPoints = m_shape.type == GeometryType::Point || m_shape.type == GeometryType::Multipoint;
    const bool isLines = m_shape.type == GeometryType::Polyline;
    // Counts the KML shapes needed, and more than one must be wrapped in a MultiGeometry. An area
    // of two outer rings and a hole counts as two, for the hole goes into a polygon and is none
    // itself.
    const size_t members = isPoints ? m_shape.VertexCount() : isLines ? m_shape.PartCount() : m_shape.OuterRingCount();
    xml_node parent = members > 1 ? placemark.append_child("MultiGeometry") : placemark;
    for (size_t i = 0; isPoints && i < members; ++i) AddCoordinates(parent.append_child("Point"), i, i + 1);
    for (size_t part = 0; !isPoints && part < m_shape.PartCount(); ++part) {
      AddCoordinates(isLines ? parent.append_child("LineString") : AddRing(parent, m_shape.parts[part].kind),
                     m_shape.PartBegin(part), m_shape.parts[part].end);
    }
  }

  xml_node AddRing(xml_node parent, PartKind kind) const {
    // A hole joins the polygon added last, so the parts must list each outer ring before its
    // holes.
    if (kind == PartKind::hole) return parent.last_child().append_child("innerBoundaryIs").append_child("LinearRing");
    xml_node polygon = parent.append_child("Polygon");
    // All else lies on the ground, but walls would have no area there.
    if (m_shape.type == GeometryType::MultiPatch) AddText(polygon, "altitudeMode", "absolute");
    return polygon.append_child("outerBoundaryIs").append_child("LinearRing");
  }

  void AddCoordinates(xml_node parent, size_t begin, size_t end) {
    m_text.clear();
    for (size_t i = begin; i < end; ++i) {
      const Vertex vertex = m_shape.VertexAt(i);
      if (i > begin) m_text += ' ';
      m_text.append(NumberText(vertex.x)).append(",").append(NumberText(vertex.y));
      // A vertex without a height has NaN there and gets two numbers, as in "10,50 11,51".
      if (!std::isnan(vertex.z)) m_text.append(",").append(NumberText(vertex.z));
    }
    parent.append_child("coordinates").text() = m_text.c_str();
  }

  const LayerInfo& m_layer;
  const Renderer& m_renderer;
  ICursor& m_rows;
  const std::vector<DateWay> m_dates;
  IStream* m_file;
  // Members are initialised in the order of their declaration: the fields need the cursor, and the
  // positions and the classifier need the fields. Keep this order.
  const Fields& m_fields = m_rows.GetFields();
  const int m_shapeField = m_fields.FindType(FieldType::Geometry), m_nameField = m_fields.Find(m_layer.displayField);
  Classifier m_classifier{m_renderer, m_fields};
  std::vector<std::pair<int, String>> m_columns;
  std::vector<String> m_styleUrls;
  pugi::xml_document m_tree;
  Shape m_shape;
  String m_text, m_pending;
};

// Takes the filter by value, because the reference for the output is set in it. All refusals come
// before the file is created.
void WriteDocument(IMapLayer* layer, QueryFilter filter, const path& file) {
  const auto drawn = query<IFeatureLayer>(layer);
  if (!drawn) Fail(E_INVALIDARG, "KML holds only layers with shapes.");
  const ComPtr<IFeatureClass> features = drawn->GetFeatureClass();
  if (const String& reason = ReasonUnreadable(features->GetSpatialReference()); !reason.empty())
    Fail(E_INVALIDARG, Format("KML needs a place on the earth, and the spatial reference is unknown. %s", reason));

  filter.outputReference = WithTransformationsOf(filter.outputReference, FindReference(kWgs84));
  const ComPtr<ICursor> rows = features->Search(filter);
  // KmlDocument uses the position of the shape without a check and relies on this one.
  if (rows->GetFields().FindType(FieldType::Geometry) < 0) Fail(E_INVALIDARG, "The filter names no shape.");

  const ComPtr<IStream> stream = CreateFile(file.native());
  const GeometryType type = features->ShapeType() == GeometryType::Any ? filter.geometryType : features->ShapeType();
  KmlDocument(layer->Info(), layer->Definition().renderer, *rows, filter.dates, stream)
      .Write(type, filter.outputReference);
  // Comes only after the tail is written; an error before it skips the commit.
  ThrowIfFailed(stream->Commit());
}

}  // namespace

void ExportKmz(IMapLayer* layer, const QueryFilter& filter, std::string_view file) {
  const TempFolder folder(path(file).parent_path());
  // The document is finished before the zip is begun, so a search that fails leaves no archive
  // behind.
  const path document = folder.Path() / "doc.kml";
  WriteDocument(layer, filter, document);
  Zip(file, {&document, 1});
}

}  // namespace kelvo
