/*
 * Cuts out of a shape with many vertices a simpler one that stands for it around a given box.
 * LongShape first groups the segments of each part into stretches with boxes of their own. Around
 * then copies the segments that may meet the asked box, while Drawing replaces the rest by
 * straight lines that stay beyond one side of it. A polygon is mended at the end if those lines
 * made it invalid.
 */
#include "geometry/long_shape.h"

#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/linework.h"
#include "geometry/overlay/operation.h"

namespace kelvo {
namespace {

constexpr size_t kVerticesOfStretch = 16;

// The sides of the box beyond which all of the other lies, as bits; 0 when they meet.
unsigned SidesBeyond(const Envelope& box, const Envelope& other) {
  // Left is 1, right 2, below 4 and above 8, so a box to the upper left gives 9. Mere contact
  // counts as meeting.
  return (other.xMax < box.xMin) + 2 * (other.xMin > box.xMax) + 4 * (other.yMax < box.yMin) +
         8 * (other.yMin > box.yMax);
}

// Draws a path whose pieces beyond one side of the box are one straight line: it cannot meet the box either, and leaves
// it on the same hand.
class Drawing {
 public:
  Drawing(const Vertex& start, Shape* path) : m_path(path) { m_path->AddVertex(start); }

  // `sides` must not be 0. Pending pieces go on as one line while they share a side: 1, 9 and 8
  // share 1 for the first two, then a vertex is set and a new line begins beyond side 8.
  void Pass(unsigned sides, const Vertex& to) {
    if ((m_sides & sides) == 0) Turn();
    m_sides = m_sides ? m_sides & sides : sides;
    m_reached = to;
  }
  void Follow(const Segment& segment) {
    // The pending line has to end first, since the segment starts at the path's last vertex.
    Turn();
    geo::AddSegment(segment, m_path);
  }
  void Turn() {
    if (std::exchange(m_sides, 0)) m_path->AddVertex(m_reached);
  }

 private:
  Shape* m_path;
  unsigned m_sides = 0;
  Vertex m_reached;
};

// The straight lines may cross each other.
Shape Untangled(Shape polygon) {
  geo::Geom geometry = geo::ToGeos(polygon);
  if (geo::IsTrue(GEOSisValid_r(geo::Geos(), geometry.get()))) return polygon;
  const geo::Geom mended = geo::Mended(std::move(geometry), false);
  return geo::Operation({&polygon}).Restore(geo::FromGeos(mended.get(), polygon.type));
}

}  // namespace

LongShape::LongShape(const Shape& whole) : m_whole(whole), m_paths(whole.PartCount()) {
  for (size_t part = 0; part < whole.PartCount(); ++part) {
    std::vector<Stretch>& stretches = m_paths[part].stretches;
    size_t reached = whole.PartBegin(part);
    geo::ForEachSegment(whole, part, [&](const Segment& segment) {
      // A stretch ends at the first segment end 16 or more vertices on, so an arc is not split; 40
      // straight segments give 0 to 16, 16 to 32 and 32 to 40. Neighbouring stretches share a
      // vertex.
      if (stretches.empty() || reached - stretches.back().from >= kVerticesOfStretch) stretches.push_back({reached});
      reached += segment.kind == kArcSegment ? 2 : 1;
      stretches.back().to = reached;
      stretches.back().box.Union(BoxOf(segment));
    });
    for (const Stretch& stretch : stretches) m_paths[part].box.Union(stretch.box);
  }
}

Shape LongShape::Around(const Envelope& box) const {
  Shape near = m_whole.EmptyCopy();
  bool outerRingIsNear = true;
  for (size_t part = 0; part < m_paths.size(); ++part) {
    const PartKind kind = m_whole.parts[part].kind;
    const bool isNear = m_paths[part].box.Intersects(box);
    // Holes follow their outer ring, so they are left out along with it.
    if (kind != PartKind::hole) outerRingIsNear = isNear;
    if (!isNear || !outerRingIsNear) continue;
    near.StartPart(kind);
    Drawing drawing(m_whole.VertexAt(m_whole.PartBegin(part)), &near);
    for (const Stretch& stretch : m_paths[part].stretches) {
      if (const unsigned sides = SidesBeyond(box, stretch.box)) {
        drawing.Pass(sides, m_whole.VertexAt(stretch.to));
        continue;
      }
      geo::ForEachSegmentBetween(m_whole, stretch.from, stretch.to + 1, [&](const Segment& segment) {
        const unsigned sides = SidesBeyond(box, BoxOf(segment));
        sides ? drawing.Pass(sides, segment.to) : drawing.Follow(segment);
      });
    }
    // Sets the last pending vertex, without which a ring would stay open.
    drawing.Turn();
  }
  return near.type == GeometryType::Polygon ? Untangled(std::move(near)) : near;
}

}  // namespace kelvo
