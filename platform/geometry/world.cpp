/*
 * Finds where the map of a reference ends in the east and west, and cuts, snaps or repeats shapes
 * there. WorldSpanOf computes the span of geographic references and has MeasureCylinder probe the
 * projection of others; a span without width makes the three shape functions leave a shape as it
 * is. WrapAroundWorld moves what lies outside back into the map and ends with PutOnEnds, while
 * RepeatAroundWorld adds shifted copies. All three change the shape in place.
 */
#include "geometry/world.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/bounded_cache.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/outline.h"
#include "geometry/detail/structure.h"
#include "geometry/overlay.h"

namespace kelvo {
namespace {

// A meridian of a cylinder is upright.
constexpr double kMostLeanMetres = 1000;
// Bounds the loops over turns, however far out the coordinates lie: at most 17 pieces when
// wrapping and 16 copies when repeating.
constexpr double kMostTurns = 8;

WorldSpan MeasureCylinder(ISpatialReference* reference) {
  if (IsRegional(reference)) return {};
  std::shared_ptr<const Projector> projector;
  try {
    projector = Projector::Create(FindReference(kWgs84), reference);
  } catch (const HResultError&) {
    return {};
  }
  const auto project = [move = geo::MoverOf(*projector)](double longitude, double latitude) {
    Vertex place{longitude, latitude};
    return move(&place) ? place : Vertex{kNoOrdinate, kNoOrdinate};
  };
  const auto easting = [&](double longitude, double latitude) { return project(longitude, latitude).x; };
  // On a cylinder the easting depends on the longitude alone, so the equator and 60 degrees north
  // must agree. One meridian would not do: the central one is upright in other projections too.
  for (const double longitude : {-110, 10, 130}) {
    // The negated comparison also returns when the difference is not a number.
    if (!(std::abs(easting(longitude, 0) - easting(longitude, 60)) < kMostLeanMetres * geo::UnitsOfMetre(reference)))
      return {};
  }
  // Eastings rise with the longitude up to the end of the map.
  const double start = easting(1, 0);
  // Bisects for the longitude at which the easting jumps back to the west. `before` stays ahead of
  // the jump and `behind` past it. If the map ends at 180, the first middle, 181, has a smaller
  // easting than 1 and becomes `behind`; the next, 91, becomes `before`.
  double before = 1, behind = 361;
  for (int i = 0; i < 50; ++i) (easting((before + behind) / 2, 0) >= start ? before : behind) = (before + behind) / 2;
  // Just past the jump lies the west end of the map, just ahead of it the east end.
  return {easting(behind, 0), easting(before, 0), project(0, -90).y, project(0, 90).y};
}

}  // namespace

// To measure them would be the dearest part of a thread's first small query.
bool IsRegional(ISpatialReference* reference) {
  constexpr std::string_view kMethods[] = {"Transverse Mercator",   "Lambert Conic",    "Polar Stereographic", "Albers",
                                           "Oblique Stereographic", "Lambert Azimuthal"};
  const String& definition = geo::SystemOf(reference)->definition;
  // The search text has no closing quote, so "Lambert Conic" also finds "Lambert Conic Conformal
  // (2SP)".
  return std::ranges::any_of(kMethods, [&](std::string_view method) {
    return definition.find("METHOD[\"" + String(method)) != definition.npos;
  });
}

WorldSpan WorldSpanOf(ISpatialReference* reference) {
  if (!IsUsable(reference)) return {};
  const geo::CoordinateSystem& system = *geo::SystemOf(reference);
  if (system.kind == ReferenceKind::Geographic) {
    // In the unit of the reference: 180 for degrees, 200 for grads of 0.9 degrees.
    const double halfTurn = 180 / system.degreesOfUnit;
    return {-halfTurn, halfTurn, -halfTurn / 2, halfTurn / 2};
  }
  // Empty spans are kept as well, so a reference that is no cylinder is not probed again while its
  // entry lasts.
  thread_local geo::BoundedCache<uint64_t, WorldSpan> known(64);
  const WorldSpan* span = known.Find(system.serial);
  return span ? *span : *known.Put(system.serial, MeasureCylinder(reference));
}

void WrapAroundWorld(Shape* shape) {
  const bool isBox = shape->type == GeometryType::Envelope, isLine = shape->type == GeometryType::Polyline;
  const WorldSpan world = WorldSpanOf(shape->reference);
  if (!(world.Width() > 0) || shape->IsEmpty() || !(isBox || isLine || shape->type == GeometryType::Polygon)) return;
  Envelope box = shape->Bounds();
  const double tolerance = TolerancesOf(shape->reference).xy;
  if (box.xMin >= world.west - tolerance && box.xMax <= world.east + tolerance) return;
  if (isBox && box.Width() >= world.Width()) {
    *shape = EnvelopeShape({world.west, box.yMin, world.east, box.yMax, box.reference});
    return;
  }
  // A box may fall into two pieces, which only a polygon can hold: 170 to 190 becomes 170 to 180
  // and -180 to -170.
  if (isBox) *shape = PolygonShape(box);
  Simplify(shape);
  // Turn 0 is the map itself. With ends at -180 and 180, an x of 190 gives floor(370 / 360) = 1
  // and an x of -200 gives -1.
  const auto turnOf = [&](double x) {
    return std::clamp(std::floor((x - world.west) / world.Width()), -kMostTurns, kMostTurns);
  };
  std::vector<Shape> pieces;
  for (double turn = turnOf(box.xMin); turn <= turnOf(box.xMax); ++turn) {
    const double shift = turn * world.Width();
    // The margin of 1 to the south and north keeps these edges of the strip off the shape, so that
    // it is cut at the ends of the map alone.
    const Shape map = PolygonShape({world.west + shift, box.yMin - 1, world.east + shift, box.yMax + 1});
    pieces.push_back(Intersect(*shape, map, isLine ? kLineDimension : kAreaDimension));
    pieces.back().Move(-shift, 0);
  }
  *shape = Union(pieces);
  PutOnEnds(shape);
}

void PutOnEnds(Shape* shape) {
  const WorldSpan world = WorldSpanOf(shape->reference);
  if (!(world.Width() > 0)) return;
  // One overlay after the other may have rounded them, each by half a square.
  const double reach = 2 * TolerancesOf(shape->reference).xyResolution;
  for (size_t i = 0; i < shape->VertexCount(); ++i) {
    Vertex vertex = shape->VertexAt(i);
    for (const double pole : {world.south, world.north}) {
      if (std::abs(vertex.y - pole) <= reach) vertex.y = pole;
    }
    for (const double end : {world.west, world.east}) {
      if (std::abs(vertex.x - end) <= reach) vertex.x = end;
    }
    shape->PutVertex(i, vertex);
  }
}

void RepeatAroundWorld(Shape* shape) {
  const WorldSpan world = WorldSpanOf(shape->reference);
  const bool isBox = shape->type == GeometryType::Envelope;
  if (!(world.Width() > 0) || shape->IsEmpty() || !(isBox || geo::HasSegments(shape->type))) return;
  const Envelope box = shape->Bounds();
  const double tolerance = TolerancesOf(shape->reference).xy, width = world.Width();
  if (box.xMin > world.west + tolerance && box.xMax < world.east - tolerance) return;
  const bool isRound = box.Width() >= width - tolerance;
  // A pole is no corner of what runs round it.
  const double beyond = (world.north - world.south) / 2;
  // With poles at -90 and 90, `beyond` is 90 and a vertex at 90 moves to 180, so that the pole
  // comes to lie inside.
  for (size_t i = 0; isRound && i < shape->VertexCount(); ++i) {
    Vertex vertex = shape->VertexAt(i);
    if (vertex.y >= world.north - tolerance) vertex.y = world.north + beyond;
    if (vertex.y <= world.south + tolerance) vertex.y = world.south - beyond;
    shape->PutVertex(i, vertex);
  }
  // The copies of such a box would touch each other, so one wider box stands for them. South and
  // north come from the vertices, since `box` still has the values from before the poles were
  // moved.
  if (isBox && isRound) {
    *shape = EnvelopeShape(
        {box.xMin - width, shape->VertexAt(0).y, box.xMax + width, shape->VertexAt(1).y, shape->reference});
    return;
  }
  if (isBox) *shape = PolygonShape(box);
  // Taken before the loop, so that each copy is made from the shape alone and not from the copies
  // added so far.
  const Shape once = *shape;
  // The turns that bring some of the shape into the map. For a box from 170 to 190 they run from
  // -1 to 0, which adds one copy from -190 to -170.
  const double first = std::ceil((world.west - tolerance - box.xMax) / width);
  const double last = std::floor((world.east + tolerance - box.xMin) / width);
  for (double turn = std::max(first, -kMostTurns); turn <= std::min(last, kMostTurns); ++turn) {
    if (turn == 0) continue;
    Shape again = once;
    again.Move(turn * width, 0);
    shape->AddPart(again);
  }
}

}  // namespace kelvo
