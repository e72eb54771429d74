/*
 * Measures shapes in the plane of their coordinates and finds places on them. Lengths and
 * positions along a line come from a walk over the segments that have a length, in order through
 * all parts; areas are summed ring by ring. Square metres need a local projection, while interior
 * points and distances between shapes are left to GEOS. Where one of these throws HResultError,
 * the caller gets NaN, or the plane's own area if the reference is projected.
 */
#include "geometry/measure.h"

#include <cmath>
#include <numbers>

#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/local.h"
#include "geometry/detail/structure.h"

namespace kelvo {
namespace {

using std::numbers::pi;

constexpr Vertex kNowhere{kNoOrdinate, kNoOrdinate};
// A projection that distorts areas less than this is made for surveying: its plane is what deeds state.
constexpr double kSurveyDistortion = 0.01;

// Calls `visit` with each segment that has a length.
template <class Visit>
void ForEachStretch(const Shape& shape, Visit&& visit) {
  for (size_t part = 0; geo::HasSegments(shape.type) && part < shape.PartCount(); ++part) {
    geo::ForEachSegment(shape, part, [&](const Segment& segment) {
      // PointAlong divides by the length, and a segment without one has no heading.
      if (const double length = segment.Length(); length > 0) visit(segment, length);
    });
  }
}

// A weighted mean of places, counted from an origin near them so that no digits are lost.
struct Balance {
  Vertex origin;
  double x = 0, y = 0, weight = 0;

  void Add(double dx, double dy, double share) {
    x += dx * share;
    y += dy * share;
    weight += share;
  }
  Vertex Mean() const { return {origin.x + x / weight, origin.y + y / weight}; }
  bool HasMean() const { return weight > 0 && std::isfinite(Mean().x) && std::isfinite(Mean().y); }
};

Balance BalanceOfAreas(const Shape& polygon) {
  Balance total{polygon.VertexAt(0)};
  const Vertex& origin = total.origin;
  for (size_t part = 0; geo::HasRings(polygon.type) && part < polygon.PartCount(); ++part) {
    Balance ring;
    geo::ForEachSegment(polygon, part, [&](const Segment& s) {
      const double ax = s.from.x - origin.x, ay = s.from.y - origin.y, bx = s.to.x - origin.x, by = s.to.y - origin.y;
      // Each edge forms a triangle with the origin, weighted by twice its signed area; the factor
      // cancels in the mean. For (0,0), (6,0), (0,3) only the edge between the last two has
      // weight: 18 at (2,1), so the mean is (2,1).
      ring.Add((ax + bx) / 3, (ay + by) / 3, ax * by - bx * ay);
    });
    // The kind decides, not the winding: an outer ring adds and a hole takes away, whichever way
    // it runs.
    const double sign = (ring.weight < 0) == (polygon.parts[part].kind == PartKind::hole) ? 1 : -1;
    total.x += sign * ring.x;
    total.y += sign * ring.y;
    total.weight += sign * ring.weight;
  }
  return total;
}

Balance BalanceOfLengths(const Shape& line) {
  Balance balance{line.VertexAt(0)};
  ForEachStretch(line, [&](const Segment& segment, double length) {
    const Vertex middle = geo::PointOn(segment, 0.5);
    balance.Add(middle.x - balance.origin.x, middle.y - balance.origin.y, length);
  });
  return balance;
}

Balance BalanceOfVertices(const Shape& points) {
  Balance balance{points.VertexAt(0)};
  for (size_t i = 0; i < points.VertexCount(); ++i) {
    balance.Add(points.VertexAt(i).x - balance.origin.x, points.VertexAt(i).y - balance.origin.y, 1);
  }
  return balance;
}

}  // namespace

double Area(const Shape& polygon) {
  if (polygon.type == GeometryType::Envelope) return polygon.Bounds().Width() * polygon.Bounds().Height();
  double area = 0;
  for (size_t part = 0; geo::HasRings(polygon.type) && part < polygon.PartCount(); ++part) {
    area += (polygon.parts[part].kind == PartKind::hole ? -1 : 1) * std::abs(geo::SignedArea(polygon, part));
  }
  // Holes that outweigh their outer rings would bring the sum below 0.
  return std::max(area, 0.0);
}

double AreaInSquareMetres(const Shape& polygon) {
  const double area = Area(polygon);
  if (area == 0 || !IsUsable(polygon.reference)) return area;
  const bool projected = polygon.reference->Kind() == ReferenceKind::Projected;
  const double inPlane = area * SquareOf(polygon.reference->LinearUnit()).factor;
  Shape local = polygon;
  try {
    geo::ToLocal(&local);
  } catch (const HResultError&) {
    return projected ? inPlane : kNoOrdinate;
  }
  const double onGlobe = Area(local);
  // The plane's area stands while it is within a hundredth of the globe's: 1000 against 995
  // differs by 5, under 9.95, and stays; against 980 it differs by 20, over 9.8, so 980 is
  // returned.
  return projected && std::abs(inPlane - onGlobe) <= kSurveyDistortion * onGlobe ? inPlane : onGlobe;
}

double Length(const Shape& line) {
  Shape storage;
  double total = 0;
  ForEachStretch(geo::WithoutEnvelope(line, &storage), [&](const Segment&, double length) { total += length; });
  return total;
}

double Angle(const Shape& line) {
  if (line.VertexCount() < 2) return kNoOrdinate;
  const double angle = geo::Heading({line.VertexAt(0), line.VertexAt(line.VertexCount() - 1)}, 0);
  // Both mean due west; keeping one of them holds the range.
  return angle == -pi ? pi : angle;
}

Vertex Centroid(const Shape& polygon) {
  if (polygon.IsEmpty()) return kNowhere;
  if (polygon.HasArcs()) {
    Shape chords;
    geo::ToChords(polygon, 0, geo::ChordDeviation(polygon.reference), &chords);
    return Centroid(chords);
  }
  // The first mean that exists wins: a ring without area falls back to its lengths, and points, or
  // a shape without length, to their vertices.
  for (const auto balanceOf : {BalanceOfAreas, BalanceOfLengths, BalanceOfVertices}) {
    if (const Balance balance = balanceOf(polygon); balance.HasMean()) return balance.Mean();
  }
  return polygon.VertexAt(0);
}

Vertex InteriorPoint(const Shape& polygon) {
  if (polygon.IsEmpty()) return kNowhere;
  try {
    const geo::Geom point = geo::Own(GEOSPointOnSurface_r(geo::Geos(), geo::ToGeos(polygon).get()));
    const Shape found = geo::FromGeos(point.get(), GeometryType::Multipoint);
    return (found.IsEmpty() ? polygon : found).VertexAt(0);
  } catch (const HResultError&) {
    return kNowhere;
  }
}

double Distance(const Shape& a, const Shape& b) {
  if (a.IsEmpty() || b.IsEmpty()) return kNoOrdinate;
  try {
    double distance = 0;
    return GEOSDistance_r(geo::Geos(), geo::ToGeos(a).get(), geo::ToGeos(b).get(), &distance) ? distance : kNoOrdinate;
  } catch (const HResultError&) {
    return kNoOrdinate;
  }
}

Vertex PointAlong(const Shape& line, double distance, bool ratio) {
  if (line.IsEmpty()) return kNowhere;
  if (ratio) distance *= Length(line);
  std::optional<Vertex> found;
  Segment last{line.VertexAt(0), line.VertexAt(0)};
  ForEachStretch(line, [&](const Segment& segment, double length) {
    if (found) return;
    if (distance < 0) {
      // Happens at the first segment only, since later ones are reached with a distance above 0.
      found = Offset(segment.from, geo::Heading(segment, 0), distance);
    } else if (distance <= length) {
      // With segments of 3 and 4, a distance of 5 leaves 2 for the second and lands halfway along
      // it.
      found = geo::PointOn(segment, distance / length);
    }
    distance -= length;
    last = segment;
  });
  if (found) return *found;
  // On that line a distance of 10 ends 3 beyond the end. A line without length gives its first
  // vertex.
  return last.Length() > 0 ? Offset(last.to, geo::Heading(last, 1), distance) : last.to;
}

Position Locate(const Shape& line, const Vertex& point) {
  if (line.IsEmpty()) return {};
  const Vertex first = line.VertexAt(0);
  Position best{first.x, first.y, 0, 0, geo::Separation(first, point)};
  double total = 0, bestLeft = 0;
  ForEachStretch(line, [&](const Segment& segment, double length) {
    const double fraction = geo::NearestFraction(segment, point);
    const Vertex nearest = geo::PointOn(segment, fraction);
    const double distance = geo::Separation(nearest, point), heading = geo::Heading(segment, fraction);
    // The cross product of the unit heading and the way to the point, above 0 on the left: heading
    // east, a point 2 to the north gives 2.
    const double left = std::cos(heading) * (point.y - nearest.y) - std::sin(heading) * (point.x - nearest.x);
    // Off a sharp corner two segments are equally near, and only the one that faces the point knows its side.
    const bool sameCorner = nearest.x == best.x && nearest.y == best.y;
    if (distance < best.distance) best = {nearest.x, nearest.y, total + fraction * length, 0, distance};
    // On (0,0), (10,0), (0,2) with the point (12, 0.1), both segments are nearest at (10,0). The
    // first gives 0.1, the second about -0.49; the larger size wins, so the point is on the right.
    if (sameCorner ? std::abs(left) > std::abs(bestLeft) : nearest.x == best.x && nearest.y == best.y) bestLeft = left;
    total += length;
  });
  best.ratio = total > 0 ? best.along / total : 0;
  best.rightSide = bestLeft < 0;
  return best;
}

Vertex Offset(const Vertex& from, double angle, double distance) {
  return {from.x + distance * std::cos(angle), from.y + distance * std::sin(angle), from.z, from.m};
}

double BearingToAngle(double degrees) {
  if (!std::isfinite(degrees)) Fail(E_INVALIDARG, "The bearing is not a number.");
  // fmod keeps the sign of its first operand, so 360 is added before the second one to reach [0,
  // 360). A bearing of 270 gives -180, then 180, which is pi: west.
  return std::fmod(std::fmod(90 - degrees, 360) + 360, 360) * pi / 180;
}

}  // namespace kelvo
