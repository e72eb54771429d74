#include <algorithm>
#include <cmath>

#include "com/error_info.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"
#include "geometry/measure.h"
#include "geometry/overlay.h"
#include "geometry/overlay/operation.h"

namespace kelvo {
namespace {

using geo::ChordIndex;

struct Sides {
  std::vector<Shape> left, right;

  void Add(Shape piece, bool isRight) { (isRight ? right : left).push_back(std::move(piece)); }
};

// A face lies left of its rings. So the length of its new edges that run with the cutter, less those against it, is
// above 0 for a face on the cutter's left; none for a face without a new edge.
std::optional<double> LeftOfCutter(const Shape& face, const ChordIndex& cutter, const ChordIndex& boundary,
                                   double slack) {
  std::optional<double> balance;
  for (size_t part = 0; part < face.PartCount(); ++part) {
    geo::ForEachSegment(face, part, [&](const Segment& edge) {
      const Vertex middle = geo::PointOn(edge, 0.5);
      const ChordIndex::Chord* chord = cutter.Nearest(middle, slack);
      if (!chord || boundary.Nearest(middle, slack)) return;
      const double turn = geo::Heading(edge, 0) - geo::Heading({chord->from, chord->to}, 0);
      balance = balance.value_or(0) + edge.Length() * std::cos(turn);
    });
  }
  return balance;
}

bool CutPolygon(const Shape& polygon, const Shape& cutter, Sides* sides) {
  geo::Operation operation({&polygon, &cutter});
  std::vector<geo::Geom> lines;
  lines.push_back(geo::ToGeos(Boundary(polygon)));
  lines.push_back(geo::ToGeos(cutter));
  const geo::Geom area = geo::ToGeos(polygon);
  const geo::Prepared prepared = geo::Prepare(area);
  const ChordIndex cutterIndex(cutter), boundaryIndex(polygon);

  bool isCut = false;
  for (Shape& face : operation.Faces(std::move(lines))) {
    const Vertex inside = InteriorPoint(face);
    if (!geo::IsTrue(GEOSPreparedIntersects_r(geo::Geos(), prepared.get(), geo::PointToGeos(inside).get()))) continue;
    const auto left = LeftOfCutter(face, cutterIndex, boundaryIndex, operation.Slack());
    isCut = isCut || left;
    sides->Add(operation.Restore(std::move(face)), left ? *left < 0 : Locate(cutter, inside).rightSide);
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
  Shape points;
  if (const HRESULT result = Intersect(line, cutter, kPointDimension, &points); Failed(result)) {
    throw HResultError(result);
  }
  const double tolerance = TolerancesOf(points.reference).xy;
  const ChordIndex index(line);
  std::vector<Crossing> crossings;
  for (size_t i = 0; i < points.VertexCount(); ++i) {
    const Vertex place = points.VertexAt(i);
    const uint32_t number = index.Nearest(place)->segment;
    const Segment& segment = index.Segments()[number];
    const double fraction = geo::Separation(segment.from, place) <= tolerance ? 0
                            : geo::Separation(segment.to, place) <= tolerance ? 1
                                                                              : geo::NearestFraction(segment, place);
    crossings.push_back({number, fraction, place});
  }
  std::sort(crossings.begin(), crossings.end(), [](const Crossing& a, const Crossing& b) {
    return std::pair(a.segment, a.fraction) < std::pair(b.segment, b.fraction);
  });
  return crossings;
}

// Walks the line itself, so that pieces keep their vertices as they are and the line's own crossings cut nothing.
class LineSplitter {
 public:
  explicit LineSplitter(const Shape& line) : m_piece(line.EmptyCopy()) {}

  void Follow(const Segment& segment, double from, double to, const Vertex& end) {
    if (to <= from) return;
    if (m_piece.IsEmpty()) m_piece.AddVertex(from == 0 ? segment.from : m_last);
    m_last = to == 1 ? segment.to : end;
    if (segment.kind == kStraightSegment) return m_piece.AddVertex(m_last);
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
  uint32_t number = 0;
  for (size_t part = 0; part < line.PartCount(); ++part) {
    geo::ForEachSegment(line, part, [&](const Segment& segment) {
      double done = 0;
      for (; crossing != crossings.end() && crossing->segment == number; ++crossing) {
        splitter.Follow(segment, std::exchange(done, crossing->fraction), crossing->fraction, crossing->place);
        splitter.EndPiece();
      }
      splitter.Follow(segment, done, 1, segment.to);
      ++number;
    });
    splitter.EndPiece();
  }
  if (splitter.pieces.size() <= line.PartCount()) return false;
  for (const Shape& piece : splitter.pieces) sides->Add(piece, Locate(cutter, PointAlong(piece, 0.5, true)).rightSide);
  return true;
}

}  // namespace

HRESULT Cut(const Shape& shape, const Shape& cutter, std::vector<Shape>* left, std::vector<Shape>* right) {
  if (!left || !right) return E_POINTER;
  left->clear();
  right->clear();
  return Guarded([&] {
    const int32_t dimension = geo::DimensionOf(shape);
    if (dimension < kLineDimension || geo::DimensionOf(cutter) < kLineDimension) {
      return Refuse(E_INVALIDARG, "Only lines and polygons cut and can be cut.");
    }
    geo::RefuseTangle(cutter);
    Sides sides;
    if (!(dimension == kAreaDimension ? CutPolygon : CutLine)(shape, Boundary(cutter), &sides)) {
      return Refuse(E_NO_CUT, "The cutter does not divide the geometry.");
    }
    *left = std::move(sides.left);
    *right = std::move(sides.right);
    return S_OK;
  });
}

}  // namespace kelvo
