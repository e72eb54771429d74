#include "networks/parcels/sweep.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "geometry/overlay.h"
#include "networks/parcels/survey_plane.h"

namespace kelvo::parcels {
namespace {

// What is straight in degrees is bent in the plane. Over this length, some 20 m, it strays by 0.01 mm.
constexpr double kLongestEdgeInDegrees = 0.0002;

Vertex Between(const Vertex& a, const Vertex& b, double share) {
  return {std::lerp(a.x, b.x, share), std::lerp(a.y, b.y, share), std::lerp(a.z, b.z, share),
          std::lerp(a.m, b.m, share)};
}

}  // namespace

Sweep::Sweep(const Shape& polygon, double angle, bool fromLeft)
    : m_reference(polygon.reference), m_cosine(std::cos(angle)), m_sine(std::sin(angle)), m_side(fromLeft ? 1 : -1) {
  if (m_reference && m_reference->Kind() == ReferenceKind::Geographic) {
    m_toPlane = Projector::Create(m_reference, LocalPlaneAt(polygon.Bounds().Center(), m_reference));
    m_tolerance = TolerancesOf(m_reference).xy * kMetresOfDegree;
  } else {
    m_origin = polygon.Bounds().Center();
    if (m_reference) m_metresOfUnit = m_reference->LinearUnit().factor;
    m_tolerance = TolerancesOf(m_reference).xy * m_metresOfUnit;
  }
  m_rings = RingsOf(polygon);
  const auto [first, last] = std::ranges::minmax(m_rings.at(0), {}, &Corner::offset);
  m_start = first.offset;
  m_extent = last.offset - first.offset;
}

std::vector<Sweep::Corner> Sweep::CornersOf(const Shape& shape) const {
  Shape flat = shape;
  if (m_toPlane) m_toPlane->Apply(&flat);
  if (flat.VertexCount() != shape.VertexCount()) Fail(E_INVALIDARG, "The parcel has no place on the globe.");
  std::vector<Corner> corners;
  for (size_t i = 0; i < flat.VertexCount(); ++i) {
    const Vertex place = flat.VertexAt(i);
    const double x = (place.x - m_origin.x) * m_metresOfUnit, y = (place.y - m_origin.y) * m_metresOfUnit;
    corners.push_back({shape.VertexAt(i), x * m_cosine + y * m_sine, (x * m_sine - y * m_cosine) * m_side});
  }
  return corners;
}

std::vector<Sweep::Ring> Sweep::RingsOf(Shape polygon) const {
  // So that holes run against their outer ring, and their areas count off.
  Simplify(&polygon);
  Densify(&polygon, m_toPlane ? kLongestEdgeInDegrees : 0, TolerancesOf(m_reference).xyResolution);
  const std::vector<Corner> corners = CornersOf(polygon);
  std::vector<Ring> rings;
  for (size_t part = 0; part < polygon.PartCount(); ++part)
    rings.emplace_back(corners.begin() + polygon.PartBegin(part), corners.begin() + polygon.parts[part].end);
  return rings;
}

double Sweep::Perimeter() const {
  double length = 0;
  for (const Ring& ring : m_rings) {
    for (size_t i = 1; i < ring.size(); ++i)
      length += std::hypot(ring[i].along - ring[i - 1].along, ring[i].offset - ring[i - 1].offset);
  }
  return length;
}

// Each edge adds the trapezium between it and the axis of the offsets. The line itself would add none, so it is enough
// to end the edges there.
double Sweep::AreaBefore(const std::vector<Ring>& rings, double offset) {
  double area = 0;
  for (const Ring& ring : rings) {
    for (size_t i = 1; i < ring.size(); ++i) {
      const Corner &a = ring[i - 1], &b = ring[i];
      const double from = std::min(a.offset, offset), to = std::min(b.offset, offset);
      if (from == to) continue;
      area += (to - from) * std::lerp(a.along, b.along, ((from + to) / 2 - a.offset) / (b.offset - a.offset));
    }
  }
  return std::abs(area);
}

double Sweep::AreaBefore(double offset) const { return AreaBefore(m_rings, m_start + offset); }

double Sweep::OffsetOfArea(double area) const {
  double low = 0, high = m_extent;
  for (double middle = high / 2; low < middle && middle < high; middle = std::midpoint(low, high))
    (AreaBefore(middle) < area ? low : high) = middle;
  return high;
}

// In the direction of the line, which lies inside between the first and the second, the third and the fourth, and so
// on.
std::vector<Sweep::Corner> Sweep::CrossingsAt(double offset, bool touchingCountsAsBefore) const {
  const auto beyond = [&](const Corner& corner) {
    const double distance = corner.offset - m_start - offset;
    return std::abs(distance) < m_tolerance ? 0 : distance;
  };
  const auto isBefore = [&](double distance) { return distance == 0 ? touchingCountsAsBefore : distance < 0; };
  std::vector<Corner> crossings;
  for (const Ring& ring : m_rings) {
    for (size_t i = 1; i < ring.size(); ++i) {
      const Corner &a = ring[i - 1], &b = ring[i];
      if (isBefore(beyond(a)) == isBefore(beyond(b))) continue;
      const double share = beyond(a) / (beyond(a) - beyond(b));
      crossings.push_back({Between(a.place, b.place, share), std::lerp(a.along, b.along, share)});
    }
  }
  std::ranges::sort(crossings, {}, &Corner::along);
  return crossings;
}

// Where the line runs along an edge, it is inside when moved a hair to one side, but not to the other.
std::vector<Sweep::Stretch> Sweep::StretchesAt(double offset) const {
  const std::vector<Corner> ahead = CrossingsAt(offset, true), behind = CrossingsAt(offset, false);
  std::vector<Stretch> stretches;
  for (size_t i = 0, k = 0; i < ahead.size() && k < behind.size();) {
    const Corner& from = std::ranges::max(ahead[i], behind[k], {}, &Corner::along);
    const Corner& to = std::ranges::min(ahead[i + 1], behind[k + 1], {}, &Corner::along);
    if (to.along - from.along > m_tolerance) stretches.push_back({from.place, to.place, to.along - from.along});
    (&to == &ahead[i + 1] ? i : k) += 2;
  }
  return stretches;
}

double Sweep::OffsetOf(const Vertex& place) const {
  return CornersOf(PointShape(place, m_reference)).front().offset - m_start;
}

double Sweep::AreaOf(const Shape& piece) const {
  return AreaBefore(RingsOf(piece), std::numeric_limits<double>::infinity());
}

}  // namespace kelvo::parcels
