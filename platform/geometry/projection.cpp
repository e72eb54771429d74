#include "geometry/projection.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <tuple>

#include "base/text.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/bounded_cache.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/seam.h"
#include "geometry/detail/structure.h"
#include "geometry/detail/transformation.h"
#include "geometry/detail/world_map.h"
#include "geometry/unreadable_reference.h"

namespace kelvo {

// What a projection is made of, as values: each thread builds PROJ's objects from it once.
struct ProjectionRoute {
  using Key = std::tuple<uint64_t, uint64_t, std::vector<geo::DatumStep>>;

  geo::SystemPtr from, to;
  Key key;
};

namespace {

using geo::Pj;
using geo::ProjContext;

constexpr int kBoxSamples = 32;
// A polar map has the other pole infinitely far away, which PROJ's rounding makes a number.
constexpr double kEndless = 1e12;
// Most layers are in a datum of their own and are read in this one.
constexpr char kWebDatum[] = "World Geodetic System 1984";

// PROJ's operations of one route, one after the other.
class Chain {
 public:
  struct Ends {
    WorldSpan source, target;
    ComPtr<ISpatialReference> sourceDegrees, targetDegrees;
  };

  bool Build(const ProjectionRoute& route) {
    m_heights = route.from->hasHeights && route.to->hasHeights;
    Pj at = route.from->Open(m_heights);
    for (const geo::DatumStep& step : std::get<2>(route.key)) {
      Pj operation = geo::FindByCode(step.code, PJ_CATEGORY_COORDINATE_OPERATION);
      if (!operation) return false;
      Pj begin(proj_get_source_crs(ProjContext(), operation.get()));
      Pj end(proj_get_target_crs(ProjContext(), operation.get()));
      if (!step.forward) std::swap(begin, end);
      if (!Connect(at.get(), begin.get())) return false;
      m_links.push_back({geo::EastNorth(operation.get()), step.forward ? PJ_FWD : PJ_INV});
      if (!m_links.back().operation) return false;
      at = std::move(end);
    }
    const Pj target = route.to->Open(m_heights);
    if (!Connect(at.get(), target.get())) return false;
    if (route.to->kind != ReferenceKind::Geographic) FindHome(route.from, target.get());
    if (!m_heights || m_links.size() == 1) return true;
    // The steps pass through systems without heights, so these go by the direct way.
    m_heightChain = std::make_unique<Chain>();
    return m_heightChain->Build({route.from, route.to, {}});
  }

  // What comes by this way has left by the other one, and goes where it was. PROJ alone would put it some millimetres
  // beside: it drops the heights between two ellipsoids.
  void LeadBackFrom(std::shared_ptr<const Chain> forth, double tolerance) {
    m_forth = std::move(forth);
    m_tolerance = tolerance;
  }

  // False when the place has none in the target. `z` may be null.
  bool Move(double* x, double* y, double* z) const {
    if (!MoveAlone(x, y, z)) return false;
    if (m_forth) GoWhereItWas(z ? *z : kNoOrdinate, x, y);
    return true;
  }

  // Where the maps of the two references end.
  const Ends& EndsOf(ISpatialReference* from, ISpatialReference* to) const {
    if (m_ends) return *m_ends;
    return m_ends.emplace(WorldSpanOf(from), WorldSpanOf(to), geo::DegreesOfMap(from), geo::DegreesOfMap(to));
  }

  bool MoveBack(double* x, double* y) const {
    PJ_COORD place = {{*x, *y, 0, HUGE_VAL}};
    for (auto link = m_links.rbegin(); link != m_links.rend(); ++link) {
      place = proj_trans(link->operation.get(), link->direction == PJ_FWD ? PJ_INV : PJ_FWD, place);
    }
    *x = place.v[0];
    *y = place.v[1];
    return std::isfinite(*x) && std::isfinite(*y);
  }

 private:
  struct Link {
    Pj operation;
    PJ_DIRECTION direction;
  };

  bool MoveAlone(double* x, double* y, double* z) const {
    const bool withHeight = m_heights && z && !std::isnan(*z);
    const double fromX = *x, fromY = *y;
    PJ_COORD place = {{*x, *y, withHeight && !m_heightChain ? *z : 0, HUGE_VAL}};
    if (withHeight && m_heightChain && !m_heightChain->Move(x, y, z)) return false;
    for (const Link& link : m_links) place = proj_trans(link.operation.get(), link.direction, place);
    *x = place.v[0];
    *y = place.v[1];
    if (withHeight && !m_heightChain) *z = place.v[2];
    return std::abs(*x) < kEndless && std::abs(*y) < kEndless &&
           (!IsOutside(fromX, fromY) || ComesBack(*x, *y, fromX, fromY));
  }

  // Sent forth and back once more, a place moves by as much as it has moved already. Where PROJ takes another
  // transformation on the way back, that is some metres and not quite the same. More is the end of a map.
  void GoWhereItWas(double z, double* x, double* y) const {
    constexpr int kMostRounds = 4;
    const double arrivedX = *x, arrivedY = *y;
    for (int round = 0; round < kMostRounds; ++round) {
      double againX = *x, againY = *y, againZ = z;
      if (!m_forth->MoveAlone(&againX, &againY, &againZ) || !MoveAlone(&againX, &againY, &againZ)) return;
      const double moved = std::hypot(arrivedX - againX, arrivedY - againY);
      // Even the least step could lead over a pole.
      if (moved < m_tolerance / 1000 || moved > 1e6 * m_tolerance) return;
      *x += arrivedX - againX;
      *y += arrivedY - againY;
      if (moved < 10 * m_tolerance) return;
    }
  }

  // PROJ gives numbers also where a projection has no place, but not within the area for which a map is made. One that
  // goes round the earth shows all of it.
  void FindHome(const geo::SystemPtr& source, const PJ* target) {
    const ComPtr<ISpatialReference> globe = FindReference(kWgs84);
    Envelope area{.reference = globe};
    proj_get_area_of_use(ProjContext(), target, &area.xMin, &area.yMin, &area.xMax, &area.yMax, nullptr);
    if (area.xMin <= -180 && area.xMax >= 180) return;
    const ComPtr<ISpatialReference> from = geo::MakeReference(source, {});
    m_asksOutside = true;
    m_turn = WorldSpanOf(from).Width();
    m_metre = geo::UnitsOfMetre(from);
    if (source->kind == ReferenceKind::Geographic) m_degreesOfUnit = source->degreesOfUnit;
    // What lies in the smaller part of one across 180 degrees is asked, and comes back.
    if (area.xMin > area.xMax) area.xMin + area.xMax > 0 ? area.xMin = -180 : area.xMax = 180;
    try {
      Envelope home = area;
      home.Project(from);
      Envelope middle = home;
      middle.Expand(0, 0, true);
      // Where the source's map ends within the area, the box would go round the earth.
      if (middle.Project(globe) && area.Contains(middle)) m_home = home;
    } catch (const HResultError&) {
      // Another planet.
    }
  }
  bool IsOutside(double x, double y) const { return m_asksOutside && !m_home.Contains({x, y, x, y}); }
  bool ComesBack(double x, double y, double fromX, double fromY) const {
    constexpr double kSlackMetres = 4000;
    if (!MoveBack(&x, &y)) return false;
    double east = m_turn > 0 ? std::remainder(x - fromX, m_turn) : x - fromX;
    // Near a pole any longitude is right.
    if (m_degreesOfUnit > 0) east *= std::cos(fromY * m_degreesOfUnit * std::numbers::pi / 180);
    return std::hypot(east, y - fromY) < kSlackMetres * m_metre;
  }

  bool Connect(const PJ* from, const PJ* to) {
    if (!from || !to) return false;
    // The axes are turned last: a system with other axes has no id, by which PROJ knows the best way.
    const Pj way(proj_create_crs_to_crs_from_pj(ProjContext(), from, to, nullptr, nullptr));
    m_links.push_back({geo::EastNorth(way.get()), PJ_FWD});
    return m_links.back().operation != nullptr;
  }

  std::vector<Link> m_links;
  bool m_heights = false;
  std::unique_ptr<Chain> m_heightChain;
  std::shared_ptr<const Chain> m_forth;
  double m_tolerance = 0;
  // In the coordinates of the source, if the target is a map of a part of the earth: where that is, and a turn round
  // the earth.
  Envelope m_home;
  double m_turn = 0, m_metre = 1, m_degreesOfUnit = 0;
  bool m_asksOutside = false;
  mutable std::optional<Ends> m_ends;
};

// Of the two ways between two references one is PROJ's own, and this one is made its exact inverse.
bool LeadsBack(const ProjectionRoute& route) {
  const geo::CoordinateSystem &from = *route.from, &to = *route.to;
  // Within a datum PROJ is exact, but for equal-area maps.
  const auto isEqualArea = [](const geo::CoordinateSystem& system) {
    return system.definition.find("Equal ") != String::npos;
  };
  if (from.datum == to.datum && !isEqualArea(from) && !isEqualArea(to)) return false;
  const auto rank = [&](const geo::CoordinateSystem& system) {
    return std::tuple(system.datum == kWebDatum, std::string_view(system.datum), !isEqualArea(system),
                      std::string_view(system.definition));
  };
  return rank(from) > rank(to);
}

ProjectionRoute OppositeOf(const ProjectionRoute& route) {
  auto [from, to, steps] = route.key;
  std::ranges::reverse(steps);
  for (geo::DatumStep& step : steps) step.forward = !step.forward;
  return {route.to, route.from, {to, from, std::move(steps)}};
}

std::shared_ptr<const Chain> FindChain(const ProjectionRoute& route) {
  struct Chains : geo::BoundedCache<ProjectionRoute::Key, std::shared_ptr<const Chain>> {
    Chains() : BoundedCache(32) { ProjContext(); }
  };
  thread_local Chains chains;
  if (const std::shared_ptr<const Chain>* known = chains.Find(route.key)) return *known;
  const auto built = std::make_shared<Chain>();
  if (!built->Build(route)) {
    Fail(E_INVALIDARG, Format("There is no way from '%s' to '%s'.", route.from->name, route.to->name));
  }
  if (LeadsBack(route)) built->LeadBackFrom(FindChain(OppositeOf(route)), route.to->DefaultTolerances().xy);
  return *chains.Put(route.key, built);
}

bool MoveVertices(const Chain& chain, Shape* shape) {
  double* const end = shape->ordinates.data() + shape->ordinates.size();
  const size_t stride = shape->Stride();
  for (double* position = shape->ordinates.data(); position < end; position += stride) {
    if (!chain.Move(position, position + 1, shape->hasZ ? position + 2 : nullptr)) return false;
  }
  return true;
}

bool MoveCurves(const Chain& chain, double deviation, Shape* shape) {
  bool placed = true;
  const auto move = [&](Vertex vertex) {
    placed = placed && chain.Move(&vertex.x, &vertex.y, &vertex.z);
    return vertex;
  };
  const int halvings = geo::HalvingsFor(shape->arcs.size());
  Shape moved = shape->EmptyCopy();
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    moved.StartPart(shape->parts[part].kind);
    moved.AddVertex(move(shape->VertexAt(shape->PartBegin(part))));
    geo::ForEachSegment(*shape, part, [&](const Segment& segment) {
      if (segment.kind == kStraightSegment || !placed) return moved.AddVertex(move(segment.to));
      geo::FitArcs([&](double fraction) { return move(geo::PointOn(segment, fraction)); }, deviation, halvings, &moved);
    });
  }
  *shape = std::move(moved);
  return placed;
}

// What has no place in the target is left out, so that a box around the world still gives one.
Envelope MoveBox(const Chain& chain, const geo::CoordinateSystem& to, const Envelope& box) {
  Envelope moved;
  for (int column = 0; column <= kBoxSamples; ++column) {
    for (int row = 0; row <= kBoxSamples; ++row) {
      const bool onEdge = column % kBoxSamples == 0 || row % kBoxSamples == 0;
      if (!onEdge && (column % 8 != 0 || row % 8 != 0)) continue;
      double x = std::lerp(box.xMin, box.xMax, static_cast<double>(column) / kBoxSamples);
      double y = std::lerp(box.yMin, box.yMax, static_cast<double>(row) / kBoxSamples);
      if (chain.Move(&x, &y, nullptr)) moved.Include(x, y);
    }
  }
  if (to.kind != ReferenceKind::Geographic) return moved;
  const double quarterTurn = 90 / to.degreesOfUnit;
  for (const double pole : {-quarterTurn, quarterTurn}) {
    double x = 0, y = pole;
    if (!chain.MoveBack(&x, &y) || x <= box.xMin || x >= box.xMax || y <= box.yMin || y >= box.yMax) continue;
    moved.Include(-2 * quarterTurn, pole);
    moved.Include(2 * quarterTurn, pole);
  }
  return moved;
}

// Null where the coordinates stay.
std::shared_ptr<const ProjectionRoute> FindRoute(ISpatialReference* from, ISpatialReference* to) {
  const geo::SystemPtr &source = geo::SystemOf(from), &target = geo::SystemOf(to);
  if (!IsUsable(from) || !IsUsable(to)) {
    const geo::CoordinateSystem& unreadable = source->flaw.empty() ? *target : *source;
    if (unreadable.flaw.empty() || (!IsUsable(from) && !IsUsable(to))) return nullptr;
    Fail(E_INVALIDARG,
         Format("Nothing can be brought from or to the spatial reference '%s'. %s", unreadable.name, unreadable.flaw));
  }
  if (from->IsEqual(to)) return nullptr;
  return std::make_shared<ProjectionRoute>(
      ProjectionRoute{source, target, {source->serial, target->serial, geo::StepsBetween(from, to)}});
}

bool MoveShape(const Chain& chain, ISpatialReference* to, Shape* shape) {
  return shape->HasArcs() ? MoveCurves(chain, geo::ChordDeviation(to), shape) : MoveVertices(chain, shape);
}

// All threads share the count of a reference: a loop over rows does not touch it.
void PutReference(ISpatialReference* reference, Shape* shape) {
  if (shape->reference.Get() != reference) shape->reference = reference;
}

// Rounding puts what lies on its side beside the map: by little, but near a pole by many degrees.
bool MoveFromMap(const Chain& chain, Shape* shape) {
  for (size_t i = 0; i < shape->VertexCount(); ++i) {
    const Vertex onMap = shape->VertexAt(i);
    Vertex place = onMap;
    for (double inward = 1e-12; !chain.Move(&place.x, &place.y, &place.z); inward *= 10) {
      if (inward > 1e-4) return false;
      place = onMap;
      place.x *= 1 - inward;
      place.y *= 1 - inward / 1e3;
    }
    shape->PutVertex(i, place);
  }
  return true;
}

// To or from a map with bent sides, by the degrees in which shapes are cut for it.
bool MoveByDegrees(const Chain& chain, ISpatialReference* from, ISpatialReference* to, Shape* shape) {
  const Chain::Ends& ends = chain.EndsOf(from, to);
  PutReference(from, shape);
  if (ends.targetDegrees && ends.targetDegrees->IsEqual(from)) {
    geo::KeepOnSides(shape);
    return MoveShape(chain, to, shape);
  }
  if (!ends.targetDegrees && ends.sourceDegrees->IsEqual(to)) {
    if (!(shape->HasArcs() ? MoveShape(chain, to, shape) : MoveFromMap(chain, shape))) return false;
    PutReference(to, shape);
    geo::PutOnSides(shape);
    return true;
  }
  const ComPtr<ISpatialReference> degrees = ends.targetDegrees ? WithTransformationsOf(to, ends.targetDegrees)
                                                               : WithTransformationsOf(from, ends.sourceDegrees);
  return Project(shape, degrees) && Project(shape, to);
}

// A map that ends at 180 degrees shows a shape across that line in parts, others whole.
bool MoveAcrossSeams(const Chain& chain, ISpatialReference* from, ISpatialReference* to, Shape* shape) {
  const auto& [source, target, sourceDegrees, targetDegrees] = chain.EndsOf(from, to);
  if (sourceDegrees || targetDegrees) return MoveByDegrees(chain, from, to, shape);
  const bool mayTear = target.Width() > 0;
  const bool mayJoin = !shape->HasArcs() && geo::LiesOnBothEnds(*shape, source);
  if (!mayTear && !mayJoin) return MoveShape(chain, to, shape);

  // Without an allocation for each row.
  thread_local Shape stored;
  stored.type = shape->type;
  stored.hasZ = shape->hasZ;
  stored.hasM = shape->hasM;
  stored.ordinates = shape->ordinates;
  stored.parts = shape->parts;
  stored.arcs = shape->arcs;
  if (mayJoin) {
    PutReference(from, shape);
    PutOnEnds(shape);
  }
  if (!MoveShape(chain, to, shape)) return false;
  PutReference(to, shape);
  const geo::Mover move = [&](Vertex* place) { return chain.Move(&place->x, &place->y, &place->z); };
  try {
    if (mayTear) geo::CutAtSeam(stored, move, !mayJoin, shape);
    Vertex west{source.west, stored.VertexAt(0).y}, east{source.east, west.y};
    const bool isOnePlace = mayJoin && move(&west) && move(&east) && geo::Separation(west, east) <= TolerancesOf(to).xy;
    if (isOnePlace) geo::JoinAtSeam(stored, source, move, shape);
  } catch (const HResultError& failure) {
    // A stored shape that GEOS cannot work with must not end the query: it goes by its vertices.
    if (failure.code == E_ABORT) throw;
  }
  return true;
}

bool Follow(const ProjectionRoute* route, ISpatialReference* from, ISpatialReference* to, Shape* shape) {
  bool placed = true;
  if (route && !shape->IsEmpty()) {
    const std::shared_ptr<const Chain> found = FindChain(*route);
    const Chain& chain = *found;
    if (shape->type == GeometryType::Envelope) {
      *shape = EnvelopeShape(MoveBox(chain, *route->to, geo::PlainBounds(*shape)));
      placed = !shape->IsEmpty();
    } else if (shape->type == GeometryType::Polyline || shape->type == GeometryType::Polygon) {
      placed = MoveAcrossSeams(chain, from, to, shape);
    } else {
      placed = MoveShape(chain, to, shape);
    }
  }
  if (!placed) shape->Clear();
  PutReference(to, shape);
  return placed;
}

}  // namespace

Projector::Projector(ISpatialReference* from, ISpatialReference* to, std::shared_ptr<const ProjectionRoute> route)
    : m_from(from), m_to(to), m_route(std::move(route)) {}

std::shared_ptr<const Projector> Projector::Create(ISpatialReference* from, ISpatialReference* to) {
  std::shared_ptr<const ProjectionRoute> route = FindRoute(from, to);
  if (route) FindChain(*route);
  return std::make_shared<Projector>(from, to, std::move(route));
}

bool Projector::Apply(Shape* shape) const { return Follow(m_route.get(), m_from, m_to, shape); }

bool Project(Shape* shape, ISpatialReference* to) {
  const std::shared_ptr<const ProjectionRoute> route = FindRoute(shape->reference, to);
  const ComPtr<ISpatialReference> from = shape->reference;
  return Follow(route.get(), from, to, shape);
}

bool IsSoundIn(const Shape& shape, ISpatialReference* reference) {
  ISpatialReference* const own = shape.reference;
  // Shapes are cut for a map of the world.
  if (!FindRoute(own, reference) || WorldSpanOf(reference).Width() > 0 || geo::DegreesOfMap(reference)) return true;
  Shape served = shape;
  const auto isValid = [](const Shape& polygon) {
    return geo::IsTrue(GEOSisValid_r(geo::Geos(), geo::ToGeos(polygon).get()));
  };
  if (!Project(&served, reference)) return false;
  if (shape.type == GeometryType::Polygon && !isValid(served) && isValid(shape)) return false;
  if (geo::HasSegments(shape.type) && !geo::ProjectWhole(shape, *Projector::Create(own, reference), &served))
    return false;

  Shape places{.type = GeometryType::Multipoint, .reference = own};
  for (size_t i = 0; i < shape.VertexCount(); ++i) places.AddVertex(shape.VertexAt(i));
  if (!Project(&places, reference) || !Project(&places, own)) return false;
  const WorldSpan world = WorldSpanOf(own);
  for (size_t i = 0; i < shape.VertexCount(); ++i) {
    const Vertex before = shape.VertexAt(i), after = places.VertexAt(i);
    double east = after.x - before.x;
    if (world.Width() > 0) east = std::remainder(east, world.Width());
    // A pole has any longitude.
    if (before.y == world.south || before.y == world.north) east = 0;
    if (std::hypot(east, after.y - before.y) > TolerancesOf(own).xy) return false;
  }
  return true;
}

bool Envelope::Project(ISpatialReference* to) {
  // An extent without a place on the map is no reason to do without the map.
  if (IsUsable(reference) ? !ReasonUnreadable(to).empty() : IsUsable(to) && !ReasonUnreadable(reference).empty()) {
    *this = {.reference = to};
    return false;
  }
  Shape shape = EnvelopeShape(*this);
  const bool isPlaced = kelvo::Project(&shape, to);
  *this = shape.Bounds();
  return isPlaced;
}

}  // namespace kelvo
