/*
 * Cuts polygons or lines along a cutter and sorts the pieces by the side of it on which they lie.
 * For a polygon, GEOS nodes the outline together with the cutter and finds the closed faces, and
 * the direction of a face's new edges tells its side. A line is walked segment by segment and
 * split at the places where it meets the cutter, so GEOS does not rebuild it. Cut first brings the
 * cutter into the reference of the shape, and returns no value when nothing was divided. Parts
 * that stay whole go to `rest` if the caller gave one, otherwise to their side.
 */
#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/outline.h"
#include "geometry/detail/structure.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/overlay/operation.h"

namespace kelvo {
namespace {

using geo::ChordIndex;

// `rest` belongs to the caller. Cut moves just the CutPieces base into its result.
struct Sides : CutPieces {
  Shape* rest = nullptr;

  void Add(Shape piece, bool isRight) { (isRight ? right : left).push_back(std::move(piece)); }
  // What is whole, by the side of one of its places.
  void AddWhole(Shape part, const Shape& cutter, const Vertex& place) {
    rest ? rest->AddPart(part) : Add(std::move(part), Locate(cutter, place).rightSide);
  }
};

// Takes away the parts that lie far from the cutter: an archipelago has thousands of islands.
Shape WithoutFarParts(const Shape& polygon, const Shape& cutter, Shape* rest) {
  // Without `rest`, far parts have to appear among the pieces too, so nothing may be set aside.
  if (!rest) return polygon;
  const Envelope box = geo::PlainBounds(cutter);
  Shape near = polygon.EmptyCopy();
  // Steps from one outer ring to the next, so holes stay with their island.
  for (size_t ring = 0; ring < polygon.PartCount(); ring = geo::PolygonEnd(polygon, ring)) {
    const Shape island = polygon.PolygonOf(ring);
    (geo::PlainBounds(island).Intersects(box) ? near : *rest).AddPart(island);
  }
  return near;
}

// A face lies left of its rings. So the length of its new edges that run with the cutter, less those against it, is
// above 0 for a face on the cutter's left; none for a face without a new edge.
std::optional<double> LeftOfCutter(const Shape& face, const ChordIndex& cutter, const ChordIndex& boundary,
                                   double slack) {
  std::optional<double> balance;
  for (size_t part = 0; part < face.PartCount(); ++part) {
    geo::ForEachSegment(face, part, [&](const Segment& edge) {
      const Vertex middle = geo::PointOn(edge, 0.5);
      const ChordIndex::Chord* chord = cutter.Nearest(middle, slack);
      // An edge that also lies on the polygon's own boundary is not new, even where the cutter
      // runs along it, and says nothing about the side.
      if (!chord || boundary.Nearest(middle, slack)) return;
      // The cosine is 1 for an edge that runs with the cutter and -1 for one against it. New edges
      // of length 5 with it and 2 against it give 3, so the face lies left.
      const double turn = geo::Heading(edge, 0) - geo::Heading({chord->from, chord->to}, 0);
      balance = balance.value_or(0) + edge.Length() * std::cos(turn);
    });
  }
  return balance;
}

bool CutPolygon(const Shape& shape, const Shape& cutter, Sides* sides) {
  const Shape polygon = WithoutFarParts(shape, cutter, sides->rest);
  // Nothing lies near the cutter. The far parts are already in `rest`, although Cut then returns
  // no value.
  if (polygon.IsEmpty()) return false;
  geo::Operation operation({&polygon, &cutter});
  std::vector<geo::Geom> lines;
  lines.push_back(geo::ToGeos(Boundary(polygon)));
  lines.push_back(geo::ToGeos(cutter));
  const geo::Geom area = geo::ToGeos(polygon);
  // A prepared geometry refers to the one it was made from, so `area` is declared first and
  // outlives it.
  const geo::Prepared prepared = geo::Prepare(area);
  const ChordIndex cutterIndex(cutter), boundaryIndex(polygon);

  bool isCut = false;
  for (Shape& face : operation.Faces(std::move(lines))) {
    const Vertex inside = InteriorPoint(face);
    // The loops also include holes of the polygon and areas that the cutter encloses outside it.
    // Their inner point is not in the polygon, so they are dropped.
    if (!geo::IsTrue(GEOSPreparedIntersects_r(geo::Geos(), prepared.get(), geo::PointToGeos(inside).get()))) continue;
    // Must come before Restore, which takes the face away.
    const auto left = LeftOfCutter(face, cutterIndex, boundaryIndex, operation.Slack());
    // Asks whether there is a balance, not what it is: a balance of 0 still means a new edge.
    isCut = isCut || left;
    Shape piece = operation.Restore(std::move(face));
    left ? sides->Add(std::move(piece), *left < 0) : sides->AddWhole(std::move(piece), cutter, inside);
  }
  return isCut;
}

struct Crossing {
  uint32_t segment;
  double fraction;
  Vertex place;
};

// In the order of the line; one that falls on a vertex has the fraction 0 or 1.
std::vector<Crossing> FindCrossings(const Shape& line, const Shape& cutter) {
  const Shape points = Intersect(line, cutter, kPointDimension);
  const double tolerance = TolerancesOf(points.reference).xy;
  const ChordIndex index(line);
  std::vector<Crossing> crossings;
  for (size_t i = 0; i < points.VertexCount(); ++i) {
    const Vertex place = points.VertexAt(i);
    // A meeting place exists only if the line has segments, so this search without a limit finds a
    // chord to dereference.
    const uint32_t number = index.Nearest(place)->segment;
    const Segment& segment = index.Segments()[number];
    // A place within the tolerance of a vertex snaps to it, so that no sliver is split off beside
    // the vertex.
    const double fraction = geo::Separation(segment.from, place) <= tolerance ? 0
                            : geo::Separation(segment.to, place) <= tolerance ? 1
                                                                              : geo::NearestFraction(segment, place);
    crossings.push_back({number, fraction, place});
  }
  // CutLine goes through the crossings with a single iterator and relies on this order.
  std::sort(crossings.begin(), crossings.end(), [](const Crossing& a, const Crossing& b) {
    return std::pair(a.segment, a.fraction) < std::pair(b.segment, b.fraction);
  });
  return crossings;
}

// Walks the line itself, so that pieces keep their vertices as they are and the line's own crossings cut nothing.
class LineSplitter {
 public:
  explicit LineSplitter(const Shape& line) : m_piece(line.EmptyCopy()) {}

  // Adds the stretch between two fractions of a segment to the current piece. An empty stretch
  // adds nothing, which covers a crossing at a vertex and one that is listed twice. A new piece
  // starts at the segment's own vertex or exactly where the last piece ended, so neighbouring
  // pieces share that place.
  void Follow(const Segment& segment, double from, double to, const Vertex& end) {
    if (to <= from) return;
    if (m_piece.IsEmpty()) m_piece.AddVertex(from == 0 ? segment.from : m_last);
    m_last = to == 1 ? segment.to : end;
    if (segment.kind == kStraightSegment) return m_piece.AddVertex(m_last);
    // A whole arc keeps its own middle. A part of one from 0.2 to 0.6 gets the point at 0.4, which
    // lies on the same circle.
    m_piece.AddArc(from == 0 && to == 1 ? segment.middle : geo::PointOn(segment, (from + to) / 2), m_last);
  }

  void EndPiece() {
    if (!m_piece.IsEmpty()) pieces.push_back(m_piece);
    m_piece.Clear();
  }

  std::vector<Shape> pieces;

 private:
  Shape m_piece;
  Vertex m_last;
};

bool CutLine(const Shape& line, const Shape& cutter, Sides* sides) {
  const std::vector<Crossing> crossings = FindCrossings(line, cutter);
  auto crossing = crossings.begin();
  LineSplitter splitter(line);
  // Counts segments through all parts, as the index behind the crossings does, so it must not
  // restart with a part.
  uint32_t number = 0;
  size_t made = 0;
  for (size_t part = 0; part < line.PartCount(); ++part) {
    geo::ForEachSegment(line, part, [&](const Segment& segment) {
      double done = 0;
      for (; crossing != crossings.end() && crossing->segment == number; ++crossing) {
        // The exchange passes on the old end and stores the new one. Crossings at 0.3 and 0.7 give
        // the stretches 0 to 0.3 and 0.3 to 0.7, and the call after the loop adds 0.7 to 1.
        splitter.Follow(segment, std::exchange(done, crossing->fraction), crossing->fraction, crossing->place);
        splitter.EndPiece();
      }
      splitter.Follow(segment, done, 1, segment.to);
      ++number;
    });
    splitter.EndPiece();
    std::vector<Shape> pieces = std::exchange(splitter.pieces, {});
    made += pieces.size();
    const bool isWhole = pieces.size() == 1;
    for (Shape& piece : pieces) {
      const Vertex middle = PointAlong(piece, 0.5, true);
      isWhole ? sides->AddWhole(std::move(piece), cutter, middle)
              : sides->Add(std::move(piece), Locate(cutter, middle).rightSide);
    }
  }
  // Two parts of which one is cut once make three pieces, so more pieces than parts means a cut.
  return made > line.PartCount();
}

// The cutter where its edges run, which may be elsewhere than between its projected ends.
Shape InReferenceOf(const Shape& shape, const Shape& cutter) {
  const std::shared_ptr<const Projector> projector = Projector::Create(cutter.reference, shape.reference);
  Shape moved = cutter;
  moved.reference = shape.reference;
  if (!projector->MovesNothing() && !geo::ProjectWhole(cutter, *projector, &moved)) {
    Fail(E_INVALIDARG, "The cutter has no place in the reference of the geometry.");
  }
  return moved;
}

}  // namespace

std::optional<CutPieces> Cut(const Shape& shape, const Shape& cutter, Shape* rest) {
  // `rest` is overwritten before the shape is read, so the two must not be the same object.
  if (rest) *rest = shape.EmptyCopy();
  const int32_t dimension = geo::DimensionOf(shape);
  if (dimension < kLineDimension || geo::DimensionOf(cutter) < kLineDimension) {
    Fail(E_INVALIDARG, "Only lines and polygons cut and can be cut.");
  }
  geo::RefuseTangle(cutter);
  Sides sides;
  sides.rest = rest;
  const auto cut = dimension == kAreaDimension ? CutPolygon : CutLine;
  return cut(shape, Boundary(InReferenceOf(shape, cutter)), &sides) ? std::optional<CutPieces>(std::move(sides))
                                                                    : std::nullopt;
}

}  // namespace kelvo
