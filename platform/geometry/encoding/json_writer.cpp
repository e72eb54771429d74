/*
 * Writes shapes and boxes as JSON. The functions that open an object leave its last brace out, so
 * that more members can follow, and CloseWithReference adds the reference and the brace.
 * ShapeSpeller walks over positions, parts and polygons, each level putting the brackets around
 * the one below, and collects the text in its buffer; Spell must end with Flush, or the rest would
 * be lost.
 */
#include <charconv>
#include <cstring>

#include "geometry/detail/structure.h"
#include "geometry/encoding/writers.h"
#include "json/spelling.h"

namespace kelvo {
namespace {

// Spells into a buffer on the stack and appends to the answer in blocks: appending each number costs as much as
// spelling it.
class ShapeSpeller {
 public:
  ShapeSpeller(const Shape& shape, const geo::JsonStyle& style, String& out)
      : m_shape(shape), m_style(style), m_out(out) {}

  void Spell() {
    const GeometryType type = m_shape.type;
    // An empty point has no position to write and falls through to the last branch, which gives it
    // an empty array.
    if (type == GeometryType::Point && !m_shape.IsEmpty()) {
      Put(R"({"type":"Point","coordinates":)");
      PutPosition(m_shape.ordinates.data(), nullptr);
    } else if (geo::HasRings(type)) {
      PutPolygons();
    } else if (type == GeometryType::Polyline) {
      PutLines();
    } else {
      Put(type == GeometryType::Point ? R"({"type":"Point","coordinates":)" : R"({"type":"MultiPoint","coordinates":)");
      PutPositions(0, m_shape.VertexCount(), false);
    }
    // The reader takes a third number for z unless told otherwise; four numbers leave no doubt.
    if (m_shape.hasM && !m_shape.hasZ) Put(R"(,"hasZ":false)");
    if (m_shape.HasArcs()) PutArcs();
    Flush();
  }

 private:
  // MakeRoom guarantees this much, so no more may be written between two calls of it: four numbers
  // with their punctuation, or a fixed text and a number. PutInteger and PutPosition do not check
  // for themselves.
  static constexpr size_t kLongestPiece = 4 * kLongestNumber + 64;

  void Flush() {
    m_out.append(m_buffer, m_at - m_buffer);
    m_at = m_buffer;
  }
  void MakeRoom() {
    if (m_at > std::end(m_buffer) - kLongestPiece) Flush();
  }
  void Put(std::string_view text) {
    MakeRoom();
    std::memcpy(m_at, text.data(), text.size());
    m_at += text.size();
  }
  void PutInteger(int64_t number) { m_at = std::to_chars(m_at, m_at + kLongestNumber, number).ptr; }

  void PutPlace(const double* position, const double* before, int axis) {
    if (m_style.cells) {
      // Cells 10, 13 and 11 come out as 10, 3 and -2. z and m do not pass through here and stay
      // full numbers.
      PutInteger(static_cast<int64_t>(position[axis]) - (before ? static_cast<int64_t>(before[axis]) : 0));
    } else if (m_style.decimals < 0) {
      m_at = SpellNumber(m_at, position[axis]);
    } else {
      m_at = SpellNumber(m_at, position[axis], m_style.decimals);
    }
  }

  void PutPosition(const double* position, const double* before) {
    *m_at++ = '[';
    PutPlace(position, before, 0);
    *m_at++ = ',';
    PutPlace(position, before, 1);
    for (size_t axis = 2; axis < m_stride; ++axis) {
      *m_at++ = ',';
      m_at = SpellNumber(m_at, position[axis]);
    }
    *m_at++ = ']';
  }

  void PutPositions(size_t begin, size_t end, bool connected) {
    Put("[");
    for (size_t i = begin; i < end; ++i) {
      const double* position = &m_shape.ordinates[i * m_stride];
      MakeRoom();
      if (i > begin) *m_at++ = ',';
      // Each part starts afresh with absolute cells, whereas in the binary formats the differences
      // run on from part to part. The positions of a multipoint are not connected and all stay
      // absolute.
      PutPosition(position, connected && i > begin ? position - m_stride : nullptr);
    }
    Put("]");
  }

  void PutParts(size_t begin, size_t end) {
    Put("[");
    for (size_t part = begin; part < end; ++part) {
      if (part > begin) Put(",");
      PutPositions(m_shape.PartBegin(part), m_shape.parts[part].end, true);
    }
    Put("]");
  }

  void PutLines() {
    if (m_shape.PartCount() > 1) {
      Put(R"({"type":"MultiLineString","coordinates":)");
      PutParts(0, m_shape.PartCount());
    } else {
      Put(R"({"type":"LineString","coordinates":)");
      PutPositions(0, m_shape.VertexCount(), true);
    }
  }

  void PutPolygons() {
    const bool faces = m_shape.type == GeometryType::MultiPatch;
    // A multipatch keeps the deeper nesting even with a single polygon, as its reader expects
    // three levels.
    if (!faces && m_shape.OuterRingCount() <= 1) {
      Put(R"({"type":"Polygon","coordinates":)");
      return PutParts(0, m_shape.PartCount());
    }
    Put(faces && !m_style.geoJson ? R"({"type":"MultiPatch","coordinates":[)"
                                  : R"({"type":"MultiPolygon","coordinates":[)");
    // PolygonEnd gives the index behind the last ring that belongs with `ring`, so each round
    // writes one polygon.
    for (size_t ring = 0, end = 0; ring < m_shape.PartCount(); ring = end) {
      if (ring > 0) Put(",");
      end = geo::PolygonEnd(m_shape, ring);
      PutParts(ring, end);
    }
    Put("]");
  }

  void PutArcs() {
    // Taken by reference, since the address tells the first arc from the others; a copy would not
    // match.
    for (const uint32_t& middle : m_shape.arcs) {
      Put(&middle == m_shape.arcs.data() ? R"(,"arcs":[)" : ",");
      PutInteger(middle);
    }
    Put("]");
  }

  const Shape& m_shape;
  const geo::JsonStyle& m_style;
  String& m_out;
  // Must stay behind m_shape, as members are set in the order of their declaration.
  const size_t m_stride = m_shape.Stride();
  char m_buffer[4096];
  // Points into the object itself, so a copied speller would write into the buffer of the other.
  char* m_at = m_buffer;
};

void CloseWithReference(ISpatialReference* reference, String* out) {
  if (reference) {
    *out += R"(,"spatialReference":)";
    AppendReference(reference, false, out);
  }
  *out += '}';
}

}  // namespace

void geo::OpenJsonShape(const Shape& shape, const JsonStyle& style, String* out) {
  ShapeSpeller(shape, style, *out).Spell();
}

void geo::OpenJsonBox(const Envelope& box, int32_t decimals, String* out) {
  *out += R"({"bbox":[)";
  // An empty box becomes an empty array, which ReadBox takes back as an empty envelope.
  if (!box.IsEmpty()) {
    char buffer[4 * (kLongestNumber + 1)], *at = buffer;
    for (const double value : {box.xMin, box.yMin, box.xMax, box.yMax}) {
      at = SpellNumber(at, value, decimals);
      *at++ = ',';
    }
    // Stops before the comma that follows the fourth number.
    out->append(buffer, at - 1);
  }
  *out += ']';
}

void AppendEnvelope(const Envelope& envelope, String* out) {
  geo::OpenJsonBox(envelope, -1, out);
  CloseWithReference(envelope.reference, out);
}

void AppendShape(const Shape& shape, bool withReference, String* out) {
  if (shape.type == GeometryType::None || shape.type == GeometryType::Bag) {
    *out += "null";
    return;
  }
  if (shape.type == GeometryType::Envelope) {
    geo::OpenJsonBox(shape.Bounds(), -1, out);
  } else {
    geo::OpenJsonShape(shape, {}, out);
  }
  CloseWithReference(withReference ? shape.reference.Get() : nullptr, out);
}

}  // namespace kelvo
