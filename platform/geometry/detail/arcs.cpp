/*
 * Measures segments, straight or circular through three vertices, and converts between arcs and
 * chords both ways. ArcOf is the base: it works out the circle anew from the three vertices at
 * each call, and where it returns nothing the segment is measured as the line between its ends.
 * ToChords walks the shape twice, first to count the vertices it would add, then to write them,
 * thinned if they are too many. FitArcs halves a curve until arcs lie close enough.
 */
#include "geometry/detail/arcs.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kelvo::geo {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;
// A few bytes can describe an arc of any size: beyond these counts chords get coarser than was asked.
constexpr double kMaxChordsOfArc = 10'000;
constexpr double kMaxAddedVertices = 200'000;
constexpr size_t kMaxFittedArcs = 50'000;
constexpr int kMaxHalvings = 10;

// From `start` to `angle` in the direction of `sign`, less than a full turn.
double SweepTo(double start, double angle, double sign) {
  // fmod keeps the sign of its first operand, so a negative remainder is lifted by a turn: from 3
  // pi / 2 to 0 counter-clockwise gives -3 pi / 2, hence pi / 2.
  double sweep = std::fmod(sign * (angle - start), kTurn);
  if (sweep < 0) sweep += kTurn;
  return sign * sweep;
}

Vertex PointOnArc(const Segment& segment, const Arc& arc, double fraction) {
  // The middle vertex need not lie halfway, so z and m run in two stretches that meet at it: with
  // the middle at 0.25, fraction 0.625 is halfway from there to the end. ArcOf rules out an empty
  // stretch, which would divide by zero.
  const double middle = arc.middleSweep / arc.sweep;
  Vertex point = fraction < middle ? Between(segment.from, segment.middle, fraction / middle)
                                   : Between(segment.middle, segment.to, (fraction - middle) / (1 - middle));
  point.x = arc.x + arc.radius * std::cos(arc.start + fraction * arc.sweep);
  point.y = arc.y + arc.radius * std::sin(arc.start + fraction * arc.sweep);
  return point;
}

double ChordsWanted(const Segment& segment, double maxLength, double maxDeviation) {
  double chords = maxLength > 0 ? segment.Length() / maxLength : 1;
  if (const auto arc = ArcOf(segment); arc && maxDeviation > 0) {
    // A chord over the angle `step` strays from its arc by 2r sin²(step / 4), solved here for the
    // step. Radius 100 and deviation 0.02 give about 0.04, some 157 chords for a full circle. The
    // bound 0.5 stops the step at half a turn.
    const double step = 4 * std::asin(std::sqrt(std::min(maxDeviation / arc->radius / 2, 0.5)));
    chords = std::max(chords, std::min(std::abs(arc->sweep) / step, kMaxChordsOfArc));
  }
  // Written so that NaN ends at the cap too, because AddChords converts the number to int.
  return chords < kMaxAddedVertices ? chords : kMaxAddedVertices;
}

void AddChords(const Segment& segment, double wanted, Shape* out) {
  const auto arc = ArcOf(segment);
  // No chord spans more than a quarter, so that a ring of arcs stays a ring.
  const double least = arc ? std::max(2.0, std::abs(arc->sweep) / (kTurn / 4)) : 1;
  // The 1e-9 keeps rounding noise from costing a chord: 3.0000000001 stays 3.
  const int count = static_cast<int>(std::ceil(std::max(wanted, least) - 1e-9));
  if (segment.kind == kArcSegment && !arc && count == 1) out->AddVertex(segment.middle);
  for (int i = 1; i < count; ++i) {
    const double fraction = static_cast<double>(i) / count;
    out->AddVertex(arc ? PointOnArc(segment, *arc, fraction) : Between(segment.from, segment.to, fraction));
  }
  out->AddVertex(segment.to);
}

struct ArcFitter {
  const std::function<Vertex(double)>& curve;
  double deviation;
  Shape* shape;

  bool Fits(const Segment& segment, double begin, double end) const {
    // ArcOf would read equal ends as a full circle, whatever the curve does between them.
    if (SamePlace(segment.from, segment.to)) return false;
    for (const double fraction : {0.1, 0.25, 0.75, 0.9}) {
      if (DistanceTo(segment, curve(begin + fraction * (end - begin))) > deviation) return false;
    }
    return true;
  }

  void Add(const Vertex& from, const Vertex& to, double begin, double end, int halvings) const {
    const double half = (begin + end) / 2;
    const Segment segment{from, to, curve(half), kArcSegment};
    if (halvings > 0 && !Fits(segment, begin, end)) {
      // The first half goes first because vertices are appended in the curve's order. With no
      // halvings left a piece is taken unchecked, which limits the result to 2^halvings pieces.
      Add(from, segment.middle, begin, half, halvings - 1);
      Add(segment.middle, to, half, end, halvings - 1);
    } else if (ArcOf(segment)) {
      shape->AddArc(segment.middle, to);
    } else {
      shape->AddVertex(to);
    }
  }
};

}  // namespace

double Arc::FractionOf(double px, double py) const {
  return SweepTo(start, std::atan2(py - y, px - x), sweep < 0 ? -1 : 1) / sweep;
}

std::optional<Arc> ArcOf(const Segment& segment) {
  if (segment.kind != kArcSegment) return std::nullopt;
  const Vertex& from = segment.from;
  const double mx = segment.middle.x - from.x, my = segment.middle.y - from.y;
  const double tx = segment.to.x - from.x, ty = segment.to.y - from.y;
  const double toMiddle = mx * mx + my * my, toEnd = tx * tx + ty * ty;
  // Equal ends mean a full counter-clockwise circle with the middle vertex opposite the start: (0,
  // 0) and (0, 2) give centre (0, 1) and radius 1.
  if (toEnd == 0) {
    if (toMiddle == 0 || !std::isfinite(toMiddle)) return std::nullopt;
    return Arc{from.x + mx / 2, from.y + my / 2, std::sqrt(toMiddle) / 2, std::atan2(-my, -mx), kTurn, kTurn / 2};
  }
  const double cross = mx * ty - my * tx;
  // Compares the sine of the angle at the first vertex; the negated form turns away NaN as well.
  if (!(std::abs(cross) > 1e-8 * std::sqrt(toMiddle * toEnd))) return std::nullopt;
  // The centre relative to the first vertex. From (0, 0) over (1, 1) to (2, 0), cross is -2, the
  // centre (1, 0) and the sweep -pi, clockwise.
  const double cx = (ty * toMiddle - my * toEnd) / (2 * cross), cy = (mx * toEnd - tx * toMiddle) / (2 * cross);
  const double sign = cross > 0 ? 1 : -1, start = std::atan2(-cy, -cx);
  const Arc arc{from.x + cx,
                from.y + cy,
                std::hypot(cx, cy),
                start,
                SweepTo(start, std::atan2(ty - cy, tx - cx), sign),
                SweepTo(start, std::atan2(my - cy, mx - cx), sign)};
  const double middle = arc.middleSweep / arc.sweep;
  // Rounding can put the middle on or beyond an end, and PointOnArc divides by both stretches.
  if (!std::isfinite(arc.radius) || !(middle > 0 && middle < 1)) return std::nullopt;
  return arc;
}

double Separation(const Vertex& a, const Vertex& b) { return std::hypot(b.x - a.x, b.y - a.y); }

Vertex Between(const Vertex& a, const Vertex& b, double fraction) {
  if (fraction == 0) return a;
  if (fraction == 1) return b;
  const auto mix = [fraction](double from, double to) { return from + fraction * (to - from); };
  return {mix(a.x, b.x), mix(a.y, b.y), mix(a.z, b.z), mix(a.m, b.m)};
}

Vertex PointOn(const Segment& segment, double fraction) {
  const auto arc = fraction == 0 || fraction == 1 ? std::nullopt : ArcOf(segment);
  return arc ? PointOnArc(segment, *arc, fraction) : Between(segment.from, segment.to, fraction);
}

double NearestFraction(const Segment& segment, const Vertex& point) {
  if (const auto arc = ArcOf(segment)) {
    const double fraction = arc->FractionOf(point.x, point.y);
    if (fraction <= 1) return fraction;
    return Separation(segment.from, point) <= Separation(segment.to, point) ? 0 : 1;
  }
  const double dx = segment.to.x - segment.from.x, dy = segment.to.y - segment.from.y;
  const double fraction = ((point.x - segment.from.x) * dx + (point.y - segment.from.y) * dy) / (dx * dx + dy * dy);
  // A segment without length gives 0 / 0, and NaN fails the comparison, so the answer is its
  // start.
  return fraction > 0 ? std::min(fraction, 1.0) : 0;
}

double DistanceTo(const Segment& segment, const Vertex& point) {
  return Separation(PointOn(segment, NearestFraction(segment, point)), point);
}

double Heading(const Segment& segment, double fraction) {
  if (const auto arc = ArcOf(segment)) return arc->start + fraction * arc->sweep + std::copysign(kTurn / 4, arc->sweep);
  return std::atan2(segment.to.y - segment.from.y, segment.to.x - segment.from.x);
}

double SignedArea(const Shape& shape, size_t part) {
  if (shape.PartBegin(part) == shape.parts[part].end) return 0;
  // Counted from the first vertex: products of whole coordinates would lose the digits that matter.
  const Vertex origin = shape.VertexAt(shape.PartBegin(part));
  double twice = 0;
  ForEachSegment(shape, part, [&](const Segment& s) {
    // These terms measure the polygon of chords; an arc adds the sliver between itself and its
    // chord. A full circle of radius 1 has no chord area and adds 2 pi, halved to pi at the end.
    twice += (s.from.x - origin.x) * (s.to.y - origin.y) - (s.to.x - origin.x) * (s.from.y - origin.y);
    if (const auto arc = ArcOf(s)) twice += arc->radius * arc->radius * (arc->sweep - std::sin(arc->sweep));
  });
  return twice / 2;
}

void ToChords(const Shape& shape, double maxLength, double maxDeviation, Shape* out,
              std::vector<uint32_t>* segmentEnds) {
  double added = 0;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    ForEachSegment(shape, part,
                   [&](const Segment& s) { added += std::max(0.0, ChordsWanted(s, maxLength, maxDeviation) - 1); });
  }
  // If 400,000 vertices would be added, each segment gets half of its chords, though not fewer
  // than AddChords insists on.
  const double share = added > kMaxAddedVertices ? kMaxAddedVertices / added : 1;

  out->Clear();
  out->type = shape.type;
  out->hasZ = shape.hasZ;
  out->hasM = shape.hasM;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    if (shape.PartBegin(part) == shape.parts[part].end) continue;
    out->StartPart(shape.parts[part].kind);
    out->AddVertex(shape.VertexAt(shape.PartBegin(part)));
    ForEachSegment(shape, part, [&](const Segment& s) {
      AddChords(s, share * ChordsWanted(s, maxLength, maxDeviation), out);
      if (segmentEnds) segmentEnds->push_back(out->parts.back().end - 1);
    });
  }
}

int HalvingsFor(size_t curves) {
  // A curve halved n times makes up to 2^n arcs. For 100 curves, 10 and 9 halvings allow 102,400
  // and 51,200, too many, so the answer is 8.
  int halvings = kMaxHalvings;
  while (halvings > 1 && (curves << halvings) > kMaxFittedArcs) --halvings;
  return halvings;
}

void FitArcs(const std::function<Vertex(double)>& curve, double deviation, int halvings, Shape* shape) {
  // The shape needs a vertex already: the first arc starts there, and curve(0) is not asked.
  ArcFitter{curve, deviation, shape}.Add(shape->VertexAt(shape->VertexCount() - 1), curve(1), 0, 1, halvings);
}

}  // namespace kelvo::geo
