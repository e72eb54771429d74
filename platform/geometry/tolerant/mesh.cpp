/*
 * Joins several shapes into one set of shared places, so that vertices within the tolerance of
 * each other become the same place. The constructor indexes all segments, gives places to the
 * vertices shape by shape, and then adds to each edge the places that lie along it. Draw builds a
 * shape anew from its edges, with the positions, stops and arc middles that the pen supplies.
 */
#include "geometry/tolerant/mesh.h"

#include <algorithm>

#include "base/deadline.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"

namespace kelvo::geo {
namespace {

// An arc that comes back to its place after so many tolerances is a circle.
constexpr double kShortestCircle = 4;

// A ring of straight segments needs three corners and the closing vertex; one with arcs can be a
// start, a middle and an end.
bool HasExtent(const Shape& part) { return part.VertexCount() >= (!HasRings(part.type) ? 2 : part.HasArcs() ? 3 : 4); }

}  // namespace

Mesh::Mesh(std::span<const Shape* const> shapes, std::span<const Vertex> first, double tolerance)
    : m_shapes(shapes), m_tolerance(tolerance), m_linework(tolerance), m_places(tolerance), m_edges(shapes.size()) {
  for (const Shape* shape : shapes) m_linework.Add(*shape);
  // These come first, so they keep their own positions and later vertices move to them.
  for (const Vertex& vertex : first) PlaceFor(vertex, 0);
  for (size_t shape = 0; shape < shapes.size(); ++shape) {
    CheckDeadline();
    AddEdges(shape);
  }
  // This has to wait until the places of all shapes are known.
  AddPassingStops();
}

// A new place near a segment of an earlier shape lies on it, so that this one is not bent.
size_t Mesh::PlaceFor(const Vertex& vertex, size_t shape) {
  if (const auto known = m_places.Nearest(vertex)) return *known;
  std::vector<Linework::Touch> touches = shape > 0 ? m_linework.Near(vertex) : std::vector<Linework::Touch>();
  // The linework already holds all shapes, but this shape and the later ones have no places yet to
  // keep to.
  std::erase_if(touches, [&](const Linework::Touch& touch) { return touch.shape >= shape; });
  if (touches.empty()) return m_places.Add(vertex);
  const Vertex place = std::ranges::min(touches, {}, &Linework::Touch::distance).place;
  // The spot on the segment may be near a place that the vertex was not. With a tolerance of 1, a
  // place at (0, 0) and a segment along y = 0, the vertex (0.9, 0.8) is 1.2 away, but its spot
  // (0.9, 0) only 0.9.
  const auto known = m_places.Nearest(place);
  return known ? *known : m_places.Add(place);
}

void Mesh::AddEdges(size_t shape) {
  const Shape& source = *m_shapes[shape];
  std::vector<Edge>& edges = m_edges[shape];
  for (size_t part = 0; part < source.PartCount(); ++part) {
    if (source.PartBegin(part) == source.parts[part].end) continue;
    const Vertex start = source.VertexAt(source.PartBegin(part));
    size_t reached = PlaceFor(start, shape);
    const auto add = [&](const Segment& segment) {
      const size_t from = std::exchange(reached, PlaceFor(segment.to, shape));
      // One edge for each segment, even one without length, because AddPassingStops finds edges by
      // segment number. Each edge starts at the place where the one before it ended.
      edges.push_back({segment, part, {{from, 0}, {reached, 1}}});
    };
    HasSegments(source.type) ? ForEachSegment(source, part, add) : add({start, start});
  }
}

void Mesh::AddPassingStops() {
  for (size_t place = 0; place < Places().size(); ++place) {
    CheckDeadline();
    for (const Linework::Touch& touch : m_linework.Near(Places()[place])) {
      std::vector<Stop>& stops = m_edges[touch.shape][touch.segment].stops;
      if (place == stops.front().place || place == stops.back().place) continue;
      // The segment's own ends must remain the first and last stops.
      if (touch.fraction <= 0 || touch.fraction >= 1) continue;
      stops.insert(std::ranges::upper_bound(stops, touch.fraction, {}, &Stop::fraction), {place, touch.fraction});
    }
  }
}

void Mesh::DrawEdge(const Edge& edge, const Pen& pen, Shape* part) const {
  const auto vertexAt = [&](const Stop& stop) {
    // The position is that of the shared place, while z and m stay the shape's own, taken along
    // its segment.
    const Vertex own = PointOn(edge.segment, stop.fraction), &place = pen.places[stop.place];
    return Vertex{place.x, place.y, own.z, own.m};
  };
  const std::vector<Stop> stops = pen.stops(edge);
  if (part->IsEmpty()) part->AddVertex(vertexAt(stops.front()));
  for (size_t i = 1; i < stops.size(); ++i) {
    const Stop &from = stops[i - 1], &to = stops[i];
    const bool isArc = edge.segment.kind == kArcSegment;
    // An arc between equal places is either a full circle or has shrunk to nothing; its length
    // decides. At a tolerance of 0.001 one of 0.003 is dropped and one of 6 is drawn.
    const bool isCircle = isArc && from.place == to.place &&
                          (to.fraction - from.fraction) * edge.segment.Length() > kShortestCircle * m_tolerance;
    if (!isCircle && SamePlace(pen.places[from.place], pen.places[to.place])) continue;
    if (isArc) {
      const Vertex middle = PointOn(edge.segment, (from.fraction + to.fraction) / 2);
      part->AddArc(pen.middle(middle, from.place, to.place), vertexAt(to));
    } else {
      part->AddVertex(vertexAt(to));
    }
  }
}

Shape Mesh::Draw(size_t shape, const Pen& pen) const {
  const Shape& source = *m_shapes[shape];
  Shape drawn = source.EmptyCopy();
  auto edge = m_edges[shape].begin();
  bool outerRingStays = true;
  for (size_t i = 0; i < source.PartCount(); ++i) {
    Shape part = source.EmptyCopy();
    // Edges lie in the order of the parts, so one iterator serves the whole loop.
    for (; edge != m_edges[shape].end() && edge->part == i; ++edge) DrawEdge(*edge, pen, &part);
    const PartKind kind = source.parts[i].kind;
    // Holes go when their outer ring has collapsed.
    if (kind != PartKind::hole) outerRingStays = HasExtent(part);
    if (outerRingStays && HasExtent(part)) CopyPart(part, 0, kind, &drawn);
  }
  return drawn;
}

}  // namespace kelvo::geo
