/*
 * Stores and edits shapes as flat arrays. `ordinates` holds Stride() numbers for each vertex in
 * the order x, y, z, m, without those that the shape lacks; a part is known by the index after its
 * last vertex, and an arc by the index of its middle vertex. New vertices go through AddVertex,
 * which keeps the end of the last part in step, and whole parts through geo::CopyPart. Set hasZ
 * and hasM directly only while there are no vertices; afterwards SetDimensions must rearrange the
 * numbers.
 */
#include "geometry/shape.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"

namespace kelvo {

// The sweep is signed by direction, hence the absolute value: radius 2 with a sweep of minus a
// quarter turn gives about 3.14. Without an arc it is the straight distance.
double Segment::Length() const {
  const auto arc = geo::ArcOf(*this);
  return arc ? arc->radius * std::abs(arc->sweep) : geo::Separation(from, to);
}

void Envelope::Include(double x, double y) {
  // The first point becomes both corners, as an empty box has no limits to widen.
  if (IsEmpty()) {
    xMin = xMax = x;
    yMin = yMax = y;
    return;
  }
  // The order of the arguments matters: with the old limit first, std::min and std::max keep it
  // when the new value is NaN.
  xMin = std::min(xMin, x);
  xMax = std::max(xMax, x);
  yMin = std::min(yMin, y);
  yMax = std::max(yMax, y);
}

// Nothing is projected, so both boxes must be in the same reference. An empty one contributes
// nothing, not even its reference.
void Envelope::Union(const Envelope& other) {
  if (other.IsEmpty()) return;
  if (!reference) reference = other.reference;
  Include(other.xMin, other.yMin);
  Include(other.xMax, other.yMax);
}

void Envelope::Expand(double dx, double dy, bool ratio) {
  if (IsEmpty()) return;
  if (ratio) {
    dx = Width() * (dx - 1) / 2;
    dy = Height() * (dy - 1) / 2;
  }
  xMin -= dx;
  xMax += dx;
  yMin -= dy;
  yMax += dy;
}

Envelope Envelope::Widened(double reach) const {
  Envelope box = *this;
  box.Expand(reach, reach, false);
  return box;
}

// Type, dimensions and reference stay, so the shape can be filled anew.
void Shape::Clear() {
  ordinates.clear();
  parts.clear();
  arcs.clear();
}

Shape Shape::EmptyCopy() const { return {.type = type, .hasZ = hasZ, .hasM = hasM, .reference = reference}; }

// M sits at position 3 with z and at 2 without. The index must be below VertexCount().
Vertex Shape::VertexAt(size_t i) const {
  const double* position = &ordinates[i * Stride()];
  return {position[0], position[1], hasZ ? position[2] : kNoOrdinate, hasM ? position[2 + hasZ] : kNoOrdinate};
}

void Shape::PutVertex(size_t i, const Vertex& vertex) {
  double* position = &ordinates[i * Stride()];
  position[0] = vertex.x;
  position[1] = vertex.y;
  if (hasZ) position[2] = vertex.z;
  if (hasM) position[2 + hasZ] = vertex.m;
}

// A hole comes back as an outer ring, so that it can stand as a polygon by itself. An index past
// the end gives an empty shape.
Shape Shape::PartAt(size_t i) const {
  Shape part = EmptyCopy();
  if (i < parts.size()) geo::CopyPart(*this, i, geo::HasRings(type) ? PartKind::outerRing : PartKind::path, &part);
  return part;
}

// The end starts at the current vertex count, so the part is empty until AddVertex moves it. Two
// calls in a row leave an empty part behind.
void Shape::StartPart(PartKind kind) { parts.push_back({static_cast<uint32_t>(VertexCount()), kind}); }

void Shape::AddVertex(const Vertex& vertex) {
  if (parts.empty()) StartPart(geo::HasRings(type) ? PartKind::outerRing : PartKind::path);
  ordinates.push_back(vertex.x);
  ordinates.push_back(vertex.y);
  if (hasZ) ordinates.push_back(vertex.z);
  if (hasM) ordinates.push_back(vertex.m);
  ++parts.back().end;
}

// The arc starts at the vertex before `middle`, so the part must already have one. With one vertex
// present, index 1 is noted and vertices 1 and 2 are added; the index has to be taken first.
void Shape::AddArc(const Vertex& middle, const Vertex& to) {
  arcs.push_back(static_cast<uint32_t>(VertexCount()));
  AddVertex(middle);
  AddVertex(to);
}

void Shape::AddPart(const Shape& part) {
  // Adding a shape to itself would read from arrays that grow meanwhile, so a copy is added
  // instead.
  if (&part == this) return AddPart(Shape(part));
  // A shape without a type takes on type, dimensions and reference of the first one added.
  if (type == GeometryType::None) *this = part.EmptyCopy();
  if (!geo::HasSegments(type)) {
    for (size_t i = 0; i < part.VertexCount(); ++i) AddVertex(part.VertexAt(i));
    return;
  }
  // Must outlive `other`, which may refer to it.
  Shape storage;
  const Shape& other = geo::WithoutEnvelope(part, &storage);
  for (size_t i = 0; i < other.PartCount(); ++i) {
    // Holes stay holes, and any other kind becomes an outer ring. Where the target has no rings,
    // all become paths.
    const PartKind ring = other.parts[i].kind == PartKind::hole ? PartKind::hole : PartKind::outerRing;
    geo::CopyPart(other, i, geo::HasRings(type) ? ring : PartKind::path, this);
  }
}

size_t Shape::OuterRingCount() const {
  return std::count_if(parts.begin(), parts.end(), [](const Part& part) { return part.kind == PartKind::outerRing; });
}

// `ring` counts all parts, not just outer rings. If part 1 is a hole, asking for 1 gives an empty
// polygon, and the hole comes along with its outer ring.
Shape Shape::PolygonOf(size_t ring) const {
  Shape polygon = EmptyCopy();
  if (ring >= parts.size() || parts[ring].kind != PartKind::outerRing) return polygon;
  for (size_t i = ring, end = geo::PolygonEnd(*this, ring); i < end; ++i) {
    geo::CopyPart(*this, i, parts[i].kind, &polygon);
  }
  return polygon;
}

std::vector<Segment> Shape::Segments(size_t part) const {
  std::vector<Segment> segments;
  // Points, unknown parts and parts without vertices give an empty list and never reach
  // ForEachSegment.
  if (!geo::HasSegments(type) || part >= parts.size() || parts[part].end == PartBegin(part)) return segments;
  geo::ForEachSegment(*this, part, [&](const Segment& s) { segments.push_back(s); });
  return segments;
}

// Paths A, B become B, A, each run backwards, so the whole line is travelled from its end. Rings
// keep their order, because holes belong to the outer ring before them. An envelope stays, as its
// two vertices are the lower and the upper corner.
void Shape::Reverse() {
  if (type == GeometryType::Envelope) return;
  if (type == GeometryType::Polyline && parts.size() > 1) {
    Shape reordered = EmptyCopy();
    for (size_t part = parts.size(); part-- > 0;) geo::CopyPart(*this, part, PartKind::path, &reordered);
    *this = std::move(reordered);
  }
  for (size_t part = 0; part < parts.size(); ++part) geo::ReversePart(this, part);
}

void Shape::Move(double dx, double dy) {
  for (size_t i = 0, stride = Stride(); i < ordinates.size(); i += stride) {
    ordinates[i] += dx;
    ordinates[i + 1] += dy;
  }
}

void Shape::SetDimensions(bool z, bool m, double defaultZ) {
  if (z == hasZ && m == hasM) return;
  const size_t count = VertexCount(), oldStride = Stride(), newStride = 2 + z + m;
  // Sized for the wider layout while both are in use. From xy to xyz, two vertices take 6 numbers:
  // vertex 1 is read at 2 and written at 3, then vertex 0 is spread out.
  ordinates.resize(count * std::max(oldStride, newStride));
  // In place: a growing shape is filled from its end, so that nothing is overwritten before it is read.
  for (size_t n = 0; n < count; ++n) {
    const size_t i = newStride > oldStride ? count - 1 - n : n;
    const Vertex vertex = VertexAt(i);
    double* position = &ordinates[i * newStride];
    position[0] = vertex.x;
    position[1] = vertex.y;
    if (z) position[2] = hasZ ? vertex.z : defaultZ;
    if (m) position[2 + z] = vertex.m;
  }
  ordinates.resize(count * newStride);
  // Only now, because VertexAt reads the old layout by these flags.
  hasZ = z;
  hasM = m;
}

Envelope Shape::Bounds() const {
  Envelope box = geo::PlainBounds(*this);
  box.reference = reference;
  return box;
}

// NaN marks an absent ordinate and never equals itself, so two of them count as the same. The
// references are not compared.
bool SameCoordinates(const Shape& a, const Shape& b) {
  const auto same = [](double x, double y) { return x == y || (std::isnan(x) && std::isnan(y)); };
  return a.type == b.type && a.hasZ == b.hasZ && a.hasM == b.hasM && a.parts == b.parts && a.arcs == b.arcs &&
         std::equal(a.ordinates.begin(), a.ordinates.end(), b.ordinates.begin(), b.ordinates.end(), same);
}

// Moves each ordinate of its own copy of `b` that is near enough onto that of `a`, then compares
// exactly. NaN is never near, so it is left to that comparison, as are differing lengths and
// dimensions.
bool SameCoordinates(const Shape& a, Shape b, double xy, double z, double m) {
  // By position in the vertex: without z the third number is m, so its tolerance moves up.
  const double reach[] = {xy, xy, a.hasZ ? z : m, m};
  for (size_t i = 0; i < std::min(a.ordinates.size(), b.ordinates.size()); ++i) {
    if (std::abs(a.ordinates[i] - b.ordinates[i]) <= reach[i % a.Stride()]) b.ordinates[i] = a.ordinates[i];
  }
  return SameCoordinates(a, b);
}

// NaN for z or m gives a shape without that dimension; NaN for x or y gives an empty point.
Shape PointShape(const Vertex& vertex, ISpatialReference* reference) {
  Shape point{.type = GeometryType::Point,
              .hasZ = !std::isnan(vertex.z),
              .hasM = !std::isnan(vertex.m),
              .reference = reference};
  if (!std::isnan(vertex.x) && !std::isnan(vertex.y)) point.AddVertex(vertex);
  return point;
}

Shape EnvelopeShape(const Envelope& box) {
  Shape shape{.type = GeometryType::Envelope, .reference = box.reference};
  if (box.IsEmpty()) return shape;
  shape.ordinates = {box.xMin, box.yMin, box.xMax, box.yMax};
  // One path that ends after vertex 2, the upper corner.
  shape.parts = {{2, PartKind::path}};
  return shape;
}

Shape PolygonShape(const Envelope& box) {
  Shape shape{.type = GeometryType::Polygon, .reference = box.reference};
  if (!box.IsEmpty()) geo::AddRing(box, &shape);
  return shape;
}

}  // namespace kelvo
