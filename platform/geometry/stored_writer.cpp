/*
 * Writes a Shape as GeoPackage bytes: a little-endian header, an envelope unless the shape is a
 * point or empty, then WKB whose codes follow from the type, the arcs and the form asked for. The
 * public functions check the shape, then Write appends from front to back through a ShapeWriter.
 * The check must come first, as the writer indexes ordinates and parts without testing them.
 */
#include <algorithm>
#include <cstring>

#include "geometry/detail/structure.h"
#include "geometry/detail/wkb.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

using geo::Wkb;

class ShapeWriter {
 public:
  ShapeWriter(const Shape& shape, String& out) : m_shape(shape), m_out(out) {}

  void WriteHeader(int32_t srsId) {
    // An envelope would only repeat a point. Without it, a point of x and y has the form that
    // ReadUsualPoint takes at once.
    const bool withBox = !m_shape.IsEmpty() && m_shape.type != GeometryType::Point;
    const int flags =
        geo::kLittleEndianFlag | (withBox ? geo::kXyEnvelopeFlag : 0) | (m_shape.IsEmpty() ? geo::kEmptyFlag : 0);
    m_out += {'G', 'P', '\0', static_cast<char>(flags)};
    Put(srsId);
    if (!withBox) return;
    const Envelope box = geo::PlainBounds(m_shape);
    for (const double value : {box.xMin, box.xMax, box.yMin, box.yMax}) Put(value);
  }

  void WritePoints(bool lone) {
    const size_t count = m_shape.VertexCount();
    if (!lone || count > 1) {
      PutTag(Wkb::MultiPoint);
      PutCount(count);
    } else if (count == 0) {
      PutTag(Wkb::Point);
      for (size_t i = 0; i < m_shape.Stride(); ++i) Put(kNoOrdinate);
    }
    for (size_t i = 0; i < count; ++i) {
      PutTag(Wkb::Point);
      PutOrdinates(i, i + 1);
    }
  }

  void WriteLines(bool lone) {
    const size_t count = m_shape.PartCount();
    if (!lone || count != 1) {
      // A lone shape without parts becomes a LINESTRING, and the 0 that follows then counts its
      // vertices instead of members. With exactly one part PutCurve writes the only tag.
      PutTag(lone && count == 0 ? Wkb::LineString : m_shape.HasArcs() ? Wkb::MultiCurve : Wkb::MultiLineString);
      PutCount(count);
    }
    for (size_t part = 0; part < count; ++part) PutCurve(part);
  }

  void WritePolygons(bool lone) {
    const size_t count = m_shape.OuterRingCount();
    if (m_shape.type == GeometryType::MultiPatch) {
      PutTag(Wkb::PolyhedralSurface);
      PutCount(count);
    } else if (!lone || count != 1) {
      PutTag(lone && count == 0 ? Wkb::Polygon : m_shape.HasArcs() ? Wkb::MultiSurface : Wkb::MultiPolygon);
      PutCount(count);
    }
    for (size_t ring = 0; ring < m_shape.PartCount(); ring = geo::PolygonEnd(m_shape, ring)) PutPolygon(ring);
  }

 private:
  template <class T>
  void Put(T value) {
    // Copies the machine's own byte order, which has to be little-endian to match the flag and the
    // tags.
    m_out.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void PutCount(size_t count) { Put(static_cast<uint32_t>(count)); }
  void PutTag(Wkb type) {
    m_out += '\1';
    Put(static_cast<uint32_t>(type) + (m_shape.hasZ ? geo::kWkbZ : 0) + (m_shape.hasM ? geo::kWkbM : 0));
  }
  void PutOrdinates(size_t begin, size_t end) {
    const size_t stride = m_shape.Stride();
    m_out.append(reinterpret_cast<const char*>(&m_shape.ordinates[begin * stride]),
                 (end - begin) * stride * sizeof(double));
  }
  void PutPositions(size_t begin, size_t end) {
    PutCount(end - begin);
    PutOrdinates(begin, end);
  }

  void PutPolygon(size_t ring) {
    const size_t end = geo::PolygonEnd(m_shape, ring);
    // One arc anywhere makes every polygon of the shape a CURVEPOLYGON, whose rings carry their
    // own tags; rings of a plain polygon have just a count.
    PutTag(m_shape.HasArcs() ? Wkb::CurvePolygon : Wkb::Polygon);
    PutCount(end - ring);
    for (size_t part = ring; part < end; ++part) {
      if (m_shape.HasArcs()) {
        PutCurve(part);
      } else {
        PutPositions(m_shape.PartBegin(part), m_shape.parts[part].end);
      }
    }
  }

  void PutCurve(size_t part) {
    const size_t begin = m_shape.PartBegin(part), end = m_shape.parts[part].end;
    const auto firstArc = std::upper_bound(m_shape.arcs.begin(), m_shape.arcs.end(), begin);
    const auto lastArc = std::lower_bound(firstArc, m_shape.arcs.end(), end);
    if (firstArc == lastArc) {
      PutTag(Wkb::LineString);
      PutPositions(begin, end);
      return;
    }
    PutTag(Wkb::CompoundCurve);
    // The number of runs is known only after the loop, so a 0 holds its place. An index is kept
    // because a pointer would dangle once the string grows.
    const size_t countAt = m_out.size();
    uint32_t runs = 0;
    Put(runs);
    auto arc = firstArc;
    // With vertices 0 to 4 and an arc middle at 1, the first run is a CIRCULARSTRING of 0 to 2,
    // the second a LINESTRING of 2 to 4. Runs share a vertex, as ReadRun expects, and adjoining
    // arcs form one run.
    for (size_t from = begin; from + 1 < end; ++runs) {
      size_t to = from;
      for (; arc != lastArc && *arc == to + 1; ++arc) to += 2;
      PutTag(to > from ? Wkb::CircularString : Wkb::LineString);
      if (to == from) to = (arc != lastArc ? *arc : end) - 1;
      PutPositions(from, to + 1);
      from = to;
    }
    std::memcpy(&m_out[countAt], &runs, sizeof runs);
  }

  const Shape& m_shape;
  String& m_out;
};

const char* Write(const Shape& shape, int32_t srsId, String* bytes, StoredForm form) {
  if (shape.type == GeometryType::Envelope) return Write(PolygonShape(shape.Bounds()), srsId, bytes, form);
  const bool points = shape.type == GeometryType::Point || shape.type == GeometryType::Multipoint;
  if (!points && !geo::HasSegments(shape.type)) return "A geometry of this type cannot be stored.";

  bytes->clear();
  // Exact for a MULTIPOLYGON of one ring: 8 + 32 + 9 bytes for header, envelope and collection,
  // then 9 + 4 for polygon and ring. Many points or curves take more, and the string grows.
  bytes->reserve(49 + 13 * shape.PartCount() + shape.ordinates.size() * sizeof(double));
  ShapeWriter writer(shape, *bytes);
  writer.WriteHeader(srsId);
  const bool lone = form == StoredForm::single || shape.type == GeometryType::Point;
  if (points) {
    writer.WritePoints(lone);
  } else if (shape.type == GeometryType::Polyline) {
    writer.WriteLines(lone);
  } else {
    writer.WritePolygons(lone);
  }
  return nullptr;
}

}  // namespace

const char* TryWriteStored(const Shape& shape, int32_t srsId, String* bytes, StoredForm form) {
  // A flaw returns before Write clears the bytes, so the caller's string stays as it was.
  const char* const flaw = geo::FindFlaw(shape);
  return flaw ? flaw : Write(shape, srsId, bytes, form);
}

void WriteStored(const Shape& shape, int32_t srsId, String* bytes, StoredForm form) {
  if (const char* flaw = TryWriteStored(shape, srsId, bytes, form)) Fail(E_INVALID_GEOMETRY, flaw);
}

void RewriteStored(const Shape& shape, int32_t srsId, String* bytes, StoredForm form) {
  const char* flaw = geo::FindLayoutFlaw(shape);
  if (!flaw) flaw = Write(shape, srsId, bytes, form);
  if (flaw) Fail(E_INVALID_GEOMETRY, flaw);
}

}  // namespace kelvo
