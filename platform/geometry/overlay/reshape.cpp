/*
 * Cleans and reworks single shapes. Simplify chooses by type: points lose duplicates, lines and
 * rings lose repeated vertices, and a polygon that GEOS still finds invalid after that is mended
 * on the grid. Generalise replaces arcs by chords through Densify before it thins vertices.
 * Simplify, Densify and Generalise change the shape in place, while Boundary and BoundingBox
 * return a new one.
 */
#include <cmath>
#include <set>

#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"
#include "geometry/detail/thinning.h"
#include "geometry/overlay.h"
#include "geometry/overlay/operation.h"

namespace kelvo {
namespace {

Shape DistinctPoints(const Shape& points) {
  Shape distinct = points.EmptyCopy();
  std::set<std::tuple<double, double, double>> seen;
  for (size_t i = 0; i < points.VertexCount(); ++i) {
    const Vertex point = points.VertexAt(i);
    // NaN has no place in the order of a set, so a missing z is compared as 0. The first of equal
    // points stays, and m is not compared.
    if (seen.emplace(point.x, point.y, std::isnan(point.z) ? 0 : point.z).second) distinct.AddVertex(point);
  }
  return distinct;
}

// One part, closed if it is a ring, without the vertices that repeat the one before; empty when it has no extent.
Shape WithoutRepeats(const Shape& shape, size_t part) {
  const Tolerances& tolerances = TolerancesOf(shape.reference);
  const bool ring = shape.type == GeometryType::Polygon;
  const Vertex first = shape.VertexAt(shape.PartBegin(part));
  Vertex end = shape.VertexAt(shape.parts[part].end - 1);
  std::vector<Segment> segments = shape.Segments(part);
  // Closes an open ring: the exchange yields the old end as the start of the closing segment and
  // makes `first` the new end.
  if (ring && !geo::SamePlace(end, first)) segments.push_back({std::exchange(end, first), first});

  Shape clean = shape.EmptyCopy();
  clean.AddVertex(first);
  for (Segment& segment : segments) {
    // Measures from the last vertex that was kept, so tiny steps add up instead of vanishing. Of
    // two steps of 0.4 cells in one direction the first is dropped, and the second then counts as
    // 0.8 and stays.
    segment.from = clean.VertexAt(clean.VertexCount() - 1);
    // An upright piece of a line, such as a pipe, is no repetition.
    const bool rises = !ring && std::abs(segment.to.z - segment.from.z) > tolerances.zResolution / 2;
    if (rises || segment.Length() > tolerances.xyResolution / 2) geo::AddSegment(segment, &clean);
  }
  // If the last segment was dropped, the part would stop short, so the last kept vertex is put at
  // the true end.
  clean.PutVertex(clean.VertexCount() - 1, end);
  // A triangle has 4 vertices with the closing one. With an arc, two edges can already enclose an
  // area, which makes 3.
  if (clean.VertexCount() < (!ring ? 2 : clean.HasArcs() ? 3 : 4)) clean.Clear();
  return clean;
}

Shape CleanParts(const Shape& shape) {
  Shape clean = shape.EmptyCopy();
  bool outerRingStays = true;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    const PartKind kind = shape.parts[part].kind;
    const Shape cleaned = WithoutRepeats(shape, part);
    // Holes follow their outer ring. If that vanished, they would otherwise end up in the polygon
    // before it.
    if (kind != PartKind::hole) outerRingStays = !cleaned.IsEmpty();
    if (outerRingStays && !cleaned.IsEmpty()) geo::CopyPart(cleaned, 0, kind, &clean);
  }
  return clean;
}

Shape ValidPolygon(Shape polygon) {
  geo::Geom geometry = geo::ToGeos(polygon);
  // A valid polygon skips the overlay, so its vertices and arcs stay and only its rings may be
  // turned.
  if (geo::IsTrue(GEOSisValid_r(geo::Geos(), geometry.get()))) {
    geo::OrientRings(&polygon);
    return polygon;
  }
  geo::RefuseTangle(polygon);
  geo::Operation operation({&polygon});
  std::vector<geo::Geom> mended;
  mended.push_back(geo::Mended(std::move(geometry), false));
  return operation.Result(operation.UnionOf(std::move(mended)), GeometryType::Polygon);
}

}  // namespace

void Simplify(Shape* shape) {
  if (const char* flaw = geo::FindLayoutFlaw(*shape)) Fail(E_INVALIDARG, flaw);
  if (shape->type == GeometryType::Multipoint) *shape = DistinctPoints(*shape);
  if (shape->type == GeometryType::Polyline) *shape = CleanParts(*shape);
  if (shape->type == GeometryType::Polygon) *shape = ValidPolygon(CleanParts(*shape));
}

Shape Boundary(const Shape& polygon) {
  Shape lines = polygon.EmptyCopy();
  lines.type = GeometryType::Polyline;
  // A polyline comes back with its own lines, which lets Cut pass either kind of cutter. Points
  // give an empty polyline.
  if (geo::DimensionOf(polygon) >= kLineDimension) lines.AddPart(polygon);
  return lines;
}

void Densify(Shape* shape, double maxLength, double maxDeviation) {
  if (!geo::HasSegments(shape->type)) return;
  // Without either limit arcs must still become chords, so the default deviation of the reference
  // applies. Written this way, the test also treats NaN as no limit.
  const bool unlimited = !(maxLength > 0) && !(maxDeviation > 0);
  Shape chords = shape->EmptyCopy();
  geo::ToChords(*shape, maxLength, unlimited ? geo::ChordDeviation(shape->reference) : maxDeviation, &chords);
  *shape = std::move(chords);
}

void Generalise(Shape* shape, double offset) {
  // Arcs are replaced even when the offset is 0 or less, by the default deviation; thinning is
  // then skipped.
  if (shape->HasArcs()) Densify(shape, 0, offset);
  if (offset > 0) geo::Thinner().Generalise(shape, offset);
}

Shape BoundingBox(const Shape& multipatch) {
  // The bits of a corner choose the upper x, y and z; each face runs counter-clockwise as seen from outside.
  constexpr int kFaces[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7}, {2, 0, 4, 6}};
  Shape box{.type = GeometryType::MultiPatch, .hasZ = true, .reference = multipatch.reference};
  if (multipatch.IsEmpty()) return box;
  const Envelope bounds = geo::PlainBounds(multipatch);
  double low = kNoOrdinate, high = kNoOrdinate;
  for (size_t i = 0; i < multipatch.VertexCount(); ++i) {
    // fmin and fmax pass over NaN, so a vertex without z does not spoil the range.
    low = std::fmin(low, multipatch.VertexAt(i).z);
    high = std::fmax(high, multipatch.VertexAt(i).z);
  }
  for (const auto& face : kFaces) {
    box.StartPart(PartKind::outerRing);
    // Runs to 4 so that the first corner is repeated and closes the ring. Corner 5 has the bits 1
    // and 4 and lies at xMax, yMin and the upper z.
    for (int i = 0; i <= 4; ++i) {
      const int corner = face[i % 4];
      box.AddVertex(
          {corner & 1 ? bounds.xMax : bounds.xMin, corner & 2 ? bounds.yMax : bounds.yMin, corner & 4 ? high : low});
    }
  }
  return box;
}

}  // namespace kelvo
