/*
 * Thins the vertices of a shape in place, either by distance from a simplified line or by dropping
 * repeats in x and y. Both operations fill one flag per vertex in m_kept and then call Compact,
 * which asks Survives whether a part still stands and moves what remains forward within the
 * shape's own arrays. The flags and the stack of spans are members, so one object must not serve
 * two threads at once.
 */
#include "geometry/detail/thinning.h"

#include <algorithm>

namespace kelvo::geo {
namespace {

// The clamp measures to the segment, not to the endless line through it: from (0,0) to (10,0), the
// point (13,4) has fraction 1.3, taken as 1, and gives 9 + 16 = 25. Where both ends coincide, as
// in a closed ring, it is the distance to that place.
double SquaredDistance(const double* point, const double* from, const double* to) {
  const double dx = to[0] - from[0], dy = to[1] - from[1], px = point[0] - from[0], py = point[1] - from[1];
  const double length = dx * dx + dy * dy;
  const double fraction = length > 0 ? std::clamp((px * dx + py * dy) / length, 0.0, 1.0) : 0;
  const double x = px - fraction * dx, y = py - fraction * dy;
  return x * x + y * y;
}

}  // namespace

void Thinner::Generalise(Shape* shape, double offset) {
  if (shape->type != GeometryType::Polyline && shape->type != GeometryType::Polygon) return;
  m_kept.assign(shape->VertexCount(), false);
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    const size_t begin = shape->PartBegin(part), end = shape->parts[part].end;
    if (begin < end) MarkFarVertices(*shape, begin, end - 1, offset);
  }
  Compact(shape);
}

void Thinner::DropRepeats(Shape* shape) {
  // The upright faces of a multipatch repeat their places on purpose.
  if (shape->type == GeometryType::MultiPatch || shape->VertexCount() < 2) return;
  m_kept.assign(shape->VertexCount(), true);
  const size_t stride = shape->Stride();
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    for (size_t i = shape->PartBegin(part) + 1; i < shape->parts[part].end; ++i) {
      const double *position = &shape->ordinates[i * stride], *before = position - stride;
      m_kept[i] = position[0] != before[0] || position[1] != before[1];
    }
  }
  // Has to run before Compact, while arcs still count in old vertices. The start of an arc needs
  // no check: if it goes as a repeat, an equal vertex before it stays.
  std::erase_if(shape->arcs, [this](size_t middle) { return !m_kept[middle] || !m_kept[middle + 1]; });
  Compact(shape);
}

void Thinner::MarkFarVertices(const Shape& shape, size_t first, size_t last, double offset) {
  const auto position = [ordinates = shape.ordinates.data(), stride = shape.Stride()](size_t i) {
    return ordinates + i * stride;
  };
  m_kept[first] = m_kept[last] = true;
  m_pending.assign(1, {first, last});
  while (!m_pending.empty()) {
    const auto [from, to] = m_pending.back();
    m_pending.pop_back();
    size_t farthest = from;
    // The farthest still being `from` means that nothing exceeded the offset, so a vertex exactly
    // at the offset is dropped.
    double largest = offset * offset;
    for (size_t i = from + 1; i < to; ++i) {
      const double distance = SquaredDistance(position(i), position(from), position(to));
      // Of equal ones that nearest the middle: a long zigzag would otherwise take quadratic time.
      if (distance > largest || (distance == largest && farthest != from && 2 * i <= from + to)) {
        largest = distance;
        farthest = i;
      }
    }
    if (farthest == from) continue;
    m_kept[farthest] = true;
    m_pending.emplace_back(from, farthest);
    m_pending.emplace_back(farthest, to);
  }
}

// A ring needs 4 kept vertices, its closing one included, or an arc, which encloses an area with
// fewer. A line left with 2 needs ends that differ.
bool Thinner::Survives(const Shape& shape, size_t begin, size_t end) const {
  const auto kept = std::count(m_kept.begin() + begin, m_kept.begin() + end, true);
  if (shape.type == GeometryType::Polygon) {
    const auto arc = std::lower_bound(shape.arcs.begin(), shape.arcs.end(), begin);
    return kept >= 4 || (arc != shape.arcs.end() && *arc < end);
  }
  if (shape.type != GeometryType::Polyline || kept > 2) return true;
  const Vertex first = shape.VertexAt(begin), last = shape.VertexAt(end - 1);
  return kept == 2 && (first.x != last.x || first.y != last.y);
}

void Thinner::Compact(Shape* shape) {
  if (shape->IsEmpty()) return;
  // Flags enough vertices to save a first part that would collapse. A ring of 10 gets 3, 6 and 9
  // beside its first.
  if (const size_t end = shape->parts[0].end; end > 0 && !Survives(*shape, 0, end)) {
    m_kept[end - 1] = true;
    if (shape->type == GeometryType::Polygon) m_kept[(end - 1) / 3] = m_kept[2 * (end - 1) / 3] = true;
  }

  const size_t stride = shape->Stride();
  double* ordinates = shape->ordinates.data();
  // The place to write never passes the one being read, so no vertex is overwritten before its
  // turn.
  uint32_t vertices = 0;
  size_t parts = 0, arcs = 0, nextArc = 0, begin = 0;
  bool outerRingStays = true;
  for (size_t index = 0; index < shape->PartCount(); ++index) {
    const Part part = shape->parts[index];
    // A hole goes with its outer ring, even if it would survive alone.
    const bool stays = index == 0 || (begin < part.end && Survives(*shape, begin, part.end) &&
                                      (part.kind != PartKind::hole || outerRingStays));
    if (part.kind == PartKind::outerRing) outerRingStays = stays;
    for (size_t i = begin; i < part.end; ++i) {
      const bool isMiddle = nextArc < shape->arcs.size() && shape->arcs[nextArc] == i;
      // Also moves on in parts that go; otherwise the arcs of later parts would never match. Needs
      // ascending arcs.
      nextArc += isMiddle;
      if (!stays || !m_kept[i]) continue;
      if (isMiddle) shape->arcs[arcs++] = vertices;
      if (vertices != i) std::copy_n(ordinates + i * stride, stride, ordinates + vertices * stride);
      ++vertices;
    }
    if (stays) shape->parts[parts++] = {vertices, part.kind};
    begin = part.end;
  }
  shape->ordinates.resize(vertices * stride);
  shape->parts.resize(parts);
  shape->arcs.resize(arcs);
}

}  // namespace kelvo::geo
