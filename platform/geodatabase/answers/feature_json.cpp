/*
 * Writes features as JSON, either in the platform's own layout or as GeoJSON. Both Write methods
 * meet in WriteFeature: raw cells go there directly, while a row object is first laid out as cells
 * in the order of the encoder's fields. There the hook runs before anything is written, then
 * attributes and shapes follow in the order of the chosen layout. Global ids are gathered along
 * the way if the format asks for them.
 */
#include <algorithm>

#include "base/text.h"
#include "geodatabase/answers/columns.h"
#include "geodatabase/cursor.h"
#include "geodatabase/feature_writers.h"
#include "geometry/projection.h"
#include "json/spelling.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "sql/conversions.h"

namespace kelvo {

namespace {

// Formats meant for other writers fall back to plain JSON; only GeoJSON is kept.
ShapeOutput AsJSON(ShapeOutput output) {
  if (output.format != ShapeFormat::GeoJson) output.format = ShapeFormat::Json;
  return output;
}

// Rows that come as objects have been projected already.
ShapeOutput WithoutProjector(ShapeOutput output) {
  // The target reference has to be taken from the projector before that is dropped, or the shapes
  // would lose the reference they are in.
  if (!output.reference && output.projector) output.reference = output.projector->To();
  output.projector.reset();
  return output;
}

}  // namespace

class FeatureJSON::Encoder {
 public:
  Encoder(JSONWriter& writer, const Fields& fields, const FeatureFormat& format, RowHook hook)
      : m_writer(writer),
        m_fields(fields),
        m_format(format),
        m_hooked(std::move(hook), fields.Count()),
        m_shapes(AsJSON(format.shape)) {
    for (const answers::Column& column : answers::ChooseColumns(fields, format)) {
      const int32_t scale = fields[column.position].scale;
      // A scale of 2 gives two decimals; a scale of 0, or a format that does not apply scales,
      // gives -1 and so keeps them all.
      const int decimals = format.applyScale && scale > 0 ? scale : -1;
      m_attributes.push_back({column.position, column.type, decimals, JSONKey(column.name)});
    }
  }

  void WriteCells(const Cell* row) { WriteFeature({}, row, m_shapes); }

  void WriteRow(std::string_view name, IRow* row) {
    // Built at the first row object and kept, as raw cells need the encoder with the projector and
    // row objects the one without.
    if (!m_rowShapes) m_rowShapes.emplace(WithoutProjector(AsJSON(m_format.shape)));
    const Fields& own = row->GetFields();
    std::vector<Cell> cells(m_fields.Count());
    // One string per field, sized before the loop so that none moves while cells refer to its
    // bytes.
    m_rowBytes.resize(cells.size());
    for (int i = 0; i < m_fields.Count(); ++i) {
      // The same position is tried first, which spares the search by name when the row has the
      // same layout. A field that the row lacks keeps its default cell.
      const int position = i < own.Count() && own[i].name == m_fields[i].name ? i : own.Find(m_fields[i].name);
      if (position >= 0) cells[i] = ReadCell(row, position, &m_rowBytes[i]);
    }
    WriteFeature(name.empty() ? JSONName() : JSONName(name), cells.data(), *m_rowShapes);
  }

  const std::vector<String>& GlobalIds() const { return m_globalIds; }

 private:
  struct Attribute {
    int position;
    FieldType type;
    // Below 0: all.
    int decimals;
    JSONKey key;
  };

  Cell ReadCell(IRow* row, int position, String* bytes) const {
    if (row->GetFields()[position].type != FieldType::Geometry) return row->GetCell(position);
    // Projected.
    const std::optional<Cell> shape = VariantToCell(row->GetValue(position), FieldType::Geometry, bytes);
    if (!shape) Fail(E_FIELD_VALUE);
    return *shape;
  }

  void WriteFeature(const JSONName& name, const Cell* row, ShapeEncoder& shapes) {
    // From here on the hook's version of the row counts, for the shape and both ids as well as for
    // the attributes.
    row = m_hooked.Pass(row);
    const std::string_view shape = m_shape < 0 ? "" : row[m_shape].View();
    m_writer.StartObject(name);
    if (m_format.shape.format == ShapeFormat::GeoJson) {
      m_writer.WriteRaw(m_typeKey, "\"Feature\"");
      if (m_format.writeId && m_objectId >= 0 && row[m_objectId].kind == Cell::Int) {
        m_writer.Write(m_idKey, row[m_objectId].i);
      }
      // GeoJSON requires the geometry member, so it is null where there is no shape or none is
      // wanted. WriteShapes skips the geometry in just these cases, so the member is not written
      // twice.
      if (shape.empty() || !m_format.writeGeometry) m_writer.Write(m_geometryKey, nullptr);
      WriteShapes(shape, shapes);
      WriteAttributes(m_propertiesKey, row);
    } else {
      WriteAttributes(m_attributesKey, row);
      WriteShapes(shape, shapes);
    }
    m_writer.EndObject();
    if (m_format.collectGlobalIds && m_globalId >= 0) m_globalIds.emplace_back(row[m_globalId].View());
  }

  // An empty shape writes no member at all here, not even a centroid or an envelope.
  void WriteShapes(std::string_view stored, ShapeEncoder& shapes) {
    if (stored.empty()) return;
    if (m_format.writeGeometry) shapes.Append(stored, m_writer.Raw(m_geometryKey));
    if (m_format.writeCentroid) shapes.AppendCentroid(stored, m_writer.Raw(m_centroidKey));
    if (m_format.writeEnvelope) shapes.AppendEnvelope(stored, m_writer.Raw(m_envelopeKey));
  }

  void WriteAttributes(const JSONKey& key, const Cell* row) {
    m_writer.StartObject(key);
    for (const Attribute& attribute : m_attributes) {
      WriteCell(attribute, answers::Presented(row[attribute.position], attribute.type));
    }
    m_writer.EndObject();
  }

  void WriteCell(const Attribute& attribute, const Cell& cell) {
    switch (cell.kind) {
      case Cell::Null:
        return m_writer.Write(attribute.key, nullptr);
      case Cell::Int:
      case Cell::Date:
        // Dates go out as whole milliseconds, like integers.
        return m_writer.Write(attribute.key, cell.i);
      case Cell::Real:
        if (m_format.shape.format == ShapeFormat::GeoJson) return WriteDecimal(attribute, cell.r);
        return m_writer.WriteNumber(attribute.key, cell.r, attribute.decimals);
      case Cell::Text:
        return m_writer.Write(attribute.key, cell.View());
      case Cell::Blob:
        return m_writer.Write(attribute.key, EncodeBase64(cell.View()));
    }
  }

  // Programs take a column's type from the numbers that they see first, and would cut off later decimals.
  void WriteDecimal(const Attribute& attribute, double number) {
    constexpr std::string_view kNoDecimals = ".0";
    // Leaves room for the suffix behind the longest number.
    char digits[kLongestNumber + kNoDecimals.size()];
    char* end = SpellNumber(digits, number, attribute.decimals);
    // So 12 becomes 12.0, while 1.5 and 1e+20 stay as they are. The n catches words such as nan,
    // inf and null, which a suffix would spoil.
    const bool isWhole = std::string_view(digits, end).find_first_of(".en") == std::string_view::npos;
    if (isWhole) end = std::ranges::copy(kNoDecimals, end).out;
    m_writer.WriteRaw(attribute.key, {digits, end});
  }

  JSONWriter& m_writer;
  // Fields and format are copies, but the writer is a reference and must outlive the encoder. The
  // positions below are initialised from m_fields, which therefore has to be declared before them.
  const Fields m_fields;
  const FeatureFormat m_format;
  const int m_shape = m_fields.FindType(FieldType::Geometry);
  const int m_objectId = m_fields.FindType(FieldType::OID);
  const int m_globalId = m_fields.FindType(FieldType::GlobalID);
  const JSONKey m_attributesKey{c_attributes}, m_propertiesKey{c_properties}, m_geometryKey{c_geometry};
  const JSONKey m_centroidKey{"centroid"}, m_envelopeKey{"envelope"}, m_typeKey{"type"}, m_idKey{"id"};
  std::vector<Attribute> m_attributes;

  answers::HookedRow m_hooked;
  ShapeEncoder m_shapes;
  std::optional<ShapeEncoder> m_rowShapes;
  std::vector<String> m_rowBytes;
  // Grows by one entry with each feature written, in their order, if ids are collected and a
  // GlobalID field exists.
  std::vector<String> m_globalIds;
};

FeatureJSON::FeatureJSON(JSONWriter& writer, const Fields& fields, const FeatureFormat& format, RowHook hook)
    : m_encoder(std::make_unique<Encoder>(writer, fields, format, std::move(hook))) {}

FeatureJSON::~FeatureJSON() = default;

void FeatureJSON::Write(const Cell* row) { m_encoder->WriteCells(row); }

void FeatureJSON::Write(std::string_view name, IRow* row) { m_encoder->WriteRow(name, row); }

const std::vector<String>& FeatureJSON::GlobalIds() const { return m_encoder->GlobalIds(); }

}  // namespace kelvo
