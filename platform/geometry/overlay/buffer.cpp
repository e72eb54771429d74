#include <geodesic.h>

#include <cmath>
#include <numbers>

#include "com/error_info.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/outline.h"
#include "geometry/detail/structure.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/overlay/chord_index.h"

// No plane keeps all distances of the globe. So the outline of a shape is taken in short runs, each is buffered in a
// plane that keeps the distances from its first vertex, and the results are united.
namespace kelvo {
namespace {

using geo::Geos;
using geo::Mover;

// From pole to pole: nothing on the globe is farther away.
constexpr double kFarthestMetres = 20'003'932;
// Beyond this the shortest ways from a place meet each other.
constexpr double kReachOfPlane = 19'960'000;
// So far from the middle of the plane, distances are wrong by a part in 10,000 at most.
constexpr double kMetresOfRun = 150'000;
// The sides of a zigzag cross each other, and GEOS works out every crossing.
constexpr size_t kVerticesOfRun = 50;
constexpr size_t kMostRuns = 2000;
// How far the result may stray: a part of the distance, or of the length of a long outline.
constexpr double kDeviationOfDistance = 1e-5, kDeviationOfLength = 1e-8;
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
  ThrowIfFailed(Simplify(&ring));
  geo::WrapAroundWorld(&ring);
  if (holdsBothPoles) ThrowIfFailed(Difference(WholeGlobe(ring.reference), Shape(ring), &ring));
  return ring;
}

Shape United(std::span<const Shape> areas, ISpatialReference* reference) {
  if (areas.size() == 1) return areas[0];
  std::vector<geo::Geom> members;
  for (const Shape& area : areas) members.push_back(geo::Mended(geo::ToGeos(area), false));
  const geo::Geom all = geo::Collect(GEOS_GEOMETRYCOLLECTION, std::move(members));
  Shape united = geo::FromGeos(geo::Own(GEOSUnaryUnion_r(Geos(), all.get())).get(), GeometryType::Polygon);
  united.reference = reference;
  return united;
}

class Bufferer {
 public:
  Bufferer(const Shape& shape, double metres) : m_shape(shape), m_metres(metres) {
    if (shape.type == GeometryType::Envelope) m_shape = PolygonShape(shape.Bounds());
    ThrowIfFailed(FindReference(kWgs84, 0, m_globe.Out()));
    // Without a reference there is no globe: the shape's own plane is the only one.
    ISpatialReference* const own = IsOnGlobe() ? shape.reference : m_globe;
    ThrowIfFailed(Projector::Create(own, m_globe, &m_toGlobe));
    ThrowIfFailed(Projector::Create(m_globe, own, &m_fromGlobe));
    DivideIntoRuns();
  }

  Shape Result() const {
    if (m_metres >= kFarthestMetres && IsOnGlobe()) return WholeGlobe(m_globe);
    std::vector<Shape> areas;
    for (const Run& run : m_runs) {
      if (!CarryBack(run, &areas.emplace_back())) return ResultOnGlobe();
    }
    if (IsArea()) {
      areas.push_back(m_shape);
      geo::WrapAroundWorld(&areas.back());
    }
    return United(areas, m_shape.reference);
  }

 private:
  struct Run {
    Vertex middle;
    // In the plane round the middle.
    Shape buffer;
  };

  bool IsOnGlobe() const { return IsUsable(m_shape.reference); }
  bool IsArea() const { return geo::HasRings(m_shape.type); }
  double Deviation(ISpatialReference* in) const { return m_deviation * geo::UnitsOfMetre(in); }
  [[noreturn]] static void RefusePlace() {
    throw HResultError(E_INVALIDARG, "The geometry has no place on the globe.");
  }

  void DivideIntoRuns() {
    Shape outline = IsArea() ? Boundary(m_shape) : m_shape;
    Densify(&outline, IsOnGlobe() ? kMetresOfRun / 3 * geo::UnitsOfMetre(outline.reference) : 0, 0);
    m_deviation = std::max(kDeviationOfDistance * m_metres,
                           kDeviationOfLength * Length(outline) / geo::UnitsOfMetre(outline.reference));
    Shape places = outline;
    if (m_toGlobe->Apply(&places) != S_OK) RefusePlace();
    const bool isLine = geo::HasSegments(outline.type);
    const size_t mostVertices = std::max(kVerticesOfRun, 4 * outline.VertexCount() / kMostRuns);
    std::vector<std::pair<size_t, size_t>> spans;
    for (size_t part = 0; part < outline.PartCount(); ++part) {
      const size_t partEnd = outline.parts[part].end;
      for (size_t begin = outline.PartBegin(part), end = 0; end < partEnd; begin = end - isLine) {
        end = std::min(begin + 1 + isLine, partEnd);
        while (end < std::min(partEnd, begin + mostVertices) && AreNear(places, begin, end)) ++end;
        spans.emplace_back(begin, end);
        if (spans.size() > kMostRuns) throw HResultError(E_INVALIDARG, "The geometry is too long for a buffer.");
      }
    }
    // A few corners can afford to be round to the deviation.
    const int chordsOfQuarter = m_metres > 1000 && m_shape.VertexCount() <= 16 && spans.size() <= 100 ? 180 : 32;
    for (const auto& [begin, end] : spans) {
      Shape run = outline.EmptyCopy();
      for (size_t i = begin; i < end; ++i) run.AddVertex(outline.VertexAt(i));
      AddRun(std::move(run), places.VertexAt(begin), chordsOfQuarter);
    }
  }

  bool AreNear(const Shape& places, size_t a, size_t b) const {
    return !IsOnGlobe() || geo::Separation({}, ToPlane(places.VertexAt(a), places.VertexAt(b))) <= kMetresOfRun;
  }

  void AddRun(Shape run, const Vertex& middle, int chordsOfQuarter) {
    const Mover toPlane = [&middle, toGlobe = geo::MoverOf(*m_toGlobe)](Vertex* place) {
      return toGlobe(place) && std::isfinite((*place = ToPlane(middle, *place)).x);
    };
    if (IsOnGlobe() && !geo::FollowEdges(run, toPlane, nullptr, Deviation(nullptr), &run)) RefusePlace();
    const geo::Geom area = geo::Own(GEOSBuffer_r(Geos(), geo::ToGeos(run).get(), m_metres, chordsOfQuarter));
    m_runs.push_back({middle, geo::FromGeos(area.get(), GeometryType::Polygon)});
  }

  bool CarryBack(const Run& run, Shape* area) const {
    const Mover fromPlane = [&run, fromGlobe = geo::MoverOf(*m_fromGlobe)](Vertex* place) {
      return fromGlobe(&(*place = FromPlane(run.middle, *place)));
    };
    *area = run.buffer;
    return !IsOnGlobe() || geo::CarryWhole(*area, fromPlane, m_shape.reference, Deviation(m_shape.reference), area);
  }

  // Longitudes and latitudes can show every area, also round the poles.
  Shape ResultOnGlobe() const {
    std::vector<Shape> areas;
    for (const Run& run : m_runs) {
      for (size_t ring = 0; ring < run.buffer.PartCount(); ++ring) {
        const Shape inside = InsideOnGlobe(run, ring);
        if (run.buffer.parts[ring].kind != PartKind::hole) {
          areas.push_back(inside);
        } else {
          ThrowIfFailed(Difference(Shape(areas.back()), inside, &areas.back()));
        }
      }
    }
    if (IsArea() && !geo::ProjectWhole(m_shape, *m_toGlobe, &areas.emplace_back())) RefusePlace();
    return United(areas, m_globe);
  }

  Shape InsideOnGlobe(const Run& run, size_t part) const {
    Shape ring = run.buffer.PartAt(part);
    geo::OrientRings(&ring);
    const Mover fromPlane = [&run](Vertex* place) { return std::isfinite((*place = FromPlane(run.middle, *place)).x); };
    if (!geo::FollowEdges(ring, fromPlane, m_globe, Deviation(m_globe), &ring)) RefusePlace();
    return LeftOf(std::move(ring));
  }

  Shape m_shape;
  const double m_metres;
  double m_deviation = 0;
  ComPtr<ISpatialReference> m_globe;
  std::shared_ptr<const Projector> m_toGlobe, m_fromGlobe;
  std::vector<Run> m_runs;
};

}  // namespace

HRESULT Buffer(const Shape& shape, double metres, Shape* out) {
  if (!out) return E_POINTER;
  if (!(metres > 0 && metres <= 2.1e7)) return Refuse(E_INVALIDARG, "The distance of the buffer is out of range.");
  return Guarded([&] {
    if (const char* flaw = geo::FindLayoutFlaw(shape)) return Refuse(E_INVALIDARG, flaw);
    geo::RefuseTangle(shape);
    const geo::OneCall limit;
    *out = Bufferer(shape, metres).Result();
    return S_OK;
  });
}

}  // namespace kelvo
