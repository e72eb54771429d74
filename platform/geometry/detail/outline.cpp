/*
 * Carries a shape into another reference by walking its edges and adding vertices until the
 * straight pieces match the moved edges. FollowEdges first replaces arcs and envelopes by straight
 * edges, then feeds each part to an EdgeFollower, which asks the Mover for places and halves an
 * edge as long as its probes stray. CarryUnwrapped then tests that each ring of a polygon still
 * holds its inside. CarryWhole wraps the result into the world last, since that test needs parts
 * that match the source one to one. Results reach `out` only on success.
 */
#include "geometry/detail/outline.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/structure.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"

namespace kelvo::geo {
namespace {

// The curve of the earth bends a shorter edge by less than a millimetre.
constexpr double kStraightMetres = 100;
// Where one datum transformation hands over to the next, an edge jumps by less.
constexpr double kTearMetres = 1000;
// The outline of a continent may stray by centimetres: this part of its length.
constexpr double kDeviationOfLength = 1e-8;
// Halving 22 times makes 4,194,304 pieces: of an edge of 40,000 km each is about 10 m long, well
// below kStraightMetres.
constexpr int kMostHalvings = 22;
// Counts over all parts of a shape together, as m_added is not reset between them.
constexpr size_t kMostAddedVertices = 200'000;

// Parts must be added in their order, since a hole is placed by the outer ring before it. The
// Mover and the output are held by reference and must outlive the follower.
class EdgeFollower {
 public:
  EdgeFollower(const Mover& move, ISpatialReference* from, double deviation, Shape* out)
      : m_move(move),
        m_out(*out),
        m_deviation(deviation),
        m_deviationOfUnit(kDeviationOfLength * UnitsOfMetre(out->reference) / UnitsOfMetre(from)),
        m_turn(WorldSpanOf(out->reference).Width()),
        m_straight(kStraightMetres * UnitsOfMetre(from)),
        m_tear(kTearMetres * UnitsOfMetre(out->reference)) {}

  bool AddPart(const Shape& shape, size_t part) {
    const size_t begin = shape.PartBegin(part);
    const PartKind kind = shape.parts[part].kind;
    m_last = shape.VertexAt(begin);
    if (!m_move(&m_last)) return false;
    // A hole that begins across the seam would otherwise land a whole world width away from its
    // ring.
    if (kind == PartKind::hole) Unwind(m_middleOfOuterRing, &m_last);
    m_out.StartPart(kind);
    m_out.AddVertex(m_last);
    // Longer parts may stray more: between two systems in metres, a ring of 10,000 km gets 1e7 *
    // 1e-8 = 0.1 m, unless `deviation` is larger.
    m_edgeDeviation = std::max(m_deviation, m_deviationOfUnit * Length(shape.PartAt(part)));
    for (size_t i = begin + 1; i < shape.parts[part].end; ++i) {
      Vertex end = shape.VertexAt(i);
      if (!m_move(&end)) return false;
      if (!HasSegments(shape.type)) {
        m_out.AddVertex(end);
        continue;
      }
      if (!Follow(shape.VertexAt(i - 1), shape.VertexAt(i), end, 0)) return false;
    }
    if (kind == PartKind::outerRing && PolygonEnd(shape, part) > part + 1) {
      m_middleOfOuterRing = PlainBounds(m_out.PartAt(part)).Center();
    }
    return true;
  }

 private:
  // Shifts x by whole turns to the copy nearest to `near`: with a turn of 360, -179 near 179
  // becomes 181. A turn of 0 means that the map does not repeat, and x stays.
  void Unwind(const Vertex& near, Vertex* place) const {
    if (m_turn > 0) place->x += m_turn * std::round((near.x - place->x) / m_turn);
  }

  // Beside the chord and about as far along it as in the source: at a tear it would lie at one of the ends.
  bool LiesOnChord(const Vertex& end, double fraction, Vertex place) const {
    Unwind(m_last, &place);
    const Segment chord{m_last, end};
    return DistanceTo(chord, place) <= m_edgeDeviation &&
           Separation(Between(m_last, end, fraction), place) <= chord.Length() / 8 + m_edgeDeviation;
  }

  // `end` is where `to` goes; `from` went to the last vertex.
  bool Follow(const Vertex& from, const Vertex& to, Vertex end, int halvings) {
    // The middle alone would miss an edge bent like an S, and one that runs round the world twice.
    constexpr double kSecondLook = 0.29;
    Unwind(m_last, &end);
    const bool isNear = Separation(m_last, end) < m_tear;
    // If the ends are still far apart after the last halving, a tear lies between them.
    if (halvings == kMostHalvings && !isNear) return false;
    if (halvings < kMostHalvings && !(isNear && Separation(from, to) < m_straight)) {
      const Vertex half = Between(from, to, 0.5);
      Vertex middle = half, second = Between(from, to, kSecondLook);
      if (!m_move(&middle)) return false;
      // Both probes measure from m_last, so they must come before the recursion, which moves it
      // on. The first half ends at `middle`, and from there the second one starts.
      if (!LiesOnChord(end, 0.5, middle) || !m_move(&second) || !LiesOnChord(end, kSecondLook, second)) {
        return ++m_added <= kMostAddedVertices && Follow(from, half, middle, halvings + 1) &&
               Follow(half, to, end, halvings + 1);
      }
    }
    m_out.AddVertex(m_last = end);
    return true;
  }

  const Mover& m_move;
  Shape& m_out;
  const double m_deviation, m_deviationOfUnit, m_turn, m_straight, m_tear;
  double m_edgeDeviation = 0;
  Vertex m_last, m_middleOfOuterRing;
  size_t m_added = 0;
};

// Returns `shape` itself or `*storage`, so both must outlive the result.
const Shape& WithStraightEdges(const Shape& shape, Shape* storage) {
  if (!shape.HasArcs()) return WithoutEnvelope(shape, storage);
  Densify(&(*storage = shape), 0, 0);
  return *storage;
}

// A ring round a pole does not close, and one round a place that the target cannot show arrives without it.
bool KeepsInside(const Shape& source, const Shape& carried, const Mover& move, size_t ring) {
  const Shape arrived = carried.PartAt(ring);
  if (!SamePlace(arrived.VertexAt(0), arrived.VertexAt(arrived.VertexCount() - 1))) return false;
  Vertex inside = InteriorPoint(source.PartAt(ring));
  if (!move(&inside)) return false;
  // The inside point may have arrived in another copy of the world than the ring, which is not
  // wrapped yet.
  if (const double turn = WorldSpanOf(carried.reference).Width(); turn > 0) {
    inside.x += turn * std::round((PlainBounds(arrived).Center().x - inside.x) / turn);
  }
  return Distance(arrived, PointShape(inside)) <= TolerancesOf(carried.reference).xy;
}

bool CarryUnwrapped(const Shape& shape, const Mover& move, ISpatialReference* to, double deviation, Shape* out) {
  Shape storage, carried;
  const Shape& source = WithStraightEdges(shape, &storage);
  if (!FollowEdges(source, move, to, deviation, &carried)) return false;
  for (size_t ring = 0; source.type == GeometryType::Polygon && ring < source.PartCount(); ++ring) {
    if (!KeepsInside(source, carried, move, ring)) return false;
  }
  *out = std::move(carried);
  return true;
}

}  // namespace

// A linear unit with a factor of 1000 gives 0.001. An unusable reference counts as one in metres.
double UnitsOfMetre(ISpatialReference* reference) {
  if (!IsUsable(reference)) return 1;
  const CoordinateSystem& system = *SystemOf(reference);
  return 1 /
         (system.kind == ReferenceKind::Geographic ? kMetresOfDegree * system.degreesOfUnit : system.linearUnit.factor);
}

// The lambda keeps one point and refills it at each call, so two threads must not call the same
// Mover at once. On failure `*place` stays as it was.
Mover MoverOf(const Projector& projector) {
  return [&projector, point = PointShape({})](Vertex* place) mutable {
    point.Clear();
    point.AddVertex(*place);
    if (!projector.Apply(&point)) return false;
    *place = point.VertexAt(0);
    return true;
  };
}

bool FollowEdges(const Shape& shape, const Mover& move, ISpatialReference* to, double deviation, Shape* out) {
  Shape storage;
  const Shape& source = WithStraightEdges(shape, &storage);
  Shape followed{.type = source.type, .reference = to};
  EdgeFollower follower(move, shape.reference, deviation, &followed);
  for (size_t part = 0; part < source.PartCount(); ++part) {
    if (!follower.AddPart(source, part)) return false;
  }
  *out = std::move(followed);
  return true;
}

bool CarryWhole(const Shape& shape, const Mover& move, ISpatialReference* to, double deviation, Shape* out) {
  Shape carried;
  if (!CarryUnwrapped(shape, move, to, deviation, &carried)) return false;
  WrapAroundWorld(&carried);
  *out = std::move(carried);
  return true;
}

bool ProjectWhole(const Shape& shape, const Projector& projector, Shape* out) {
  return CarryWhole(shape, MoverOf(projector), projector.To(), ChordDeviation(projector.To()), out);
}

bool ProjectUnwrapped(const Shape& shape, const Projector& projector, Shape* out) {
  return CarryUnwrapped(shape, MoverOf(projector), projector.To(), ChordDeviation(projector.To()), out);
}

}  // namespace kelvo::geo
