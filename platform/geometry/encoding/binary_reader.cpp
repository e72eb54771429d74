/*
 * Decodes geometries from PBF messages and from the compact byte buffer into a Shape. ReadMessage
 * and ReadCompact each walk their own input and feed a ShapeBuilder, which adds up the differences
 * and rejects numbers that do not fit. The type has to come first, because AddPart depends on it;
 * parts, arcs and ordinates follow. A false from any step ends in E_INVALIDARG, and a shape that
 * was read goes through FinishRequestShape.
 */
#include "geometry/detail/structure.h"
#include "geometry/encoding/cells.h"
#include "geometry/encoding/curves.h"
#include "geometry/geometry.pb.h"

namespace kelvo {
namespace {

[[noreturn]] void RefuseMalformed() { Fail(E_INVALIDARG, "The encoded geometry is malformed."); }

// What PBF and the compact buffer share. Counts are only noted: memory grows with the numbers that really come.
class ShapeBuilder {
 public:
  ShapeBuilder(Shape& shape, bool hasZ, bool hasM) : m_shape(shape) {
    shape.Clear();
    shape.hasZ = hasZ;
    shape.hasM = hasM;
  }

  // Stores the type even when it returns false, so the shape is of use only after true.
  bool SetType(int32_t code) {
    const auto type = static_cast<GeometryType>(code);
    m_shape.type = type;
    return type == GeometryType::Point || type == GeometryType::Multipoint || geo::HasSegments(type);
  }

  // The low two bits are the kind, the rest the number of vertices: 21 is 5 vertices of kind 1.
  // The sum is made in 64 bits, so it cannot wrap before the check. Points and multipoints take
  // one part at most.
  bool AddPart(uint64_t word) {
    const uint64_t end = m_shape.PartBegin(m_shape.PartCount()) + word / 4;
    if (word % 4 == 3 || end > UINT32_MAX || (!geo::HasSegments(m_shape.type) && !m_shape.parts.empty())) return false;
    m_shape.parts.push_back({static_cast<uint32_t>(end), static_cast<PartKind>(word % 4)});
    return true;
  }

  // Each number counts from the arc before, the first from 0: 1, 2, 2 gives 1, 3, 5. A sum too
  // large is stored cut off, but the false discards the shape.
  bool AddArc(uint64_t difference) {
    const uint32_t before = m_shape.HasArcs() ? m_shape.arcs.back() : 0;
    m_shape.arcs.push_back(static_cast<uint32_t>(before + difference));
    return difference <= UINT32_MAX - before;
  }

  // Sums are kept per axis as whole numbers, so rounding does not build up from vertex to vertex.
  // Without z the third ordinate is m, which has the scale and sum of axis 3.
  bool AddOrdinate(int64_t difference, const Grid& grid) {
    const size_t index = m_shape.ordinates.size() % m_shape.Stride();
    const int axis = static_cast<int>(index == 2 && !m_shape.hasZ ? 3 : index);
    if (__builtin_add_overflow(m_cells[axis], difference, &m_cells[axis])) return false;
    m_shape.ordinates.push_back(geo::ValueOf(grid, axis, m_cells[axis]));
    return true;
  }

 private:
  Shape& m_shape;
  int64_t m_cells[4] = {};
};

bool ReadMessage(const kelvoPBuffer::KelvoTypes_Geometry& message, const Grid& grid, ShapeBuilder& builder) {
  bool sound = builder.SetType(message.type());
  for (const uint32_t word : message.parts()) sound = sound && builder.AddPart(word);
  for (const uint32_t difference : message.arcs()) sound = sound && builder.AddArc(difference);
  for (const int64_t difference : message.coords()) sound = sound && builder.AddOrdinate(difference, grid);
  return sound;
}

// Seven bits per byte, the lowest first: AC 02 is 44 + 2 * 128 = 300. False when the bytes run out
// or the tenth still announces another.
bool TakeVarint(std::string_view* bytes, uint64_t* value) {
  *value = 0;
  for (int shift = 0; shift < 64 && !bytes->empty(); shift += 7) {
    const uint8_t byte = bytes->front();
    bytes->remove_prefix(1);
    *value |= uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80) return true;
  }
  return false;
}

bool TakeList(std::string_view* bytes, ShapeBuilder& builder, bool (ShapeBuilder::*add)(uint64_t)) {
  uint64_t count = 0, value = 0;
  if (!TakeVarint(bytes, &count)) return false;
  // An exaggerated count fails as soon as the bytes run out.
  for (; count > 0; --count) {
    if (!TakeVarint(bytes, &value) || !(builder.*add)(value)) return false;
  }
  return true;
}

bool ReadCompact(std::string_view bytes, Shape* shape) {
  if (bytes.empty()) return false;
  const uint8_t flags = bytes[0];
  ShapeBuilder builder(*shape, flags & geo::kCompactZ, flags & geo::kCompactM);
  // The builder has set z and m by now. The stride equals the header's size: flags, decimals of x
  // and y, and one byte each for z and m.
  const size_t headerSize = shape->Stride();
  // The size must be checked before the decimals are read.
  if (flags >= 0x80 || !builder.SetType(flags & geo::kCompactTypeBits) || bytes.size() < headerSize) return false;
  const auto decimals = [&](size_t at) { return static_cast<int8_t>(bytes[at]); };
  // Without z or m its entry repeats another byte, which does no harm because that axis is not
  // used. The bytes are signed: FF is -1.
  const Grid grid = geo::DecimalGrid({decimals(1), decimals(1 + shape->hasZ), decimals(headerSize - 1)});
  bytes.remove_prefix(headerSize);

  if (!TakeList(&bytes, builder, &ShapeBuilder::AddPart)) return false;
  if ((flags & geo::kCompactArcs) && !TakeList(&bytes, builder, &ShapeBuilder::AddArc)) return false;
  // Ordinates have no count and run to the end of the buffer.
  for (uint64_t zigzag = 0; !bytes.empty();) {
    if (!TakeVarint(&bytes, &zigzag)) return false;
    // Zigzag puts the sign in the lowest bit: 0, 1, 2, 3 stand for 0, -1, 1, -2.
    if (!builder.AddOrdinate(static_cast<int64_t>(zigzag >> 1 ^ -(zigzag & 1)), grid)) return false;
  }
  return true;
}

}  // namespace

Shape DecodePbf(const kelvoPBuffer::KelvoTypes_Geometry& message, const Grid& grid, bool hasZ, bool hasM,
                ISpatialReference* reference) {
  Shape shape{.reference = reference};
  ShapeBuilder builder(shape, hasZ, hasM);
  if (!ReadMessage(message, grid, builder)) RefuseMalformed();
  // Points may come without parts; one path then takes all vertices.
  if (shape.parts.empty() && !shape.IsEmpty() && !geo::HasSegments(shape.type)) {
    shape.parts.push_back({static_cast<uint32_t>(shape.VertexCount()), PartKind::path});
  }
  std::vector<geo::Curve> curves;
  for (const auto& curve : message.curves()) {
    const bool isBezier = curve.bezier_size() == 4 && curve.ellipse_size() == 0;
    // A curve has either 4 Bezier numbers or 6 of an ellipse, never both.
    if (!isBezier && (curve.bezier_size() != 0 || curve.ellipse_size() != 6)) RefuseMalformed();
    const auto& numbers = isBezier ? curve.bezier() : curve.ellipse();
    curves.push_back({curve.after(), {numbers.begin(), numbers.end()}});
  }
  geo::FinishRequestShape(std::move(curves), &shape);
  return shape;
}

Shape DecodeCompact(std::string_view bytes, ISpatialReference* reference) {
  Shape shape{.reference = reference};
  if (!ReadCompact(bytes, &shape)) RefuseMalformed();
  geo::FinishRequestShape({}, &shape);
  return shape;
}

}  // namespace kelvo
