#include "geometry/detail/seam.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"
#include "geometry/indexes.h"
#include "geometry/overlay.h"

namespace kelvo::geo {
namespace {

constexpr int kHalvings = 50;
// Of the width of the map.
constexpr double kNearEnd = 1e-10;

// Follows a torn shape beyond the end of the map.
class SeamFollower {
 public:
  SeamFollower(const Mover& move, ISpatialReference* to) : m_move(move), m_world(WorldSpanOf(to)) {}

  // With a vertex on each end of the map that an edge crosses.
  Shape Follow(const Shape& source, const Shape& moved) const {
    Shape followed = moved.EmptyCopy();
    double middleOfOuterRing = 0;
    for (size_t part = 0; part < source.PartCount(); ++part) {
      const PartKind kind = source.parts[part].kind;
      followed.StartPart(kind);
      Vertex last = moved.VertexAt(moved.PartBegin(part));
      if (kind == PartKind::hole) last.x = Unwound(last.x, middleOfOuterRing);
      followed.AddVertex(last);
      for (size_t i = moved.PartBegin(part) + 1; i < moved.parts[part].end; ++i) {
        const Segment edge{source.VertexAt(i - 1), source.VertexAt(i)};
        Vertex end = moved.VertexAt(i);
        end.x = Along(edge, last.x, 1);
        AddCrossing(edge, last.x, end.x, &followed);
        followed.AddVertex(last = end);
      }
      if (kind == PartKind::outerRing && PolygonEnd(source, part) > part + 1) {
        middleOfOuterRing = PlainBounds(followed.PartAt(part)).Center().x;
      }
    }
    return followed;
  }

 private:
  double Unwound(double x, double near) const { return x + m_world.Width() * std::round((near - x) / m_world.Width()); }

  // The x of a place of the edge, whose start went to `from`. The steps are too short to lead round the world.
  double Along(const Segment& edge, double from, double fraction) const {
    constexpr int kSteps = 4;
    double x = from;
    for (int step = 1; step <= kSteps; ++step) {
      Vertex place = Between(edge.from, edge.to, fraction * step / kSteps);
      if (m_move(&place)) x = Unwound(place.x, x);
    }
    return x;
  }

  void AddCrossing(const Segment& edge, double from, double to, Shape* followed) const {
    const auto turnOf = [&](double x) { return std::floor((x - m_world.west) / m_world.Width()); };
    if (turnOf(from) == turnOf(to)) return;
    const double seam = m_world.west + m_world.Width() * std::max(turnOf(from), turnOf(to));
    if (from == seam || to == seam) return;
    double before = 0, behind = 1;
    for (int i = 0; i < kHalvings; ++i) {
      const double half = (before + behind) / 2;
      ((Along(edge, from, half) < seam) == (from < seam) ? before : behind) = half;
    }
    Vertex crossing = Between(edge.from, edge.to, before);
    if (!m_move(&crossing)) return;
    crossing.x = seam;
    followed->AddVertex(crossing);
  }

  const Mover& m_move;
  const WorldSpan m_world;
};

// Each edge lies on one side of the seam.
Shape CutLine(const Shape& line, const WorldSpan& world) {
  Shape cut = line.EmptyCopy();
  for (size_t part = 0; part < line.PartCount(); ++part) {
    double shift = kNoOrdinate;
    ForEachSegment(line, part, [&](const Segment& edge) {
      const double own = -world.Width() * std::floor(((edge.from.x + edge.to.x) / 2 - world.west) / world.Width());
      const auto add = [&](Vertex vertex) {
        vertex.x += own;
        cut.AddVertex(vertex);
      };
      if (own != shift) {
        cut.StartPart(PartKind::path);
        add(edge.from);
      }
      add(edge.to);
      shift = own;
    });
  }
  return cut;
}

// Rings round a pole begin anywhere on the map, so that a hole need not lie in its outer ring before both are cut.
void WrapRings(Shape* polygon) {
  std::vector<Shape> islands;
  for (size_t part = 0; part < polygon->PartCount(); ++part) {
    Shape ring = polygon->PartAt(part);
    WrapAroundWorld(&ring);
    if (polygon->parts[part].kind == PartKind::hole && !islands.empty()) {
      islands.back() = Difference(islands.back(), ring);
    } else {
      islands.push_back(std::move(ring));
    }
  }
  *polygon = Union(islands);
  PutOnEnds(polygon);
}

bool IsTorn(const Shape& shape, double width) {
  const size_t stride = shape.Stride();
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    const double* x = &shape.ordinates[shape.PartBegin(part) * stride];
    for (size_t i = shape.PartBegin(part) + 1; i < shape.parts[part].end; ++i, x += stride) {
      if (std::abs(x[stride] - x[0]) > width / 2) return true;
    }
  }
  return false;
}

// A ring round a pole that begins and ends where it comes nearest to the pole on an end of the map: from there a
// straight way leads to the pole.
Shape BegunAtEnd(const Shape& ring, const WorldSpan& world, double pole) {
  const size_t count = ring.VertexCount() - 1;
  const double turn = ring.VertexAt(count).x - ring.VertexAt(0).x;
  size_t start = count;
  for (size_t i = 0; i < count; ++i) {
    const Vertex vertex = ring.VertexAt(i);
    const bool isOnEnd = std::abs(std::remainder(vertex.x - world.west, world.Width())) <= kNearEnd * world.Width();
    if (isOnEnd && (start == count || std::abs(pole - vertex.y) < std::abs(pole - ring.VertexAt(start).y))) start = i;
  }
  if (start == count) return ring;
  Shape begun = ring.EmptyCopy();
  begun.StartPart(ring.parts[0].kind);
  for (size_t i = start; i <= start + count; ++i) {
    Vertex vertex = ring.VertexAt(i % count);
    if (i >= count) vertex.x += turn;
    begun.AddVertex(vertex);
  }
  begun.Move((turn > 0 ? world.west : world.east) - begun.VertexAt(0).x, 0);
  return begun;
}

// A ring round a pole does not close on such a map: what it encloses reaches to the pole. False where the map has none.
bool CloseRoundPoles(const Shape& source, const WorldSpan& world, Shape* polygon) {
  Shape closed = polygon->EmptyCopy();
  for (size_t part = 0; part < polygon->PartCount(); ++part) {
    Shape ring = polygon->PartAt(part);
    const double turn = ring.VertexAt(ring.VertexCount() - 1).x - ring.VertexAt(0).x;
    if (turn != 0) {
      const double pole = turn * SignedArea(source, part) > 0 ? world.north : world.south;
      if (!std::isfinite(pole)) return false;
      ring = BegunAtEnd(ring, world, pole);
      const Vertex first = ring.VertexAt(0), last = ring.VertexAt(ring.VertexCount() - 1);
      for (const Vertex& vertex :
           {Vertex{last.x, pole, last.z, last.m}, Vertex{first.x, pole, first.z, first.m}, first}) {
        ring.AddVertex(vertex);
      }
    }
    CopyPart(ring, 0, polygon->parts[part].kind, &closed);
  }
  *polygon = std::move(closed);
  return true;
}

// The place of the seam at which this one lies, or null.
const Vertex* FindOn(const std::vector<Vertex>& seam, const Vertex& place, double reach) {
  const auto found = std::ranges::find_if(seam, [&](const Vertex& known) { return Separation(known, place) <= reach; });
  return found == seam.end() ? nullptr : &*found;
}

// An end that was cut meets the beginning of another part.
Shape JoinedLine(const Shape& line, const std::vector<Vertex>& seam, double reach) {
  std::vector<Shape> parts;
  for (size_t part = 0; part < line.PartCount(); ++part) parts.push_back(line.PartAt(part));
  for (size_t i = 0; i < parts.size(); ++i) {
    for (size_t next = 0; next < parts.size(); ++next) {
      const Vertex end = parts[i].VertexAt(parts[i].VertexCount() - 1);
      if (next == i || !FindOn(seam, end, reach) || Separation(end, parts[next].VertexAt(0)) > reach) continue;
      for (size_t v = 1; v < parts[next].VertexCount(); ++v) parts[i].AddVertex(parts[next].VertexAt(v));
      parts.erase(parts.begin() + static_cast<ptrdiff_t>(next));
      if (next < i) --i;
      next = static_cast<size_t>(-1);
    }
  }
  Shape joined = line.EmptyCopy();
  for (const Shape& part : parts) joined.AddPart(part);
  return joined;
}

// Those on the seam that lie on the straight line between their neighbours.
void DropCrossings(const std::vector<Vertex>& seam, double reach, Shape* shape) {
  Shape kept = shape->EmptyCopy();
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    const size_t begin = shape->PartBegin(part), end = shape->parts[part].end;
    const bool isRing = shape->parts[part].kind != PartKind::path;
    std::vector<Vertex> vertices;
    for (size_t i = begin; i < end - isRing; ++i) vertices.push_back(shape->VertexAt(i));
    for (size_t i = 0; i < vertices.size() && vertices.size() > 3;) {
      const size_t count = vertices.size();
      const Vertex &before = vertices[(i + count - 1) % count], &next = vertices[(i + 1) % count];
      const bool isEnd = !isRing && (i == 0 || i + 1 == count);
      const bool isAdded =
          !isEnd && DistanceTo({before, next}, vertices[i]) <= reach && FindOn(seam, vertices[i], reach);
      isAdded ? static_cast<void>(vertices.erase(vertices.begin() + static_cast<ptrdiff_t>(i)))
              : static_cast<void>(++i);
    }
    if (isRing) vertices.push_back(Vertex(vertices.front()));
    kept.StartPart(shape->parts[part].kind);
    for (const Vertex& vertex : vertices) kept.AddVertex(vertex);
  }
  *shape = std::move(kept);
}

// An overlay puts every vertex on its grid. Those of `before`, which may run on beyond the ends of the map, return.
void PutBackVertices(const Shape& before, Shape* shape) {
  const WorldSpan world = WorldSpanOf(shape->reference);
  const double reach = 2 * TolerancesOf(shape->reference).xyResolution;
  PlaceIndex places(reach);
  for (size_t i = 0; i < before.VertexCount(); ++i) {
    Vertex place = before.VertexAt(i);
    if (world.Width() > 0) place.x -= world.Width() * std::floor((place.x - world.west) / world.Width());
    places.Add(place);
    if (!(world.Width() > 0)) continue;
    // It is on the other end too.
    if (place.x - world.west <= reach) places.Add({place.x + world.Width(), place.y});
    if (world.east - place.x <= reach) places.Add({place.x - world.Width(), place.y});
  }
  Shape exact = shape->EmptyCopy();
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    exact.StartPart(shape->parts[part].kind);
    const size_t begin = exact.VertexCount();
    for (size_t i = shape->PartBegin(part); i < shape->parts[part].end; ++i) {
      Vertex vertex = shape->VertexAt(i);
      if (const std::optional<size_t> own = places.Nearest(vertex)) {
        vertex.x = places.Places()[*own].x;
        vertex.y = places.Places()[*own].y;
      }
      // Two squares of the grid may have held one place.
      const size_t count = exact.VertexCount();
      if (count == begin || !SamePlace(exact.VertexAt(count - 1), vertex)) exact.AddVertex(vertex);
    }
    // So thin a ring is better off on the grid.
    if (exact.VertexCount() - begin < 4) return;
  }
  *shape = std::move(exact);
}

}  // namespace

bool CutAtSeam(const Shape& source, const Mover& move, bool isWhole, Shape* moved) {
  const WorldSpan world = WorldSpanOf(moved->reference);
  if (!(world.Width() > 0) || !IsTorn(*moved, world.Width())) return false;
  Shape straight = source, ends = *moved;
  if (source.HasArcs()) {
    Densify(&straight, 0, 0);
    ends = straight;
    ends.reference = moved->reference;
    for (size_t i = 0; i < ends.VertexCount(); ++i) {
      Vertex vertex = ends.VertexAt(i);
      if (!move(&vertex)) return false;
      ends.PutVertex(i, vertex);
    }
  }
  Shape followed = SeamFollower(move, moved->reference).Follow(straight, ends);
  if (followed.type == GeometryType::Polyline) {
    *moved = CutLine(followed, world);
    return true;
  }
  const size_t vertices = followed.VertexCount();
  if (followed.type != GeometryType::Polygon || !CloseRoundPoles(straight, world, &followed)) return false;
  const Shape exact = followed;
  followed.VertexCount() > vertices ? WrapRings(&followed) : WrapAroundWorld(&followed);
  if (isWhole) PutBackVertices(exact, &followed);
  PutOnEnds(&followed);
  *moved = std::move(followed);
  return true;
}

bool LiesOnBothEnds(const Shape& shape, const WorldSpan& world) {
  if (!(world.Width() > 0)) return false;
  const Envelope box = PlainBounds(shape);
  const double reach = kNearEnd * world.Width();
  return std::abs(box.xMin - world.west) <= reach && std::abs(box.xMax - world.east) <= reach;
}

void JoinAtSeam(const Shape& source, const WorldSpan& world, const Mover& move, Shape* moved) {
  // A cut lies within the tolerance of its edge, and the grid of the overlay moves both.
  const double reach = TolerancesOf(moved->reference).xy;
  std::vector<Vertex> seam;
  for (size_t i = 0; i < source.VertexCount(); ++i) {
    Vertex place = source.VertexAt(i);
    if (std::min(std::abs(place.x - world.west), std::abs(place.x - world.east)) > kNearEnd * world.Width()) continue;
    if (move(&place) && !FindOn(seam, place, reach)) seam.push_back(place);
  }
  for (size_t i = 0; i < moved->VertexCount(); ++i) {
    Vertex vertex = moved->VertexAt(i);
    const Vertex* known = FindOn(seam, vertex, reach);
    if (!known) continue;
    // On different squares of the overlay's grid two that meet would stay apart.
    vertex.x = known->x;
    vertex.y = known->y;
    moved->PutVertex(i, vertex);
  }
  if (moved->type == GeometryType::Polyline) {
    *moved = JoinedLine(*moved, seam, reach);
  } else {
    std::vector<Shape> polygons;
    for (size_t ring = 0; ring < moved->PartCount(); ring = PolygonEnd(*moved, ring)) {
      polygons.push_back(moved->PolygonOf(ring));
    }
    const Shape exact = *moved;
    // One that meets itself, as the land round a pole does, is mended.
    if (polygons.size() == 1) Simplify(moved);
    if (polygons.size() > 1) *moved = Union(polygons);
    if (!(WorldSpanOf(moved->reference).Width() > 0)) PutBackVertices(exact, moved);
    PutOnEnds(moved);
  }
  if (!moved->HasArcs()) DropCrossings(seam, reach, moved);
}

}  // namespace kelvo::geo
