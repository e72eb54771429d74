/*
 * Breaks shapes into straight chords and keeps them under a binary tree of bounding boxes, so that
 * a search can leave out whole ranges of chords. The constructor collects the chords of all shapes
 * first and then builds the tree once, which reorders them; the segment number in a chord is what
 * still leads back to its source. Nodes hold nothing but a box, so the searches must halve the
 * index ranges exactly as the build did. The tangle test sends one chord after another down the
 * same tree and spends a budget, and RefuseTangle throws once that is used up.
 */
#include "geometry/overlay/chord_index.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/geos.h"
#include "geometry/detail/structure.h"

namespace kelvo::geo {
namespace {

// Build, Descend, AnyMeeting and Meet must agree on this limit: a range of this size or less has
// no child boxes to read.
constexpr size_t kChordsOfLeaf = 8;
// Beside so many for each chord, as a long track has them.
constexpr int64_t kFreeCrossings = 2000, kCrossingsOfChord = 1;
constexpr int64_t kFreeNeighbours = 10'000'000, kNeighboursOfChord = 100;
// So few vertices cannot make a tangle.
constexpr size_t kFewVertices = 64;

// Tests against the endless line through the first chord, so a true crossing needs the answer both
// ways round. With the line (0,0)-(4,0) and the other (1,-1)-(1,2) the sides are -4 and 8, and the
// product is negative. An end that lies on the line gives 0 and does not count, so neighbours that
// share a vertex are no crossing.
bool Separates(const ChordIndex::Chord& line, const ChordIndex::Chord& other) {
  const auto side = [&](const Vertex& point) {
    return (line.to.x - line.from.x) * (point.y - line.from.y) - (line.to.y - line.from.y) * (point.x - line.from.x);
  };
  return side(other.from) * side(other.to) < 0;
}

// Whether the point comes within the reach of the straight line between two places.
bool IsNear(const Vertex& from, const Vertex& to, const Vertex& point, double reach) {
  const double dx = to.x - from.x, dy = to.y - from.y, px = point.x - from.x, py = point.y - from.y;
  // `length` is squared and `along` is a dot product on the same scale, so no root is needed. From
  // (0,0) to (4,0) the point (6,1) gives 24, clamped to 16; the offset is then (2,1) and its
  // square 5, which is beyond a reach of 2.
  const double length = dx * dx + dy * dy, along = std::clamp(px * dx + py * dy, 0.0, length);
  // A chord without length would divide by zero, so the offset from its single place is taken
  // instead.
  const double x = length > 0 ? px - dx * along / length : px, y = length > 0 ? py - dy * along / length : py;
  return x * x + y * y <= reach * reach;
}

}  // namespace

// The state of one search for the nearest chord. `reach` begins as the caller's limit and shrinks
// to the distance of the best chord so far.
struct ChordIndex::Search {
  Vertex point;
  double reach;
  const Chord* nearest = nullptr;

  // Zero inside the box. No chord under a node can be nearer than this, which is what allows
  // Descend to skip the node.
  double Gap(const Box& box) const {
    return std::hypot(std::max({box.xMin - point.x, point.x - box.xMax, 0.0}),
                      std::max({box.yMin - point.y, point.y - box.yMax, 0.0}));
  }
};

// Counts down from what is allowed.
struct ChordIndex::Meetings {
  int64_t crossings, neighbours;
};

ChordIndex::ChordIndex(std::span<const Shape* const> shapes) {
  Shape storage;
  for (const Shape* shape : shapes) Add(WithoutEnvelope(*shape, &storage));
  // The root is node 1, so that the children 2n and 2n + 1 work out. Without chords there is no
  // box at all, hence the checks for empty chords before a search starts at the root.
  if (!m_chords.empty()) Build(1, 0, m_chords.size());
}

void ChordIndex::Add(const Shape& shape) {
  m_segments.reserve(m_segments.size() + shape.VertexCount());
  m_chords.reserve(m_chords.size() + shape.VertexCount());
  if (!HasSegments(shape.type)) {
    for (size_t i = 0; i < shape.VertexCount(); ++i) {
      // The number is read before the segment is pushed, so it is the index that segment is about
      // to get.
      m_chords.push_back({shape.VertexAt(i), shape.VertexAt(i), static_cast<uint32_t>(m_segments.size())});
      m_segments.push_back({shape.VertexAt(i), shape.VertexAt(i)});
    }
    return;
  }
  Shape chords;
  std::vector<uint32_t> ends;
  ToChords(shape, 0, ChordDeviation(shape.reference), &chords, &ends);
  // `ends` holds, for each segment, the index of its last vertex in `chords`. Ends of 1 and 4 mean
  // one chord for the first segment and three for the second, which share its number. The iterator
  // runs on through all parts, while `from` starts anew in each, so no chord joins two parts.
  auto end = ends.begin();
  for (size_t part = 0; part < shape.PartCount(); ++part) {
    size_t from = chords.PartBegin(part);
    ForEachSegment(shape, part, [&](const Segment& segment) {
      for (const size_t last = *end++; from < last; ++from) {
        m_chords.push_back(
            {chords.VertexAt(from), chords.VertexAt(from + 1), static_cast<uint32_t>(m_segments.size())});
      }
      m_segments.push_back(segment);
    });
  }
}

void ChordIndex::Build(size_t node, size_t begin, size_t end) {
  Envelope box;
  for (size_t i = begin; i < end; ++i) {
    box.Include(m_chords[i].from.x, m_chords[i].from.y);
    box.Include(m_chords[i].to.x, m_chords[i].to.y);
  }
  if (m_boxes.size() <= node) m_boxes.resize(node + 1);
  m_boxes[node] = {box.xMin, box.yMin, box.xMax, box.yMax};
  if (end - begin <= kChordsOfLeaf) return;
  // Splits at the median along the longer side of the box: 20 chords become 10 and 10, then four
  // leaves of 5. Since nth_element moves the chords, the box of a node fits its range only as long
  // as nobody reorders or extends m_chords afterwards.
  const size_t half = (begin + end) / 2;
  const double Vertex::* axis = box.Width() > box.Height() ? &Vertex::x : &Vertex::y;
  std::nth_element(m_chords.begin() + begin, m_chords.begin() + half, m_chords.begin() + end,
                   [axis](const Chord& a, const Chord& b) { return a.from.*axis < b.from.*axis; });
  Build(2 * node, begin, half);
  Build(2 * node + 1, half, end);
}

void ChordIndex::Descend(size_t node, size_t begin, size_t end, Search* search) const {
  if (search->Gap(m_boxes[node]) > search->reach) return;
  if (end - begin > kChordsOfLeaf) {
    const size_t half = (begin + end) / 2;
    // The nearer child goes first, because a find there shrinks the reach and may rule out the
    // other child.
    const bool lowFirst = search->Gap(m_boxes[2 * node]) <= search->Gap(m_boxes[2 * node + 1]);
    if (lowFirst) Descend(2 * node, begin, half, search);
    Descend(2 * node + 1, half, end, search);
    if (!lowFirst) Descend(2 * node, begin, half, search);
    return;
  }
  for (const Chord& chord : std::span(m_chords).subspan(begin, end - begin)) {
    const double distance = DistanceTo({chord.from, chord.to}, search->point);
    // A chord exactly at the caller's limit is still accepted as the first find; after that a tie
    // keeps the chord found earlier.
    if (distance > search->reach || (search->nearest && distance == search->reach)) continue;
    search->reach = distance;
    search->nearest = &chord;
  }
}

// The result points into m_chords and lasts no longer than the index.
const ChordIndex::Chord* ChordIndex::Nearest(const Vertex& point, double reach) const {
  Search search{point, reach};
  if (!m_chords.empty()) Descend(1, 0, m_chords.size(), &search);
  return search.nearest;
}

template <class Fits>
bool ChordIndex::AnyMeeting(const Box& box, size_t node, size_t begin, size_t end, const Fits& fits) const {
  const Box& own = m_boxes[node];
  if (own.xMin > box.xMax || own.xMax < box.xMin || own.yMin > box.yMax || own.yMax < box.yMin) return false;
  if (end - begin > kChordsOfLeaf) {
    const size_t half = (begin + end) / 2;
    return AnyMeeting(box, 2 * node, begin, half, fits) || AnyMeeting(box, 2 * node + 1, half, end, fits);
  }
  return std::any_of(m_chords.begin() + begin, m_chords.begin() + end, [&](const Chord& chord) {
    const auto [west, east] = std::minmax(chord.from.x, chord.to.x);
    const auto [south, north] = std::minmax(chord.from.y, chord.to.y);
    return west <= box.xMax && east >= box.xMin && south <= box.yMax && north >= box.yMin && fits(chord);
  });
}

bool ChordIndex::Meets(const Envelope& box, double reach) const {
  if (m_chords.empty()) return false;
  const Box wide{box.xMin - reach, box.yMin - reach, box.xMax + reach, box.yMax + reach};
  return AnyMeeting(wide, 1, 0, m_chords.size(), [&](const Chord& chord) {
    // All corners on one side: only the boxes meet.
    const double dx = chord.to.x - chord.from.x, dy = chord.to.y - chord.from.y;
    // These are the cross products of the chord with the four corners of the widened box;
    // different signs mean that its line passes through. A chord without length gives four zeros
    // and passes, since the box test in AnyMeeting has already decided for it.
    const auto [low, high] = std::minmax({dx * (wide.yMin - chord.from.y) - dy * (wide.xMin - chord.from.x),
                                          dx * (wide.yMin - chord.from.y) - dy * (wide.xMax - chord.from.x),
                                          dx * (wide.yMax - chord.from.y) - dy * (wide.xMin - chord.from.x),
                                          dx * (wide.yMax - chord.from.y) - dy * (wide.xMax - chord.from.x)});
    return low <= 0 && high >= 0;
  });
}

bool ChordIndex::Touches(const Shape& shape, double reach) const {
  if (m_chords.empty() || shape.IsEmpty()) return false;
  Shape storage;
  if (shape.HasArcs()) ToChords(shape, 0, ChordDeviation(shape.reference), &storage);
  const Shape& row = shape.HasArcs() ? storage : shape;
  for (size_t part = 0; part < row.PartCount(); ++part) {
    Vertex from = row.VertexAt(row.PartBegin(part));
    // In the first round `from` and `to` are the same vertex, so the start of a part is tested as
    // an edge without length. This also covers a part of one vertex.
    for (size_t i = row.PartBegin(part); i < row.parts[part].end; ++i) {
      const Vertex to = row.VertexAt(i);
      // Points have no edge between them, so each is tested by itself.
      if (!HasSegments(row.type)) from = to;
      const Envelope edge{std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x),
                          std::max(from.y, to.y)};
      const auto touches = [&](const Chord& chord) {
        return IsNear(chord.from, chord.to, to, reach) || IsNear(from, to, chord.from, reach) ||
               IsNear(from, to, chord.to, reach);
      };
      const Box wide{edge.xMin - reach, edge.yMin - reach, edge.xMax + reach, edge.yMax + reach};
      if (AnyMeeting(wide, 1, 0, m_chords.size(), touches)) return true;
      from = to;
    }
  }
  return false;
}

// With the chords that come later, so that each pair counts once.
void ChordIndex::Meet(size_t chord, size_t node, size_t begin, size_t end, Meetings* meetings) const {
  const Chord& own = m_chords[chord];
  const Box& box = m_boxes[node];
  // Skips a range that holds no later chord, and a box that has both ends of the chord beyond the
  // same side.
  if (end <= chord + 1 || (own.from.x < box.xMin && own.to.x < box.xMin) ||
      (own.from.x > box.xMax && own.to.x > box.xMax) || (own.from.y < box.yMin && own.to.y < box.yMin) ||
      (own.from.y > box.yMax && own.to.y > box.yMax)) {
    return;
  }
  if (end - begin > kChordsOfLeaf) {
    const size_t half = (begin + end) / 2;
    Meet(chord, 2 * node, begin, half, meetings);
    return Meet(chord, 2 * node + 1, half, end, meetings);
  }
  for (size_t i = std::max(begin, chord + 1); i < end; ++i) {
    // Every later chord in a leaf that was reached counts as a neighbour, whether or not it
    // crosses. This bounds the work of the count itself.
    --meetings->neighbours;
    meetings->crossings -= Separates(own, m_chords[i]) && Separates(m_chords[i], own);
  }
}

bool ChordIndex::IsTangled() const {
  // With 1,000 chords, 3,000 crossings and 10,100,000 neighbours are allowed. The budgets are
  // checked after each chord, so a bad shape is given up early.
  const int64_t count = std::ssize(m_chords);
  Meetings left{kFreeCrossings + kCrossingsOfChord * count, kFreeNeighbours + kNeighboursOfChord * count};
  for (size_t chord = 0; chord < m_chords.size(); ++chord) {
    Meet(chord, 1, 0, m_chords.size(), &left);
    if (left.crossings < 0 || left.neighbours < 0) return true;
  }
  return false;
}

void RefuseTangle(const Shape& shape) {
  const bool hasEdges = shape.type == GeometryType::Polyline || shape.type == GeometryType::Polygon;
  // Arcs lift the exemption for few vertices, since one arc can turn into many chords.
  if (!hasEdges || (shape.VertexCount() <= kFewVertices && !shape.HasArcs())) return;
  // The layout comes first, because the index walks the parts and vertices by it.
  if (const char* flaw = FindLayoutFlaw(shape)) Fail(E_INVALIDARG, flaw);
  if (ChordIndex(shape).IsTangled()) Fail(E_INVALIDARG, kTooIntricate);
}

}  // namespace kelvo::geo
