#pragma once

#include <algorithm>
#include <functional>
#include <optional>

#include "geometry/shape.h"

// The arithmetic of circular arcs.
namespace kelvo::geo {

// The circle of a segment. Angles are radians; sweeps count from `start` and are negative when clockwise.
struct Arc {
  double x, y, radius;
  double start, sweep, middleSweep;

  // How far round, in the arc's direction, the ray to that place lies: above 1 it misses the arc.
  double FractionOf(double px, double py) const;
};

// None for a straight segment, and for an arc so flat that doubles cannot tell it from one.
std::optional<Arc> ArcOf(const Segment& segment);

inline bool SamePlace(const Vertex& a, const Vertex& b) { return a.x == b.x && a.y == b.y; }
double Separation(const Vertex& a, const Vertex& b);
// With z and m.
Vertex Between(const Vertex& a, const Vertex& b, double fraction);
Vertex PointOn(const Segment& segment, double fraction);
// The fraction of the segment at which it comes nearest.
double NearestFraction(const Segment& segment, const Vertex& point);
double DistanceTo(const Segment& segment, const Vertex& point);
// The direction of travel at that fraction, in radians.
double Heading(const Segment& segment, double fraction);

// Calls `visit` with each segment between the vertices from `i` to before `end`, which belong to one part.
template <class Visit>
void ForEachSegmentBetween(const Shape& shape, size_t i, size_t end, Visit&& visit) {
  auto arc = std::upper_bound(shape.arcs.begin(), shape.arcs.end(), i);
  while (i + 1 < end) {
    if (arc != shape.arcs.end() && *arc == i + 1) {
      visit(Segment{shape.VertexAt(i), shape.VertexAt(i + 2), shape.VertexAt(i + 1), kArcSegment});
      i += 2;
      ++arc;
    } else {
      visit(Segment{shape.VertexAt(i), shape.VertexAt(i + 1), {}, kStraightSegment});
      ++i;
    }
  }
}

template <class Visit>
void ForEachSegment(const Shape& shape, size_t part, Visit&& visit) {
  ForEachSegmentBetween(shape, shape.PartBegin(part), shape.parts[part].end, visit);
}

// Its start is the shape's last vertex.
inline void AddSegment(const Segment& segment, Shape* shape) {
  segment.kind == kArcSegment ? shape->AddArc(segment.middle, segment.to) : shape->AddVertex(segment.to);
}

// Positive when counter-clockwise.
double SignedArea(const Shape& shape, size_t part);

// How far a chord may lie from its arc.
inline double ChordDeviation(ISpatialReference* reference) { return TolerancesOf(reference).xy / 2; }

// Densify into the memory of another shape, whose reference is left alone. `segmentEnds`, when given, receives the
// index in `out` at which each segment of `shape` ends.
void ToChords(const Shape& shape, double maxLength, double maxDeviation, Shape* out,
              std::vector<uint32_t>* segmentEnds = nullptr);

// How often each of so many curves of one shape may be halved.
int HalvingsFor(size_t curves);
// Appends circular arcs that follow curve(0..1), whose start is the shape's last vertex.
void FitArcs(const std::function<Vertex(double)>& curve, double deviation, int halvings, Shape* shape);

}  // namespace kelvo::geo
