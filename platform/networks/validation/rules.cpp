/*
 * Finds the faults of a topology rule, with one table tying each kind of rule to its geometry
 * types and its check. Check looks up the kind, runs its function on the site and widens the
 * verdict's bounds by the faults. Some checks judge each dirty feature whole and record which ones
 * they judged; others judge pairs, and only where they meet near something dirty; the one for gaps
 * searches the space between features. What a verdict records beside its faults decides later
 * which stored errors are looked at and which count as mended.
 */
#include "networks/validation/rules.h"

#include <algorithm>
#include <unordered_map>

#include "base/deadline.h"
#include "geometry/areas.h"
#include "geometry/linework.h"
#include "geometry/long_shape.h"
#include "geometry/measure.h"

namespace kelvo::validation {
namespace {

using Shapes = std::vector<Shape>;

// Beyond all coordinates.
constexpr double kFarAway = 1e15;
constexpr double kWindowGrowth = 3;

Side OwnSide(const TopologyRule& rule) { return {rule.classId, rule.subtype}; }

// A rule about one table is its own other side, so that neighbours and pairs are then sought
// within the same class.
Side OtherSide(const TopologyRule& rule) {
  return rule.otherClassId > 0 ? Side{rule.otherClassId, rule.otherSubtype} : OwnSide(rule);
}

std::vector<const Shape*> ShapesOf(const std::vector<const Feature*>& features) {
  std::vector<const Shape*> shapes;
  for (const Feature* feature : features) shapes.push_back(&feature->shape);
  return shapes;
}

// The pointers hold only while the vector lives and does not grow.
std::vector<const Shape*> PointersTo(const Shapes& shapes) {
  std::vector<const Shape*> pointers;
  for (const Shape& shape : shapes) pointers.push_back(&shape);
  return pointers;
}

Shape PointAt(const Vertex& place, const Feature& feature) {
  return PointShape({place.x, place.y}, feature.shape.reference);
}

// Calls `find` with each dirty feature of the rule's own side.
template <class Find>
void CheckEach(Site& site, Verdict* verdict, Find&& find) {
  const DirtyFeatures& dirty = site.Dirty(OwnSide(verdict->rule));
  // The ids of all dirty features are recorded, also of those without a fault. That is how the old
  // errors of a feature that is now in order come to be deleted.
  verdict->origins = dirty.ids;
  verdict->bounds = dirty.bounds;
  for (const Feature* feature : dirty.features) {
    CheckDeadline();
    for (Shape& shape : find(*feature)) verdict->faults.push_back({std::move(shape), feature->id});
  }
}

// Those of the other side around the dirty features of the rule's own.
const Layer& Neighbours(Site& site, const TopologyRule& rule) {
  return site.Around(OtherSide(rule), site.Dirty(OwnSide(rule)).bounds);
}

// The shapes of neighbours, of a long one only what lies round the other: a street has all lots of a town for
// neighbours.
class NearShapes {
 public:
  explicit NearShapes(double tolerance) : m_tolerance(tolerance) {}

  Shape Of(const Feature& feature, const Feature& neighbour) {
    constexpr size_t kFewVertices = 64;
    // What is judged stays clear of where the shape is another.
    const Envelope box = neighbour.bounds.Widened(10 * m_tolerance);
    // A shape with few vertices, or one that lies wholly in the box, is not worth cutting. For the
    // rest a LongShape is made once per feature and used again for the next neighbour. It is found
    // by the feature's address, so the features must stay in place as long as this object is used.
    if (feature.shape.VertexCount() <= kFewVertices || box.Contains(feature.bounds)) return feature.shape;
    return m_longShapes.try_emplace(&feature, feature.shape).first->second.Around(box);
  }

 private:
  double m_tolerance;
  std::unordered_map<const Feature*, LongShape> m_longShapes;
};

// Where both come within the tolerance of each other's boxes.
Envelope CommonBox(const Feature& a, const Feature& b, double tolerance) {
  // Boxes that lie apart give a minimum above the maximum: 0 to 4 and 6 to 9, with no tolerance,
  // give 6 to 4.
  const Envelope one = a.bounds.Widened(tolerance), other = b.bounds.Widened(tolerance);
  return {std::max(one.xMin, other.xMin), std::max(one.yMin, other.yMin), std::min(one.xMax, other.xMax),
          std::min(one.yMax, other.yMax)};
}

// Calls `find` once with each pair of neighbours that meet where something is dirty.
void CheckPairs(Site& site, Verdict* verdict, Shapes (*find)(const Feature& a, const Feature& b, NearShapes& shapes)) {
  const Side own = OwnSide(verdict->rule), other = OtherSide(verdict->rule);
  const Layer &ownLayer = site.Around(own, site.Bounds()), &otherLayer = site.Around(other, site.Bounds());
  NearShapes shapes(site.Tolerance());
  const auto has = [](const Layer& layer, const Feature& feature) {
    // Needs the features of a layer in ascending order of their ids.
    return std::ranges::binary_search(layer.features, feature.id, {}, &Feature::id);
  };
  const auto check = [&](const Feature& origin, const Feature& destination) {
    // Within one class a pair may fit the rule either way round.
    const bool isMirrored = own.classId == other.classId && origin.id >= destination.id && has(ownLayer, destination) &&
                            has(otherLayer, origin);
    // With features 3 and 8 in both layers, the pair 3 and 8 is checked, while 8 with 3 is
    // skipped, and so is 3 with itself. If 3 is in the other layer only, 8 with 3 is the one way
    // the pair comes up, and it is checked.
    if (isMirrored || !site.HasDirtyNear(CommonBox(origin, destination, site.Tolerance()))) return;
    CheckDeadline();
    for (Shape& shape : find(origin, destination, shapes)) {
      // Two features may meet in several places. What lies clear of the dirty areas is left out,
      // so a missing fault does not mean that the pair is in order.
      if (site.IsDirty(shape)) verdict->faults.push_back({std::move(shape), origin.id, destination.id});
    }
  };
  for (const Feature& origin : ownLayer.features) {
    // Spares the search for neighbours of features that have nothing dirty near them.
    if (!site.HasDirtyNear(origin.bounds)) continue;
    for (const Feature* near : otherLayer.Near(origin.bounds, site.Tolerance())) check(origin, *near);
  }
}

// Features overlap only on the same floor. The boxes must share more than the tolerance both ways,
// which turns away neighbours that merely touch: 0 to 10 and 10 to 20 share a width of 0.
Shapes Overlaps(const Feature& a, const Feature& b, NearShapes& shapes) {
  const Envelope common = CommonBox(a, b, 0);
  const bool boxesOverlap = std::min(common.Width(), common.Height()) > TolerancesOf(a.shape.reference).xy;
  return a.floor == b.floor && boxesOverlap ? PiecesInside(shapes.Of(a, b), shapes.Of(b, a)) : Shapes();
}

Shapes CrossingsAndOverlaps(const Feature& a, const Feature& b, NearShapes& shapes) {
  const Shape one = shapes.Of(a, b), other = shapes.Of(b, a);
  // Shared stretches become lines and crossings become points, so the faults of one pair may end
  // up in two error classes.
  Shapes faults = StretchesAlong(one, other);
  for (const Vertex& crossing : Crossings(one, other)) faults.push_back(PointAt(crossing, a));
  return faults;
}

void CheckNoOverlap(Site& site, Verdict* verdict) { CheckPairs(site, verdict, Overlaps); }

void CheckNoCrossing(Site& site, Verdict* verdict) {
  CheckEach(site, verdict, [&](const Feature& line) {
    // A single straight edge cannot meet itself. CheckEach has recorded the line as judged all the
    // same.
    if (line.shape.VertexCount() <= 2) return Shapes();
    Linework linework(site.Tolerance());
    linework.Add(line.shape);
    Shapes faults = linework.Repeats(line.shape);
    for (const Vertex& crossing : linework.OwnCrossings(line.shape)) faults.push_back(PointAt(crossing, line));
    return faults;
  });
  // Adds to the faults above. Those have no destination and these do, and by that DeleteMended
  // tells which of them the recorded origins speak for.
  CheckPairs(site, verdict, CrossingsAndOverlaps);
}

// Whether a straight way leads from where the piece meets the window's frame to the outside, past every row.
bool IsOutside(const Site& site, int32_t classId, const Shape& piece, const Envelope& inner) {
  for (size_t i = 0; i < piece.VertexCount(); ++i) {
    const Vertex at = piece.VertexAt(i), next = piece.VertexAt((i + 1) % piece.VertexCount());
    const double x = at.x / 2 + next.x / 2, y = at.y / 2 + next.y / 2;
    // From the middle of an edge outside `inner`, the box runs outwards. With inner.xMin at 0 and
    // the middle at -1, 50, it reaches from -1e15 to -1 at the height of 50 and has no breadth.
    // Beyond a corner it opens both ways. A middle that lies within `inner` gives a mere point,
    // which the test below passes over.
    const Envelope way{x < inner.xMin ? -kFarAway : x, y < inner.yMin ? -kFarAway : y, x > inner.xMax ? kFarAway : x,
                       y > inner.yMax ? kFarAway : y};
    if (way.Width() + way.Height() > 0 && !site.HasAnyIn(classId, way)) return true;
  }
  return false;
}

// A gap may be much larger than the edit that made it: the window grows until each piece is closed or proves open.
void CheckNoGaps(Site& site, Verdict* verdict) {
  const Side side = OwnSide(verdict->rule);
  for (Envelope window = site.Bounds().Widened(Site::kMargin / 2 * site.Tolerance());;
       window.Expand(kWindowGrowth, kWindowGrowth, true)) {
    // A piece within this smaller box keeps clear of the window's frame, so it ends by itself. One
    // that reaches the frame may go on behind it.
    const Envelope inner = window.Widened(-2 * site.Tolerance());
    bool isSettled = true;
    // Pieces cut off by the last window have another shape in this one, so each round starts
    // afresh.
    verdict->faults.clear();
    for (Shape& piece : UncoveredIn(window, ShapesOf(site.Around(side, window).Near(window, site.Tolerance())))) {
      const bool isClosed = inner.Contains(piece.Bounds());
      // After one unsettled piece the window will grow and these faults will be dropped, so the
      // rest is skipped. Pieces without anything dirty do not make it grow.
      if (!isSettled || !site.IsDirty(piece)) continue;
      isSettled = isClosed || IsOutside(site, side.classId, piece, inner);
      // A piece that proves open is settled too, but is no fault. The fault names no feature, as a
      // gap belongs to none.
      if (isClosed) verdict->faults.push_back({std::move(piece)});
    }
    if (isSettled) return;
  }
}

void CheckCoveredBy(Site& site, Verdict* verdict) {
  const Layer& layer = Neighbours(site, verdict->rule);
  NearShapes shapes(site.Tolerance());
  CheckEach(site, verdict, [&](const Feature& polygon) {
    Shapes covers;
    for (const Feature* cover : layer.Near(polygon.bounds, 0)) covers.push_back(shapes.Of(*cover, polygon));
    // The pointers are taken only now that `covers` is full, since adding to it could move the
    // shapes. All covers go in together, so several may cover the polygon between them.
    return PiecesOutside(polygon.shape, PointersTo(covers));
  });
}

// The shapes go in by the order of the layer, because CheckNoDangles uses the shape number of a
// touch as an index into the layer's features.
Linework LineworkOf(const Layer& layer, double tolerance) {
  Linework linework(tolerance);
  for (const Feature& feature : layer.features) linework.Add(feature.shape);
  return linework;
}

void CheckBoundaryCoveredBy(Site& site, Verdict* verdict) {
  const Linework lines = LineworkOf(Neighbours(site, verdict->rule), site.Tolerance());
  CheckEach(site, verdict, [&](const Feature& polygon) { return lines.Uncovered(polygon.shape); });
}

void CheckNoDangles(Site& site, Verdict* verdict) {
  const Layer& layer = Neighbours(site, verdict->rule);
  // The rule is about one table, so the linework holds the line itself too, and its ends touch at
  // least their own line.
  const Linework lines = LineworkOf(layer, site.Tolerance());
  CheckEach(site, verdict, [&](const Feature& line) {
    Shapes dangles;
    for (size_t part = 0; part < line.shape.PartCount(); ++part) {
      const Shape path = line.shape.PartAt(part);
      const std::vector<Vertex> ends = EndsOf(path);
      // A path without two ends, such as a closed one, has none that could dangle.
      for (size_t end = 0; ends.size() == 2 && end < 2; ++end) {
        const double along = end == 0 ? 0 : Length(path);
        const auto isElsewhere = [&](const Linework::Touch& touch) {
          // Another line or another part will do, and so will the same part well away from this
          // end. On a path 12 long whose last end is tested, a touch at 12 is the end itself and
          // does not count; one at 5 means that the path ends on its own middle, and does.
          return layer.features[touch.shape].id != line.id || touch.part != part ||
                 std::abs(touch.along - along) > 2 * site.Tolerance();
        };
        if (std::ranges::none_of(lines.Near(ends[end]), isElsewhere)) dangles.push_back(PointAt(ends[end], line));
      }
    }
    return dangles;
  });
}

// Of a line its ends.
std::vector<Vertex> PlacesOf(const Shape& shape) {
  if (shape.type == GeometryType::Polyline) return EndsOf(shape);
  return shape.IsEmpty() ? std::vector<Vertex>() : std::vector{shape.VertexAt(0)};
}

// Line ends on points, or points on line ends.
void CheckPlacesMeet(Site& site, Verdict* verdict) {
  // EndsCoveredBy and OnEndsOf are the same question with the sides exchanged, as PlacesOf gives
  // the places of either type.
  PlaceIndex others(site.Tolerance());
  for (const Feature& other : Neighbours(site, verdict->rule).features) {
    for (const Vertex& place : PlacesOf(other.shape)) others.Add(place);
  }
  CheckEach(site, verdict, [&](const Feature& feature) {
    Shapes lonely;
    for (const Vertex& place : PlacesOf(feature.shape)) {
      // The parts of a line may end together.
      const auto isHere = [&](const Shape& point) { return Distance(point.VertexAt(0), place) <= site.Tolerance(); };
      // `lonely` is both the result and the list of places already reported, so two parts that end
      // together give one fault.
      if (!others.Nearest(place) && std::ranges::none_of(lonely, isHere)) lonely.push_back(PointAt(place, feature));
    }
    return lonely;
  });
}

// One by one: a type is called Envelope too.
using GeometryType::None, GeometryType::Point, GeometryType::Polygon, GeometryType::Polyline;

// None as the second type means a rule about one table, and CheckTopologyRule holds callers to
// that. NoOverlapWith can share the check of NoOverlap, since OtherSide supplies the second class
// in either case.
constexpr RuleKind kRuleKinds[] = {
    {TopologyRuleKind::NoOverlap, "NoOverlap", Polygon, None, CheckNoOverlap},
    {TopologyRuleKind::NoGaps, "NoGaps", Polygon, None, CheckNoGaps},
    {TopologyRuleKind::NoOverlapWith, "NoOverlapWith", Polygon, Polygon, CheckNoOverlap},
    {TopologyRuleKind::CoveredBy, "CoveredBy", Polygon, Polygon, CheckCoveredBy},
    {TopologyRuleKind::BoundaryCoveredBy, "BoundaryCoveredBy", Polygon, Polyline, CheckBoundaryCoveredBy},
    {TopologyRuleKind::NoDangles, "NoDangles", Polyline, None, CheckNoDangles},
    {TopologyRuleKind::NoCrossing, "NoCrossing", Polyline, None, CheckNoCrossing},
    {TopologyRuleKind::EndsCoveredBy, "EndsCoveredBy", Polyline, Point, CheckPlacesMeet},
    {TopologyRuleKind::OnEndsOf, "OnEndsOf", Point, Polyline, CheckPlacesMeet},
};

}  // namespace

std::span<const RuleKind> RuleKinds() { return kRuleKinds; }

Verdict Check(const TopologyRule& rule, Site& site) {
  const auto kind = std::ranges::find(kRuleKinds, rule.kind, &RuleKind::kind);
  if (kind == std::end(kRuleKinds)) Fail(E_FAIL, "The topology has a rule of an unknown kind.");
  Verdict verdict{.rule = rule};
  kind->check(site, &verdict);
  // A gap can reach far past the dirty areas. WriteErrors builds its window from these bounds, and
  // without the faults in them it could miss an older row of the same error and write it twice.
  for (const Fault& fault : verdict.faults) verdict.bounds.Union(fault.shape.Bounds());
  return verdict;
}

// Gives the rule's own class when there is no other, so that the id of the second feature is
// stored with the class it belongs to.
int32_t DestinationClassOf(const TopologyRule& rule) { return OtherSide(rule).classId; }

}  // namespace kelvo::validation
