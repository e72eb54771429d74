#include "networks/parcels/fitting.h"

#include <algorithm>
#include <complex>

#include "geometry/indexes.h"
#include "geometry/linework.h"
#include "geometry/overlay.h"
#include "geometry/snapping.h"
#include "networks/parcel_operations.h"

namespace kelvo::parcels {
namespace {

using Place = std::complex<double>;

// One is the rule, three are rare.
constexpr int kMostFittings = 10;
// Of a wedge between two sides where it is narrower than a strip may be.
constexpr double kTolerancesOfLongestWedge = 1000;

Place PlaceOf(const Vertex& vertex) { return {vertex.x, vertex.y}; }

// The fractions of a way between which it lies in that range.
std::pair<double, double> FractionsWithin(double from, double to, double low, double high) {
  if (from == to) return from >= low && from <= high ? std::pair(0.0, 1.0) : std::pair(1.0, 0.0);
  const auto [begin, end] = std::minmax({(low - from) / (to - from), (high - from) / (to - from)});
  return {std::max(begin, 0.0), std::min(end, 1.0)};
}

// From a side of the clipper onto one of a parcel, or off it.
struct Step {
  double fraction;
  Place from, to;
};

void AddSteps(const Segment& own, const Segment& side, double tolerance, std::vector<Step>* steps) {
  const double reach = kTolerancesOfNarrowestStrip * tolerance;
  const Place start = PlaceOf(side.from), unit = (PlaceOf(side.to) - start) / side.Length();
  const Place from = (PlaceOf(own.from) - start) / unit, to = (PlaceOf(own.to) - start) / unit;
  const auto [first, last] = FractionsWithin(from.real(), to.real(), 0, side.Length());
  const auto [approach, leave] = FractionsWithin(from.imag(), to.imag(), -reach, reach);
  const double length = (std::min(last, leave) - std::max(first, approach)) * own.Length();
  if (!(length > kTolerancesOfLongestWedge * tolerance)) return;
  const auto at = [&](double fraction, double distances) {
    const Place there = from + fraction * (to - from);
    return start + unit * Place(there.real(), distances * there.imag());
  };
  // Its far end stays clear of what is drawn onto the side.
  constexpr double kClear = 1.2;
  if (approach > first) steps->push_back({approach, at(approach, kClear), at(approach, 0)});
  if (leave < last) steps->push_back({leave, at(leave, 0), at(leave, kClear)});
}

// The straight sides of parcels, which neighbours share.
class Sides {
 public:
  explicit Sides(const std::vector<const Shape*>& parcels) {
    for (const Shape* parcel : parcels) {
      for (size_t part = 0; part < parcel->PartCount(); ++part) {
        for (const Segment& side : parcel->Segments(part)) {
          if (side.kind != kStraightSegment || side.Length() == 0) continue;
          m_sides.push_back(side);
          m_index.Add(BoxOf(side));
        }
      }
    }
  }

  // In the direction of the segment.
  std::vector<Step> StepsOf(const Segment& straight, double tolerance) const {
    const double reach = kTolerancesOfNarrowestStrip * tolerance;
    std::vector<Step> steps;
    for (const size_t i : m_index.Meeting(BoxOf(straight), reach)) AddSteps(straight, m_sides[i], tolerance, &steps);
    std::ranges::sort(steps, {}, &Step::fraction);
    const auto isSame = [&](const Step& a, const Step& b) {
      return (b.fraction - a.fraction) * straight.Length() < reach;
    };
    steps.erase(std::ranges::unique(steps, isSame).begin(), steps.end());
    return steps;
  }

 private:
  std::vector<Segment> m_sides;
  BoxIndex m_index;
};

// Where it leaves a side at so flat an angle that there is no room for two lines at the tip of the wedge between them,
// it follows the side and leaves it with a step.
Shape WithSteps(const Shape& clipper, const Sides& sides) {
  Shape stepped = clipper.EmptyCopy();
  for (size_t part = 0; part < clipper.PartCount(); ++part) {
    stepped.StartPart(clipper.parts[part].kind);
    stepped.AddVertex(clipper.VertexAt(clipper.PartBegin(part)));
    for (const Segment& own : clipper.Segments(part)) {
      if (own.kind == kArcSegment) {
        stepped.AddArc(own.middle, own.to);
        continue;
      }
      for (const Step& step : sides.StepsOf(own, TolerancesOf(clipper.reference).xy)) {
        stepped.AddVertex({step.from.real(), step.from.imag()});
        stepped.AddVertex({step.to.real(), step.to.imag()});
      }
      stepped.AddVertex(own.to);
    }
  }
  return stepped;
}

}  // namespace

// A side that was drawn to one corner may have come near another.
Shape FittedTo(const Features& parents, const Shape& clipper) {
  const Envelope near = clipper.Bounds().Widened(kTolerancesOfNarrowestStrip * TolerancesOf(clipper.reference).xy);
  std::vector<const Shape*> shapes = ShapesOf(parents);
  std::erase_if(shapes, [&](const Shape* parent) { return !parent->Bounds().Intersects(near); });
  const Sides sides(shapes);
  Shape fitted = clipper;
  shapes.push_back(&fitted);
  for (int round = 0; round < kMostFittings; ++round) {
    const Shape before = std::exchange(fitted, WithSteps(fitted, sides));
    fitted = SnapTogether(shapes, kTolerancesOfNarrowestStrip).back();
    Simplify(&fitted);
    if (StretchesOff(fitted, before).empty()) break;
  }
  return fitted;
}

}  // namespace kelvo::parcels
