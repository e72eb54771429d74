/*
 * Checks that the flat arrays of a shape fit together, and edits or measures its parts. A part is
 * known by the index after its last vertex and an arc by the index of its middle vertex, so code
 * that copies or reverses vertices must renumber the arcs and keep them ascending. FindFlaw runs
 * the layout checks first, because the checks of single parts read vertices by these indexes. The
 * checks return the text of the first flaw, or null when there is none.
 */
#include "geometry/detail/structure.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"

namespace kelvo::geo {
namespace {

const char* FindOrdinateFlaw(const Shape& shape) {
  const size_t stride = shape.Stride();
  if (shape.ordinates.size() % stride != 0) return "A position of the geometry is incomplete.";
  for (size_t i = 0; i < shape.ordinates.size(); i += stride) {
    const double* position = &shape.ordinates[i];
    // x and y must be finite, while the ordinates after them may be NaN but not infinite.
    if (!std::isfinite(position[0]) || !std::isfinite(position[1]) ||
        std::any_of(position + 2, position + stride, [](double value) { return std::isinf(value); })) {
      return "A coordinate of the geometry is not a finite number.";
    }
  }
  return nullptr;
}

// One pass suffices because arcs must ascend; a smaller index than the one before is caught by
// `earliest`. The next middle lies at least two further on, as arcs may share an end: middles 1
// and 3 meet at vertex 2.
const char* FindArcFlaw(const Shape& shape) {
  constexpr const char* kFlaw = "An arc of the geometry does not lie between two vertices of its own.";
  if (shape.HasArcs() && shape.type != GeometryType::Polyline && shape.type != GeometryType::Polygon) return kFlaw;
  size_t part = 0, earliest = 0;
  for (const size_t middle : shape.arcs) {
    while (part < shape.PartCount() && shape.parts[part].end <= middle) ++part;
    if (part == shape.PartCount() || middle < earliest) return kFlaw;
    if (middle == shape.PartBegin(part) || middle + 1 == shape.parts[part].end) return kFlaw;
    earliest = middle + 2;
  }
  return nullptr;
}

const char* FindPartFlaw(const Shape& shape, size_t part) {
  const size_t begin = shape.PartBegin(part), end = shape.parts[part].end;
  const PartKind kind = shape.parts[part].kind;
  if ((kind != PartKind::path) != HasRings(shape.type) || (part == 0 && kind == PartKind::hole)) {
    return "A part of the geometry is not of a kind that fits there.";
  }
  if (shape.type == GeometryType::Point && end > 1) return "A point has one position.";
  if (shape.type == GeometryType::Polyline && end - begin < 2) return "A line needs at least two positions.";
  if (!HasRings(shape.type)) return nullptr;
  // A full circle needs just three positions: its start, the middle of the arc and the start
  // again.
  const bool circle = end - begin == 3 && std::binary_search(shape.arcs.begin(), shape.arcs.end(), begin + 1);
  if (end - begin < 4 && !circle) return "A ring needs at least four positions.";
  return SamePlace(shape.VertexAt(begin), shape.VertexAt(end - 1)) ? nullptr : "A ring must end where it begins.";
}

// An arc can reach beyond its three vertices only at the outermost points of its circle, so those
// that lie on it are included. The half circle from (1, 0) over (0, 1) to (-1, 0) adds (0, 1) but
// not (0, -1).
void IncludeBulge(const Arc& arc, Envelope* box) {
  constexpr double kDirections[][2] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
  for (const auto& [dx, dy] : kDirections) {
    const double x = arc.x + dx * arc.radius, y = arc.y + dy * arc.radius;
    if (arc.FractionOf(x, y) <= 1) box->Include(x, y);
  }
}

}  // namespace

// The order matters: whole positions first, then parts that are not empty and together cover every
// vertex, and last the arcs, whose check relies on the ends of the parts.
const char* FindLayoutFlaw(const Shape& shape) {
  if (const char* flaw = FindOrdinateFlaw(shape)) return flaw;
  constexpr const char* kMisfit = "The parts of the geometry do not fit its positions.";
  if (shape.PartBegin(shape.PartCount()) != shape.VertexCount()) return kMisfit;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    if (shape.parts[part].end <= shape.PartBegin(part)) return kMisfit;
  }
  return FindArcFlaw(shape);
}

const char* FindFlaw(const Shape& shape) {
  if (const char* flaw = FindLayoutFlaw(shape)) return flaw;
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    if (const char* flaw = FindPartFlaw(shape, part)) return flaw;
  }
  return nullptr;
}

// For an outer ring at 0 with holes at 1 and 2 this is 3, where the next polygon begins.
size_t PolygonEnd(const Shape& shape, size_t ring) {
  size_t end = ring + 1;
  while (end < shape.PartCount() && shape.parts[end].kind == PartKind::hole) ++end;
  return end;
}

// `offset` is taken before vertices are added. An arc at 7 in a part that begins at 5 becomes 12
// when `to` already has 10 vertices, and so the arcs of `to` stay ascending.
void CopyPart(const Shape& from, size_t part, PartKind kind, Shape* to) {
  const size_t begin = from.PartBegin(part), end = from.parts[part].end, offset = to->VertexCount();
  to->StartPart(kind);
  for (size_t i = begin; i < end; ++i) to->AddVertex(from.VertexAt(i));
  for (auto arc = std::upper_bound(from.arcs.begin(), from.arcs.end(), begin); arc != from.arcs.end() && *arc < end;
       ++arc) {
    to->arcs.push_back(static_cast<uint32_t>(*arc - begin + offset));
  }
}

void AddRing(const Envelope& box, Shape* polygon) {
  const Vertex corners[] = {{box.xMin, box.yMin}, {box.xMax, box.yMin}, {box.xMax, box.yMax}, {box.xMin, box.yMax}};
  polygon->StartPart(PartKind::outerRing);
  for (int i = 0; i <= 4; ++i) polygon->AddVertex(corners[i % 4]);
}

// Whole positions are swapped, so further ordinates travel with their x and y. Arc middles are
// mirrored: in a part from 5 up to but not including 10, 6 becomes 5 + 10 - 1 - 6 = 8. Mirroring
// turns their order round, hence the final reverse.
void ReversePart(Shape* shape, size_t part) {
  const size_t begin = shape->PartBegin(part), end = shape->parts[part].end, stride = shape->Stride();
  double* ordinates = shape->ordinates.data();
  for (size_t low = begin, high = end; low + 1 < high; ++low, --high) {
    std::swap_ranges(ordinates + low * stride, ordinates + (low + 1) * stride, ordinates + (high - 1) * stride);
  }
  const auto first = std::upper_bound(shape->arcs.begin(), shape->arcs.end(), begin);
  const auto last = std::lower_bound(first, shape->arcs.end(), end);
  for (auto arc = first; arc != last; ++arc) *arc = static_cast<uint32_t>(begin + end - 1 - *arc);
  std::reverse(first, last);
}

// Afterwards holes have a negative signed area and outer rings a positive one; a ring without area
// has no direction to set.
void OrientRings(Shape* polygon) {
  for (size_t part = 0; part < polygon->PartCount(); ++part) {
    if ((SignedArea(*polygon, part) < 0) != (polygon->parts[part].kind == PartKind::hole)) ReversePart(polygon, part);
  }
}

const Shape& WithoutEnvelope(const Shape& shape, Shape* storage) {
  if (shape.type != GeometryType::Envelope) return shape;
  return *storage = PolygonShape(shape.Bounds());
}

Envelope PlainBounds(const Shape& shape) {
  if (shape.IsEmpty()) return {};
  const std::vector<double>& ordinates = shape.ordinates;
  Envelope box{ordinates[0], ordinates[1], ordinates[0], ordinates[1]};
  for (size_t stride = shape.Stride(), i = stride; i < ordinates.size(); i += stride) {
    box.xMin = std::min(box.xMin, ordinates[i]);
    box.xMax = std::max(box.xMax, ordinates[i]);
    box.yMin = std::min(box.yMin, ordinates[i + 1]);
    box.yMax = std::max(box.yMax, ordinates[i + 1]);
  }
  // Where ArcOf finds no arc through the three vertices, the vertices alone count.
  for (const size_t i : shape.arcs) {
    const Segment segment{shape.VertexAt(i - 1), shape.VertexAt(i + 1), shape.VertexAt(i), kArcSegment};
    if (const auto arc = ArcOf(segment)) IncludeBulge(*arc, &box);
  }
  return box;
}

}  // namespace kelvo::geo
