/*
 * Finds the degrees, counted from the middle meridian, in which a bent-sided world map ends at
 * -180 and 180, and fits shapes to those ends. DegreesOfMap measures a map by projecting a few
 * points and remembers the result per thread. KeepOnSides prepares a shape for the way to the map
 * by following the sides closely and moving them slightly inward; PutOnSides snaps a shape that
 * came from it to sides and poles and removes needless vertices. Both leave shapes with arcs
 * alone.
 */
#include "geometry/detail/world_map.h"

#include <proj_experimental.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "geometry/detail/arcs.h"
#include "geometry/detail/bounded_cache.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/outline.h"

namespace kelvo::geo {
namespace {

// The largest step between vertices along a side, and how near a pole a vertex becomes the pole.
constexpr double kDegreesOfSide = 0.25, kDegreesOfPole = 1e-5;

// Builds a geographic system on the map's datum and ellipsoid, with the middle as prime meridian.
// With the middle at 10 degrees, the sides at -170 become -180 and 180.
ComPtr<ISpatialReference> DegreesFrom(double meridian, const CoordinateSystem& map) {
  const Pj crs = HorizontalPart(map.Open(false).get()), ellipsoid(proj_get_ellipsoid(ProjContext(), crs.get()));
  double radius = 0, flattening = 0;
  if (!ellipsoid ||
      !proj_ellipsoid_get_parameters(ProjContext(), ellipsoid.get(), &radius, nullptr, nullptr, &flattening)) {
    return nullptr;
  }
  const Pj axes(proj_create_ellipsoidal_2D_cs(ProjContext(), PJ_ELLPS2D_LONGITUDE_LATITUDE, nullptr, 0));
  const Pj degrees(proj_create_geographic_crs(ProjContext(), "Degrees of a map", map.datum.c_str(),
                                              NameOf(ellipsoid.get()).c_str(), radius, flattening, "Middle of the map",
                                              meridian, nullptr, 0, axes.get()));
  const SystemPtr system = degrees ? CoordinateSystem::Of(degrees.get(), 0) : nullptr;
  return system ? MakeReference(system, system->DefaultTolerances()) : nullptr;
}

// Its middle is on the equator, and its sides are half a turn from there on every latitude.
ComPtr<ISpatialReference> Measure(ISpatialReference* map) {
  const ComPtr<ISpatialReference> globe = FindReference(kWgs84);
  const std::shared_ptr<const Projector> toGlobe = Projector::Create(map, globe), toMap = Projector::Create(globe, map);
  Vertex middle;
  if (!MoverOf(*toGlobe)(&middle) || std::abs(middle.y) > 1e-6) return nullptr;
  const Mover place = MoverOf(*toMap);
  for (const double latitude : {-60, 0, 60}) {
    // Just short of 180, so that each point has a side of its own. With the middle at 10, west is
    // -169.9999 and east, wrapped round, -170.0001.
    constexpr double kHalfTurn = 179.9999;
    Vertex west{std::remainder(middle.x - kHalfTurn, 360), latitude};
    Vertex east{std::remainder(middle.x + kHalfTurn, 360), latitude};
    // The sides must come out more than 5000 km to either side of the origin, in units of the map,
    // at all three latitudes.
    const double quarter = 5e6 * UnitsOfMetre(map);
    if (!place(&west) || !place(&east) || !(east.x > quarter && west.x < -quarter)) return nullptr;
  }
  return DegreesFrom(middle.x, *SystemOf(map));
}

// What is as near as the map can tell. Near a pole that is metres, and many degrees.
Vertex OnSide(Vertex place, double grid) {
  if (90 - std::abs(place.y) < kDegreesOfPole) place.y = std::copysign(90, place.y);
  // Degrees of longitude shrink towards the poles: at latitude 60 a vertex two grid steps from the
  // side still snaps to it. On a pole nearly any longitude does, which WithPoles then replaces.
  const double shortening = std::cos(place.y * std::numbers::pi / 180);
  if ((180 - std::abs(place.x)) * shortening <= grid) place.x = std::copysign(180, place.x);
  return place;
}

bool IsPole(const Vertex& vertex) { return std::abs(vertex.y) == 90; }
bool IsOnSide(const Vertex& vertex) { return std::abs(vertex.x) == 180; }

// Many maps show a pole as a point, which has any longitude. A shape comes to it along one meridian and leaves it along
// another.
std::vector<Vertex> WithPoles(const std::vector<Vertex>& places, bool isRing) {
  const size_t count = places.size();
  const auto at = [&](size_t i) { return places[i % count]; };
  std::vector<Vertex> whole;
  for (size_t i = 0; i < count; ++i) {
    Vertex pole = at(i);
    const bool hasBefore = isRing || i > 0;
    const Vertex before = hasBefore ? at(i + count - 1) : pole;
    if (!IsPole(pole)) {
      whole.push_back(pole);
      continue;
    }
    // The first vertex of a run has dealt with the whole run, also when it wraps past the start of
    // a ring.
    if (hasBefore && IsPole(before)) continue;
    size_t next = i + 1;
    while (next < i + count && IsPole(at(next))) ++next;
    // A path that ends on a pole has no longitude to leave by and keeps the one it came by.
    const double to = isRing || next < count ? at(next).x : before.x;
    pole.x = hasBefore ? before.x : to;
    whole.push_back(pole);
    if (pole.x == to) continue;
    pole.x = to;
    whole.push_back(pole);
  }
  return whole;
}

// The side of the map is bent, and a chord across it might cross a coast.
void AddBetween(const Vertex& from, const Vertex& to, Shape* shape) {
  // Only a span along one side is divided: from latitude 10 to 11 there are 4 steps and so 3 new
  // vertices.
  if (!IsOnSide(from) || from.x != to.x) return;
  const double steps = std::ceil(std::abs(to.y - from.y) / kDegreesOfSide);
  for (double step = 1; step < steps; ++step) shape->AddVertex(Between(from, to, step / steps));
}

// The product is negative only for a latitude strictly between the two, so a place where the line
// turns back stays.
bool IsBetween(const Vertex& from, const Vertex& place, const Vertex& to) {
  return IsOnSide(place) && from.x == place.x && to.x == place.x && (from.y - place.y) * (to.y - place.y) < 0;
}

}  // namespace

ComPtr<ISpatialReference> DegreesOfMap(ISpatialReference* map) {
  if (!IsUsable(map) || map->Kind() != ReferenceKind::Projected || IsRegional(map)) return nullptr;
  if (WorldSpanOf(map).Width() > 0) return nullptr;
  struct Known : BoundedCache<uint64_t, ComPtr<ISpatialReference>> {
    Known() : BoundedCache(64) {}
  };
  thread_local Known known;
  // The key is the system, so references that share one are measured once.
  const uint64_t serial = SystemOf(map)->serial;
  if (const ComPtr<ISpatialReference>* degrees = known.Find(serial)) return *degrees;
  ComPtr<ISpatialReference> degrees;
  // To measure it, points are projected, which asks again.
  known.Put(serial, nullptr);
  try {
    degrees = Measure(map);
  } catch (const HResultError&) {
    // A map that no way leads to shows no shapes either.
  }
  // A failed measurement is remembered as null too, and not tried again.
  return *known.Find(serial) = degrees;
}

void KeepOnSides(Shape* degrees) {
  if (degrees->HasArcs()) return;
  // PROJ takes what is nearer for either side.
  const double inside = 180 - TolerancesOf(degrees->reference).xyResolution / 2;
  Shape kept = degrees->EmptyCopy();
  for (size_t part = 0; part < degrees->PartCount(); ++part) {
    kept.StartPart(degrees->parts[part].kind);
    for (size_t begin = degrees->PartBegin(part), i = begin; i < degrees->parts[part].end; ++i) {
      if (i > begin) AddBetween(degrees->VertexAt(i - 1), degrees->VertexAt(i), &kept);
      kept.AddVertex(degrees->VertexAt(i));
    }
  }
  // Has to follow the filling in, which recognises a side by exactly 180.
  for (size_t i = 0; i < kept.VertexCount(); ++i) {
    Vertex vertex = kept.VertexAt(i);
    vertex.x = std::clamp(vertex.x, -inside, inside);
    kept.PutVertex(i, vertex);
  }
  *degrees = std::move(kept);
}

void PutOnSides(Shape* degrees) {
  if (degrees->HasArcs()) return;
  const double grid = TolerancesOf(degrees->reference).xyResolution;
  Shape whole = degrees->EmptyCopy();
  for (size_t part = 0; part < degrees->PartCount(); ++part) {
    const bool isRing = degrees->parts[part].kind != PartKind::path;
    std::vector<Vertex> places;
    // A ring goes without its closing vertex, so that its ends are neighbours like any others.
    for (size_t i = degrees->PartBegin(part); i < degrees->parts[part].end - isRing; ++i) {
      places.push_back(OnSide(degrees->VertexAt(i), grid));
    }
    places = WithPoles(places, isRing);
    whole.StartPart(degrees->parts[part].kind);
    const size_t begin = whole.VertexCount(), count = places.size();
    for (size_t i = 0; i < count; ++i) {
      const bool isEnd = !isRing && (i == 0 || i + 1 == count);
      // Neighbours are taken from the full list, so a steady run along a side shrinks to its two
      // ends.
      if (isEnd || !IsBetween(places[(i + count - 1) % count], places[i], places[(i + 1) % count])) {
        whole.AddVertex(places[i]);
      }
    }
    // Closes with the first vertex written, since the old first one may have been dropped.
    if (isRing) whole.AddVertex(whole.VertexAt(begin));
  }
  *degrees = std::move(whole);
}

}  // namespace kelvo::geo
