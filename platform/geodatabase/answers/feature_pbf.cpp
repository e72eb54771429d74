/*
 * Encodes query answers as protocol buffers. FeaturePBF::Encode lets the generated classes
 * serialise a header, then appends each row's feature as raw bytes behind it, and finally puts the
 * whole into an Answer. This works because a protobuf message may be continued by appending
 * further encoded members. FeatureEncoder keeps its buffers from row to row, so one encoder serves
 * one answer at a time. Counts and lists of ids go through the generated classes alone.
 */
#include <cstring>
#include <forward_list>

#include "base/large_text.h"
#include "base/text.h"
#include "base/text_limits.h"
#include "base/varint.h"
#include "geodatabase/answers/columns.h"
#include "geodatabase/each_row.h"
#include "geodatabase/feature_writers.h"
#include "geodatabase/features.pb.h"
#include "geometry/projection.h"

// Features are written by hand: the generated classes would allocate for every value. All else goes through them.
namespace kelvo {

namespace {

using kelvoPBuffer::Answer;
using kelvoPBuffer::Features;
using Feature = kelvoPBuffer::KelvoTypes_Feature;
using Value = kelvoPBuffer::KelvoTypes_Value;

// Protobuf stores a fixed 64-bit number with its lowest byte first, and PutValue copies doubles
// straight from memory.
static_assert(std::endian::native == std::endian::little);

// Protobuf's wire types, kept in the low three bits of a tag: field 2 with kCounted gives 2 << 3 |
// 2 = 18.
enum Wire { kVarint = 0, kFixed64 = 1, kCounted = 2 };

// All field numbers here are below 16, so a tag is one byte.
constexpr char Tag(int field, Wire wire) { return static_cast<char>(field << 3 | wire); }

// What a value takes beside the bytes of its text or blob.
constexpr size_t kValueBytes = 24;
// One byte of tag and at most ten for the length, the longest varint of 64 bits.
constexpr size_t kHeadBytes = 11;

// Returns the place behind what it wrote, as do the other Put functions, so calls can be chained.
// None of them checks for room; the caller must have reserved it.
inline char* PutHead(char* at, int field, size_t size) {
  *at++ = Tag(field, kCounted);
  return PutVarint(at, size);
}

inline char* PutNumber(char* at, int field, uint64_t number) {
  *at++ = Tag(field, kVarint);
  return PutVarint(at, number);
}

// Each value is a message of its own within the feature, so its size comes first. The integer 5 is
// zigzagged to 10, which takes one byte: the inner size is 1 + 1 = 2, and the whole takes 4 bytes.
inline char* PutNumberValue(char* at, int field, uint64_t number) {
  return PutNumber(PutHead(at, Feature::kValuesFieldNumber, 1 + VarintSize(number)), field, number);
}

// A text of 3 bytes has an inner size of 1 + 1 + 3 = 5 and takes 7 bytes in all.
inline char* PutBytesValue(char* at, int field, const Cell& cell) {
  at = PutHead(at, Feature::kValuesFieldNumber, 1 + VarintSize(cell.size) + cell.size);
  at = PutHead(at, field, cell.size);
  std::memcpy(at, cell.bytes, cell.size);
  return at + cell.size;
}

char* PutStampValue(char* at, const Cell& text) {
  const std::optional<DateParts> parts = ParseDateParts(text.View());
  // Text that cannot be read as a date is sent as null, as the field promises a stamp.
  if (!parts) return PutNumberValue(at, Value::kIsNullFieldNumber, true);
  const uint64_t local = ZigZag(parts->local), offset = ZigZag(parts->offsetMinutes);
  const size_t size = 2 + VarintSize(local) + VarintSize(offset);
  // Two varints and their tags take at most 22 bytes, so the stamp's own length fits in one byte;
  // with its tag that makes the 2 added here.
  at = PutHead(PutHead(at, Feature::kValuesFieldNumber, 2 + size), Value::kStampFieldNumber, size);
  at = PutNumber(at, kelvoPBuffer::Stamp::kLocalMsFieldNumber, local);
  return PutNumber(at, kelvoPBuffer::Stamp::kOffsetMinutesFieldNumber, offset);
}

inline char* PutValue(char* at, const Cell& cell, FieldType type) {
  switch (cell.kind) {
    case Cell::Int:
      return PutNumberValue(at, Value::kIntegerFieldNumber, ZigZag(cell.i));
    case Cell::Date:
      return PutNumberValue(at, Value::kDateFieldNumber, ZigZag(cell.i));
    case Cell::Real:
      at = PutHead(at, Feature::kValuesFieldNumber, 1 + sizeof cell.r);
      *at++ = Tag(Value::kNumberFieldNumber, kFixed64);
      std::memcpy(at, &cell.r, sizeof cell.r);
      return at + sizeof cell.r;
    case Cell::Text:
      if (type == FieldType::TimestampOffset) return PutStampValue(at, cell);
      return PutBytesValue(at, Value::kTextFieldNumber, cell);
    case Cell::Blob:
      return PutBytesValue(at, Value::kBlobFieldNumber, cell);
    default:
      return PutNumberValue(at, Value::kIsNullFieldNumber, true);
  }
}

// A projector set in the format goes before the cursor's. Whichever applies, the reference becomes
// the one it projects to, so that the header describes the coordinates as sent.
ShapeOutput OutputFor(ShapeOutput output, ICursor* cursor) {
  if (output.format != ShapeFormat::Compact) output.format = ShapeFormat::Pbf;
  if (!output.projector) output.projector = cursor->GetProjector();
  if (output.projector) output.reference = output.projector->To();
  return output;
}

// Centroids and envelopes use the plain format even where the geometry itself is compact.
ShapeOutput Plain(ShapeOutput output) {
  output.format = ShapeFormat::Pbf;
  return output;
}

String NameOfType(const Fields& fields, FieldType type) {
  const int position = fields.FindType(type);
  return position < 0 ? "" : fields[position].name;
}

class FeatureEncoder {
 public:
  // Fields and format are kept by reference and must outlive the encoder.
  FeatureEncoder(const Fields& fields, const FeatureFormat& format, std::vector<answers::Column> columns,
                 const ShapeOutput& output)
      : m_fields(fields),
        m_format(format),
        m_columns(std::move(columns)),
        m_output(output),
        m_shapes(output),
        m_plainShapes(Plain(output)) {}

  // The members of `Features` that stand before the features.
  String Header() const {
    Features header;
    // Naming either id field in the format replaces both: the other is then sent as given, even if
    // empty, and not looked up by type.
    const bool namesIds = !m_format.objectIdField.empty() || !m_format.globalIdField.empty();
    header.set_object_id_field(namesIds ? m_format.objectIdField : NameOfType(m_fields, FieldType::OID));
    header.set_global_id_field(namesIds ? m_format.globalIdField : NameOfType(m_fields, FieldType::GlobalID));
    // A geometry type given by the format is described even when the rows have no shape field.
    if (m_shape >= 0 || m_format.geometryType != GeometryType::None) DescribeShapes(&header);
    for (const answers::Column& column : m_columns) {
      const Field& field = m_fields[column.position];
      kelvoPBuffer::KelvoTypes_Field* described = header.add_fields();
      described->set_name(column.name);
      described->set_alias(field.alias.empty() ? column.name : field.alias);
      described->set_type(static_cast<int32_t>(field.type));
      if (field.length > 0) described->set_length(field.length);
    }
    return header.SerializeAsString();
  }

  void Append(const Cell* row, String* out) {
    // Shapes and values are prepared first, because the room needed depends on their sizes.
    EncodeShapes(m_shape < 0 ? "" : row[m_shape].View());
    GatherValues(row);
    size_t room = kHeadBytes + m_columns.size() * kValueBytes + m_shapeBytes.size();
    for (const Cell& value : m_values) room += value.size;
    // The buffer only grows, so after the largest row so far no more allocation is needed.
    if (m_feature.size() < room) m_feature.resize(room);

    char* const body = m_feature.data() + kHeadBytes;
    char* end = body;
    for (size_t i = 0; i < m_columns.size(); ++i) end = PutValue(end, m_values[i], m_columns[i].type);
    end = std::copy(m_shapeBytes.begin(), m_shapeBytes.end(), end);
    // The length is known only now, so its place was left free.
    char* const start = body - 1 - VarintSize(end - body);
    // A body of 300 bytes needs a length of two bytes, so start lies three bytes before it and the
    // first eight of the eleven reserved stay unused.
    PutHead(start, Features::kFeaturesFieldNumber, end - body);
    out->append(start, end - start);
  }

 private:
  // Strict readers refuse the whole answer for one byte that is no UTF-8.
  void GatherValues(const Cell* row) {
    // Drops the previous row's mended texts. Cells point into these strings, hence a forward_list,
    // whose elements stay in place when others are added.
    m_mendedTexts.clear();
    for (size_t i = 0; i < m_columns.size(); ++i) {
      Cell& value = m_values[i] = answers::Presented(row[m_columns[i].position], m_columns[i].type);
      // The field's type tells readers which of its numbers a value has.
      if (value.kind == Cell::Int && m_columns[i].type == FieldType::Double) {
        value = Cell::OfReal(static_cast<double>(value.i));
      }
      if (value.kind != Cell::Text || IsUtf8(value.View())) continue;
      value = Cell::OfText(m_mendedTexts.emplace_front(ValidText(value.View())));
    }
  }

  void DescribeShapes(Features* header) const {
    const bool isGiven = m_format.geometryType != GeometryType::None;
    // The shape field is consulted only if the format gives no type; Header then calls this only
    // with a shape field present.
    header->set_geometry_type(static_cast<int32_t>(isGiven ? m_format.geometryType : m_fields[m_shape].geometryType));
    header->set_has_z(m_output.z);
    header->set_has_m(m_output.m);
    if (m_output.reference) WriteReference(m_output.reference, header->mutable_spatial_reference());
    WriteGrid(m_output.grid ? *m_output.grid : GridOf(m_output.reference), header->mutable_transform());
  }

  void EncodeShapes(std::string_view stored) {
    m_shapeBytes.clear();
    if (stored.empty()) return;
    if (m_format.writeGeometry) {
      const bool isCompact = m_output.format == ShapeFormat::Compact;
      const int field = isCompact ? Feature::kCompactShapeFieldNumber : Feature::kGeometryFieldNumber;
      m_shapes.AppendField(field, stored, &m_shapeBytes);
    }
    if (m_format.writeCentroid) m_plainShapes.AppendCentroid(stored, &m_shapeBytes, Feature::kCentroidFieldNumber);
    if (m_format.writeEnvelope) m_plainShapes.AppendEnvelope(stored, &m_shapeBytes, Feature::kEnvelopeFieldNumber);
  }

  const Fields& m_fields;
  const FeatureFormat& m_format;
  const std::vector<answers::Column> m_columns;
  // Initialised from m_fields, as m_values is from m_columns, so the order of these members
  // matters.
  const int m_shape = m_fields.FindType(FieldType::Geometry);
  const ShapeOutput m_output;
  ShapeEncoder m_shapes, m_plainShapes;
  String m_shapeBytes, m_feature;
  std::vector<Cell> m_values = std::vector<Cell>(m_columns.size());
  std::forward_list<String> m_mendedTexts;
};

// Makes an `Answer` of the members of `Features`.
String Enclosed(bool exceeded, String features) {
  char bytes[kHeadBytes];
  if (exceeded) features.append(bytes, PutNumber(bytes, Features::kExceededTransferLimitFieldNumber, true));
  // Checked with room for the head included, since protobuf readers count message sizes in 32-bit
  // signed integers.
  if (!std::in_range<int32_t>(features.size() + kHeadBytes)) Fail(E_FAIL, "The answer is too large for PBF.");
  // PutHead fills the bytes while the arguments are evaluated, so the head is complete when insert
  // copies it.
  features.insert(0, bytes, PutHead(bytes, Answer::kFeaturesFieldNumber, features.size()) - bytes);
  return features;
}

}  // namespace

String FeaturePBF::Encode(ICursor* cursor, const FeatureFormat& format, RowHook hook) {
  m_featureCount = 0;
  const Fields& fields = format.presentedFields ? *format.presentedFields : cursor->GetFields();
  // Presented fields may rename or retype the columns, but cells are found by position, so the
  // counts must agree.
  if (fields.Count() != cursor->GetFields().Count()) Fail(E_INVALIDARG, "The fields are not those of the rows.");
  FeatureEncoder encoder(fields, format, answers::ChooseColumns(fields, format), OutputFor(format.shape, cursor));
  answers::HookedRow hooked(std::move(hook), fields.Count());

  String answer = encoder.Header();
  const size_t headerSize = answer.size();
  const Cell* row = cursor->Next();
  // One row more than the limit is fetched but not encoded. With a limit of 2 and three rows, the
  // loop ends with the third in hand, and that tells that the limit was exceeded.
  for (; row && m_featureCount != format.recordLimit; row = cursor->Next()) {
    UsingCells(*cursor, [&] { encoder.Append(hooked.Pass(row), &answer); });
    KeepRoom(&answer);
    ++m_featureCount;
  }
  // Cuts back to the header alone; m_featureCount still tells how many were encoded.
  if (row && !format.keepFeaturesWhenExceeded) answer.resize(headerSize);
  return Enclosed(row, std::move(answer));
}

String FeaturePBF::EncodeCount(uint64_t count) {
  Answer answer;
  answer.set_count(count);
  return answer.SerializeAsString();
}

String FeaturePBF::EncodeObjectIds(std::string_view field, bool exceeded, std::span<const int64_t> ids) {
  Answer answer;
  kelvoPBuffer::ObjectIds* list = answer.mutable_object_ids();
  list->set_field(String(field));
  // Copies the ids in bulk, in the order given.
  list->mutable_ids()->Add(ids.begin(), ids.end());
  if (exceeded) list->set_exceeded_transfer_limit(true);
  return answer.SerializeAsString();
}

}  // namespace kelvo
