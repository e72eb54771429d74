#include "geometry/areas.h"

#include <algorithm>
#include <array>
#include <map>
#include <numbers>
#include <numeric>
#include <random>
#include <set>

#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/structure.h"
#include "geometry/indexes.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/snapping.h"

namespace kelvo {
namespace {

using geo::Geos;
using geo::ToGeos;

// Exact, and much quicker than an overlay. GEOS may give up on an invalid polygon, which the overlay gets mended.
bool KeepApart(const Shape& a, const Shape& b) {
  return GEOSRelatePattern_r(Geos(), ToGeos(a).get(), ToGeos(b).get(), "F********") == 1;
}

// A country may meet another, or its thousands of municipalities.
geo::Patience PatienceFor(std::span<const Shape* const> shapes) {
  size_t vertices = 0;
  for (const Shape* shape : shapes) vertices += shape->VertexCount();
  return geo::Patience(vertices);
}

std::vector<Shape> Snapped(std::span<const Shape* const> polygons) {
  std::vector<Shape> snapped = SnapTogether(polygons);
  for (Shape& polygon : snapped) Simplify(&polygon);
  return snapped;
}

// Equal for a segment and its reverse.
std::array<double, 6> KeyOf(const Segment& s) {
  const bool isForward = std::pair(s.from.x, s.from.y) <= std::pair(s.to.x, s.to.y);
  const Vertex &low = isForward ? s.from : s.to, &high = isForward ? s.to : s.from;
  const Vertex& middle = s.kind == kArcSegment ? s.middle : low;
  return {low.x, low.y, high.x, high.y, middle.x, middle.y};
}

template <class Visit>
void ForEachSegmentOf(const Shape& shape, Visit&& visit) {
  for (size_t part = 0; part < shape.PartCount(); ++part) geo::ForEachSegment(shape, part, visit);
}

void AddPath(const Segment& segment, Shape* lines) {
  lines->StartPart(PartKind::path);
  lines->AddVertex(segment.from);
  geo::AddSegment(segment, lines);
}

// The segments that no other has passed in the opposite direction.
class UnpairedSegments {
 public:
  void Add(const Shape& shape) {
    ForEachSegmentOf(shape, [&](const Segment& segment) {
      const auto key = KeyOf(segment);
      const auto same = m_segments.find(key);
      if (same != m_segments.end() && !geo::SamePlace(same->second.from, segment.from)) {
        m_segments.erase(same);
      } else {
        m_segments.emplace(key, segment);
      }
    });
  }

  void AddTo(Shape* lines) const {
    for (const auto& [key, segment] : m_segments) AddPath(segment, lines);
  }

 private:
  std::multimap<std::array<double, 6>, Segment> m_segments;
};

// What is left of the polygon when so much is taken off all round.
geo::Geom CoreOf(const geo::Geom& polygon, double margin) {
  return geo::Own(GEOSBuffer_r(Geos(), polygon.get(), -margin, 2));
}

// Whether a disc as wide as the tolerance fits in.
bool IsThick(const Shape& piece) {
  const double width = TolerancesOf(piece.reference).xy, area = Area(piece);
  if (area > width * Length(piece)) return true;
  if (area < std::numbers::pi / 4 * width * width) return false;
  return !geo::IsTrue(GEOSisEmpty_r(Geos(), CoreOf(ToGeos(piece), width / 2).get()));
}

// GEOS puts the ends of lines into a tree that it does not balance: sorted as they are here, they would make it a list.
Shape Shuffled(const Shape& lines) {
  std::vector<size_t> parts(lines.PartCount());
  std::iota(parts.begin(), parts.end(), size_t{0});
  std::ranges::shuffle(parts, std::minstd_rand());
  Shape shuffled = lines.EmptyCopy();
  for (const size_t part : parts) geo::CopyPart(lines, part, PartKind::path, &shuffled);
  return shuffled;
}

std::vector<Shape> ThickFaces(const Shape& lines) {
  std::vector<Shape> thick;
  for (const Shape& face : Polygonise({&lines, 1})) std::ranges::move(ThickPieces(face), std::back_inserter(thick));
  return thick;
}

}  // namespace

Vertex WidePlaceIn(const Shape& polygon) {
  const Tolerances& tolerances = TolerancesOf(polygon.reference);
  const Vertex inside = InteriorPoint(polygon);
  if (Locate(polygon, inside).distance > 2 * tolerances.xy) return inside;
  geo::Geom widest = ToGeos(polygon);
  for (double area, length;;) {
    GEOSArea_r(Geos(), widest.get(), &area);
    GEOSLength_r(Geos(), widest.get(), &length);
    if (!(area > tolerances.xyResolution * length)) break;
    // A disc of that radius fits into any polygon.
    geo::Geom core = CoreOf(widest, area / length);
    if (geo::IsTrue(GEOSisEmpty_r(Geos(), core.get()))) break;
    widest = std::move(core);
  }
  return InteriorPoint(geo::FromGeos(widest.get(), GeometryType::Polygon));
}

std::vector<Vertex> WidePlacesIn(const Shape& polygon) {
  // A passage of three tolerances lasts, as a strip does.
  const double margin = 1.5 * TolerancesOf(polygon.reference).xy;
  Shape core = geo::FromGeos(CoreOf(ToGeos(polygon), margin).get(), GeometryType::Polygon);
  core.reference = polygon.reference;
  std::vector<Vertex> places;
  for (const Shape& piece : ThickPieces(core)) places.push_back(InteriorPoint(piece));
  return places.size() > 1 ? places : std::vector{WidePlaceIn(polygon)};
}

std::vector<Shape> ThickPieces(const Shape& polygon) {
  std::vector<Shape> pieces;
  for (size_t ring = 0; ring < polygon.PartCount(); ring = geo::PolygonEnd(polygon, ring)) {
    if (!IsThick(polygon.PolygonOf(ring))) continue;
    pieces.push_back(polygon.PartAt(ring));
    for (size_t hole = ring + 1, end = geo::PolygonEnd(polygon, ring); hole < end; ++hole) {
      if (IsThick(polygon.PartAt(hole))) geo::CopyPart(polygon, hole, PartKind::hole, &pieces.back());
    }
  }
  return pieces;
}

std::vector<Shape> PiecesInside(const Shape& a, const Shape& b) {
  if (a.IsEmpty() || b.IsEmpty() || KeepApart(a, b)) return {};
  const std::array both{&a, &b};
  const geo::Patience patience = PatienceFor(both);
  const std::vector<Shape> snapped = Snapped(both);
  if (KeepApart(snapped[0], snapped[1])) return {};
  return ThickPieces(Intersect(snapped[0], snapped[1], kAreaDimension));
}

std::vector<Shape> PiecesOutside(const Shape& a, std::span<const Shape* const> others) {
  std::vector<const Shape*> all{&a};
  all.insert(all.end(), others.begin(), others.end());
  const geo::Patience patience = PatienceFor(all);
  const std::vector<Shape> snapped = Snapped(all);
  if (others.empty()) return ThickPieces(snapped[0]);
  Shape cover = snapped[1];
  if (others.size() > 1) {
    cover = Union(std::span(snapped).subspan(1));
    // The arcs that a result gets back may cross in a sliver.
    Simplify(&cover);
  }
  return ThickPieces(Difference(snapped[0], cover));
}

std::vector<Shape> PiecesOfUnion(std::span<const Shape* const> polygons) {
  const geo::Patience patience = PatienceFor(polygons);
  return ThickPieces(Union(Snapped(polygons)));
}

Shape Gather(std::span<const Shape> pieces) {
  Shape whole = pieces.empty() ? Shape() : pieces.front().EmptyCopy();
  for (const Shape& piece : pieces) whole.AddPart(piece);
  return whole;
}

std::vector<Shape> LoopsOf(std::span<const Shape* const> lines) {
  if (lines.empty()) return {};
  Shape distinct = lines.front()->EmptyCopy();
  std::set<std::array<double, 6>> seen;
  for (const Shape& line : SnapTogether(lines)) {
    ForEachSegmentOf(line, [&](const Segment& segment) {
      if (seen.insert(KeyOf(segment)).second) AddPath(segment, &distinct);
    });
  }
  const geo::Patience patience(distinct.VertexCount());
  return ThickFaces(distinct);
}

// A segment with a polygon on either side bounds nothing uncovered. Most pair exactly, which leaves few to be snapped
// and fewer for the overlay.
std::vector<Shape> UncoveredIn(const Envelope& window, std::span<const Shape* const> polygons) {
  UnpairedSegments exact, snapped;
  BoxIndex index;
  for (const Shape* polygon : polygons) {
    Shape oriented = *polygon;
    geo::OrientRings(&oriented);
    exact.Add(oriented);
    index.Add(oriented.Bounds());
  }
  Shape lines = Boundary(PolygonShape(window)), loose = lines.EmptyCopy();
  exact.AddTo(&loose);
  snapped.Add(SnapTogether(std::array<const Shape*, 1>{&loose}).front());
  snapped.AddTo(&lines);
  const geo::Patience patience(lines.VertexCount());
  std::vector<Shape> faces = ThickFaces(Shuffled(lines));
  // The place may lie in a crack between two polygons.
  const double reach = TolerancesOf(window.reference).xy / 2;
  std::erase_if(faces, [&](const Shape& face) {
    const Shape inside = PointShape(WidePlaceIn(face));
    const auto covers = [&](size_t i) { return Distance(*polygons[i], inside) <= reach; };
    return !window.Contains(inside.Bounds()) || std::ranges::any_of(index.Meeting(inside.Bounds(), reach), covers);
  });
  return faces;
}

bool Contains(const Shape& polygon, const Vertex& place) { return InsideOf(polygon)(place); }

std::function<bool(const Vertex&)> InsideOf(const Shape& polygon) {
  const auto area = std::make_shared<const geo::Geom>(ToGeos(polygon));
  const auto prepared = std::make_shared<const geo::Prepared>(geo::Prepare(*area));
  return [area, prepared](const Vertex& place) {
    return geo::IsTrue(GEOSPreparedIntersects_r(Geos(), prepared->get(), geo::PointToGeos(place).get()));
  };
}

}  // namespace kelvo
