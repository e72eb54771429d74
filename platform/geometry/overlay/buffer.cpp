#include <geodesic.h>

#include <cmath>
#include <numbers>

#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/outline.h"
#include "geometry/detail/structure.h"
#include "geometry/indexes.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/overlay/chord_index.h"

// No plane keeps all distances of the globe. So what lies near each other is buffered in a plane that keeps the
// distances from a place among it, in short runs that are united there, and the regions are united on the globe.
namespace kelvo {
namespace {

using geo::Geos;
using geo::Mover;

// From pole to pole: nothing on the globe is farther away.
constexpr double kFarthestMetres = 20'003'932;
// Beyond this the shortest ways from a place meet each other.
constexpr double kReachOfPlane = 19'960'000;
// So far from the middle of the plane, distances are wrong by a part in 10,000 at most.
constexpr double kMetresOfRegion = 150'000;
// The sides of a zigzag cross each other, and GEOS works out every crossing.
constexpr size_t kVerticesOfRun = 50;
constexpr size_t kVerticesOfHole = 4 * kVerticesOfRun;
constexpr size_t kMostRegions = 2000;
// How far the result may stray: a part of the distance, or of the length of a long outline.
constexpr double kDeviationOfDistance = 1e-5, kDeviationOfLength = 1e-8;
constexpr double kLeastMetresOfDegree = 110'000;
constexpr double kRadiansOfDegree = std::numbers::pi / 180;

const geod_geodesic* Ellipsoid() {
  static const geod_geodesic wgs84 = [] {
    geod_geodesic made;
    geod_init(&made, 6'378'137, 1 / 298.257223563);
    return made;
  }();
  return &wgs84;
}

Vertex ToPlane(const Vertex& middle, const Vertex& place) {
  double metres = 0, azimuth = 0;
  geod_inverse(Ellipsoid(), middle.y, middle.x, place.y, place.x, &metres, &azimuth, nullptr);
  return {metres * std::sin(azimuth * kRadiansOfDegree), metres * std::cos(azimuth * kRadiansOfDegree)};
}

Vertex FromPlane(const Vertex& middle, const Vertex& place) {
  Vertex onGlobe;
  geod_direct(Ellipsoid(), middle.y, middle.x, std::atan2(place.x, place.y) / kRadiansOfDegree,
              std::min(std::hypot(place.x, place.y), kReachOfPlane), &onGlobe.y, &onGlobe.x, nullptr);
  return onGlobe;
}

Shape WholeGlobe(ISpatialReference* globe) { return PolygonShape({-180, -90, 180, 90, globe}); }

// What lies to the left of a ring of longitudes and latitudes that has been followed round the globe.
Shape LeftOf(Shape ring) {
  const Vertex first = ring.VertexAt(0), last = ring.VertexAt(ring.VertexCount() - 1);
  if (last.x != first.x) {
    const double pole = std::copysign(90, last.x - first.x);
    for (const Vertex& vertex : {Vertex{last.x, pole}, Vertex{first.x, pole}, first}) ring.AddVertex(vertex);
  }
  const bool holdsBothPoles = geo::SignedArea(ring, 0) < 0;
  Simplify(&ring);
  WrapAroundWorld(&ring);
  if (holdsBothPoles) ring = Difference(WholeGlobe(ring.reference), ring);
  return ring;
}

// The polygons whose boxes hang together, as sets of their numbers.
std::vector<std::vector<size_t>> ClustersOf(std::span<const Shape> polygons) {
  BoxIndex boxes;
  for (const Shape& polygon : polygons) boxes.Add(geo::PlainBounds(polygon));
  std::vector<std::vector<size_t>> clusters;
  std::vector<bool> isTaken(polygons.size());
  for (size_t first = 0; first < polygons.size(); ++first) {
    if (isTaken[first]) continue;
    isTaken[first] = true;
    std::vector<size_t>& cluster = clusters.emplace_back(1, first);
    for (size_t i = 0; i < cluster.size(); ++i) {
      for (const size_t near : boxes.Meeting(geo::PlainBounds(polygons[cluster[i]]), 0)) {
        if (!isTaken[near]) cluster.push_back(near);
        isTaken[near] = true;
      }
    }
  }
  return clusters;
}

// GEOS takes long to find that areas lie apart, so it is given those that may meet.
Shape United(std::span<const Shape> areas, ISpatialReference* reference) {
  std::vector<Shape> polygons;
  for (const Shape& area : areas) {
    for (size_t ring = 0; ring < area.PartCount(); ring = geo::PolygonEnd(area, ring)) {
      polygons.push_back(area.PolygonOf(ring));
    }
  }
  Shape united{.type = GeometryType::Polygon, .reference = reference};
  for (const std::vector<size_t>& cluster : ClustersOf(polygons)) {
    if (cluster.size() == 1) {
      united.AddPart(polygons[cluster[0]]);
      continue;
    }
    std::vector<geo::Geom> members;
    for (const size_t i : cluster) members.push_back(geo::Mended(geo::ToGeos(polygons[i]), false));
    const geo::Geom all = geo::Collect(GEOS_GEOMETRYCOLLECTION, std::move(members));
    united.AddPart(geo::FromGeos(geo::Own(GEOSUnaryUnion_r(Geos(), all.get())).get(), GeometryType::Polygon));
  }
  return united;
}

// GEOS may leave a hole round a line that ends where it begins.
void AddOpenPieces(const Shape& line, size_t begin, size_t end, Shape* pieces) {
  if (end - begin > 2 && geo::SamePlace(line.VertexAt(begin), line.VertexAt(end - 1))) {
    const size_t middle = (begin + end) / 2;
    AddOpenPieces(line, begin, middle + 1, pieces);
    return AddOpenPieces(line, middle, end, pieces);
  }
  pieces->StartPart(PartKind::path);
  for (size_t i = begin; i < end; ++i) pieces->AddVertex(line.VertexAt(i));
}

class Bufferer {
 public:
  Bufferer(const Shape& shape, double metres) : m_shape(shape), m_metres(metres) {
    if (shape.type == GeometryType::Envelope) m_shape = PolygonShape(shape.Bounds());
    // Without a reference there is no globe: the shape's own plane is the only one.
    ISpatialReference* const own = IsOnGlobe() ? shape.reference : m_globe;
    m_toGlobe = Projector::Create(own, m_globe);
    m_fromGlobe = Projector::Create(m_globe, own);
    if (shape.PartCount() > shape.OuterRingCount()) TakeOutHoles();
    DivideIntoRegions();
  }

  Shape Result() const {
    if (m_metres >= kFarthestMetres && IsOnGlobe()) return WholeGlobe(m_globe);
    std::vector<Shape> areas;
    for (const Region& region : m_regions) {
      if (!CarryBack(region, &areas.emplace_back())) return ResultOnGlobe();
    }
    if (IsArea()) {
      areas.push_back(m_shape);
      WrapAroundWorld(&areas.back());
    }
    return WithHoles(United(areas, m_shape.reference));
  }

 private:
  struct Region {
    Vertex middle;
    // In the plane round the middle: those of its runs, then their union.
    std::vector<Shape> buffers;
    Shape buffer;
  };

  bool IsOnGlobe() const { return IsUsable(m_shape.reference); }
  bool IsArea() const { return geo::HasRings(m_shape.type); }
  double Deviation(ISpatialReference* in) const { return m_deviation * geo::UnitsOfMetre(in); }
  [[noreturn]] static void RefusePlace() { Fail(E_INVALIDARG, "The geometry has no place on the globe."); }

  // What remains of a hole has nothing to do with all else, unless an island lies in it.
  void TakeOutHoles() {
    Simplify(&m_shape);
    m_deviation = kDeviationOfDistance * m_metres;
    m_holes = m_shape.EmptyCopy();
    BoxIndex islands;
    for (size_t ring = 0; ring < m_shape.PartCount(); ring = geo::PolygonEnd(m_shape, ring)) {
      islands.Add(geo::PlainBounds(m_shape.PartAt(ring)));
    }
    Shape rest = m_shape.EmptyCopy();
    for (size_t part = 0; part < m_shape.PartCount(); ++part) {
      const PartKind kind = m_shape.parts[part].kind;
      const Shape ring = m_shape.PartAt(part);
      const bool isLone = kind == PartKind::hole && islands.Meeting(geo::PlainBounds(ring), 0).size() == 1;
      if (!isLone || !Shrink(ring)) geo::CopyPart(m_shape, part, kind, &rest);
    }
    m_shape = std::move(rest);
  }

  // False when the hole is too large for one plane.
  bool Shrink(const Shape& hole) {
    Shape places = hole, inPlane = hole;
    if (hole.VertexCount() > kVerticesOfHole || !m_toGlobe->Apply(&places)) return false;
    Region region{places.VertexAt(0), {}, {}};
    for (size_t i = 0; i < places.VertexCount(); ++i) {
      if (!Holds(region, places.VertexAt(i))) return false;
    }
    BringToPlane(region, &inPlane);
    const geo::Geom core = geo::Own(GEOSBuffer_r(Geos(), geo::ToGeos(inPlane).get(), -m_metres, m_chordsOfQuarter));
    region.buffer = geo::FromGeos(core.get(), GeometryType::Polygon);
    Shape left;
    if (!CarryBack(region, &left)) return false;
    m_holes.AddPart(left);
    return true;
  }

  Shape WithHoles(Shape area) const {
    if (m_holes.IsEmpty()) return area;
    Shape holes = m_holes;
    if (!Project(&holes, area.reference)) RefusePlace();
    return Difference(area, holes);
  }

  void DivideIntoRegions() {
    Shape outline = IsArea() ? Boundary(m_shape) : m_shape;
    Densify(&outline, IsOnGlobe() ? kMetresOfRegion / 3 * geo::UnitsOfMetre(outline.reference) : 0, 0);
    m_deviation = std::max(kDeviationOfDistance * m_metres,
                           kDeviationOfLength * Length(outline) / geo::UnitsOfMetre(outline.reference));
    // A few corners can afford to be round to the deviation.
    m_chordsOfQuarter = m_metres > 1000 && m_shape.VertexCount() <= 16 && outline.VertexCount() <= 100 ? 180 : 32;
    Shape places = outline;
    if (!m_toGlobe->Apply(&places)) RefusePlace();
    const bool isLine = geo::HasSegments(outline.type);
    for (size_t part = 0; part < outline.PartCount(); ++part) {
      const size_t partEnd = outline.parts[part].end;
      for (size_t begin = outline.PartBegin(part), end = 0; end < partEnd; begin = end - isLine) {
        Region& region = RegionAt(places.VertexAt(begin));
        end = std::min(begin + 1 + isLine, partEnd);
        while (end < std::min(partEnd, begin + kVerticesOfRun) && Holds(region, places.VertexAt(end))) ++end;
        Shape run = outline.EmptyCopy();
        for (size_t i = begin; i < end; ++i) run.AddVertex(outline.VertexAt(i));
        AddRun(std::move(run), &region);
      }
    }
    for (Region& region : m_regions) {
      region.buffer = United(std::exchange(region.buffers, {}), nullptr);
    }
  }

  bool Holds(const Region& region, const Vertex& place) const {
    if (!IsOnGlobe()) return true;
    // Most of the far ones are told by their latitudes.
    return std::abs(region.middle.y - place.y) * kLeastMetresOfDegree <= kMetresOfRegion &&
           geo::Separation({}, ToPlane(region.middle, place)) <= kMetresOfRegion;
  }

  Region& RegionAt(const Vertex& place) {
    for (auto region = m_regions.rbegin(); region != m_regions.rend(); ++region) {
      if (Holds(*region, place)) return *region;
    }
    if (m_regions.size() == kMostRegions) Fail(E_INVALIDARG, "The geometry is too long for a buffer.");
    return m_regions.emplace_back(Region{place, {}, {}});
  }

  void BringToPlane(const Region& region, Shape* shape) const {
    const Mover toPlane = [&region, toGlobe = geo::MoverOf(*m_toGlobe)](Vertex* place) {
      return toGlobe(place) && std::isfinite((*place = ToPlane(region.middle, *place)).x);
    };
    if (IsOnGlobe() && !geo::FollowEdges(*shape, toPlane, nullptr, Deviation(nullptr), shape)) RefusePlace();
  }

  void AddRun(Shape run, Region* region) {
    BringToPlane(*region, &run);
    if (geo::HasSegments(run.type)) {
      Shape pieces = run.EmptyCopy();
      AddOpenPieces(run, 0, run.VertexCount(), &pieces);
      run = std::move(pieces);
    }
    const geo::Geom area = geo::Own(GEOSBuffer_r(Geos(), geo::ToGeos(run).get(), m_metres, m_chordsOfQuarter));
    region->buffers.push_back(geo::FromGeos(area.get(), GeometryType::Polygon));
  }

  bool CarryBack(const Region& region, Shape* area) const {
    const Mover fromPlane = [&region, fromGlobe = geo::MoverOf(*m_fromGlobe)](Vertex* place) {
      return fromGlobe(&(*place = FromPlane(region.middle, *place)));
    };
    *area = region.buffer;
    return !IsOnGlobe() || geo::CarryWhole(*area, fromPlane, m_shape.reference, Deviation(m_shape.reference), area);
  }

  // Longitudes and latitudes can show every area, also round the poles.
  Shape ResultOnGlobe() const {
    std::vector<Shape> areas;
    for (const Region& region : m_regions) {
      for (size_t ring = 0; ring < region.buffer.PartCount(); ++ring) {
        const Shape inside = InsideOnGlobe(region, ring);
        if (region.buffer.parts[ring].kind != PartKind::hole) {
          areas.push_back(inside);
        } else {
          areas.back() = Difference(areas.back(), inside);
        }
      }
    }
    if (IsArea() && !geo::ProjectWhole(m_shape, *m_toGlobe, &areas.emplace_back())) RefusePlace();
    for (Shape& area : areas) PutOnEnds(&area);
    return WithHoles(United(areas, m_globe));
  }

  Shape InsideOnGlobe(const Region& region, size_t part) const {
    Shape ring = region.buffer.PartAt(part);
    geo::OrientRings(&ring);
    const Mover fromPlane = [&region](Vertex* place) {
      return std::isfinite((*place = FromPlane(region.middle, *place)).x);
    };
    if (!geo::FollowEdges(ring, fromPlane, m_globe, Deviation(m_globe), &ring)) RefusePlace();
    return LeftOf(std::move(ring));
  }

  Shape m_shape;
  const double m_metres;
  double m_deviation = 0;
  int m_chordsOfQuarter = 32;
  const ComPtr<ISpatialReference> m_globe = FindReference(kWgs84);
  std::shared_ptr<const Projector> m_toGlobe, m_fromGlobe;
  std::vector<Region> m_regions;
  // As they remain.
  Shape m_holes;
};

}  // namespace

Shape Buffer(const Shape& shape, double metres) {
  if (!(metres > 0 && metres <= 2.1e7)) Fail(E_INVALIDARG, "The distance of the buffer is out of range.");
  if (const char* flaw = geo::FindLayoutFlaw(shape)) Fail(E_INVALIDARG, flaw);
  geo::RefuseTangle(shape);
  const geo::OneCall limit;
  return Bufferer(shape, metres).Result();
}

}  // namespace kelvo
