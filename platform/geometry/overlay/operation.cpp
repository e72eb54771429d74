/*
 * Runs GEOS overlays on the grid of the operands' reference and gives the results back what GEOS
 * does not carry. The constructor checks the operands and settles the reference and the grid on
 * which the later steps rely. The overlay methods pass GEOS geometries along, Result turns one
 * into a shape, and Restore adds the reference, then z and m from the nearest source chord, then
 * arcs in place of the chords that stood for them. The two chord indexes are built at first need
 * and kept. Operands are held by pointer, so they must outlive the operation and stay unchanged.
 */
#include "geometry/overlay/operation.h"

#include <algorithm>
#include <cmath>

#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"
#include "geometry/overlay.h"

namespace kelvo::geo {
namespace {

// Beyond so many cells from the origin, doubles are much coarser than the grid and GEOS's rounding goes astray.
constexpr double kMostCells = 1e18;

// A piece of a result with the arc whose chord it is, or null.
struct Piece {
  Vertex from, to;
  // Points into the segments of the arc index. Pieces belong together when this address is the
  // same, not when two arcs merely look alike.
  const Segment* arc;
};

const Segment* ArcUnder(const ChordIndex& index, const Vertex& from, const Vertex& to, double slack) {
  const ChordIndex::Chord* chord = index.Nearest(Between(from, to, 0.5), slack);
  if (!chord) return nullptr;
  const Segment straight{chord->from, chord->to}, &source = index.Segments()[chord->segment];
  // The middle alone is not enough, since a piece that just crosses the chord there would pass.
  // Both ends must lie along the chord too.
  const bool follows = DistanceTo(straight, from) <= slack && DistanceTo(straight, to) <= slack;
  return follows && source.kind == kArcSegment ? &source : nullptr;
}

// Pieces of one arc, one after the other.
void AddRun(std::span<const Piece> run, Shape* shape) {
  // A lone piece stays a straight edge, even when it comes from an arc. This also ends the halving
  // below.
  if (run.size() == 1) return shape->AddVertex(run[0].to);
  double length = 0;
  for (const Piece& piece : run) length += Separation(piece.from, piece.to);
  // Ends that nearly meet say too little about their circle.
  if (length > 3 * Separation(run.front().from, run.back().to)) {
    // Half a circle of radius 1 is about 3.14 long with its ends 2 apart and stays whole. Three
    // quarters are about 4.71 long with ends 1.41 apart, more than three times that, and are
    // halved. So is a full circle, whose ends coincide.
    AddRun(run.first(run.size() / 2), shape);
    return AddRun(run.subspan(run.size() / 2), shape);
  }
  // Walks half the length to find the middle. With three pieces of length 2, 3 is left at first
  // and 1 after the first piece, so the middle is halfway along the second. The loop stops at the
  // last piece, so rounding cannot carry it past the end.
  double rest = length / 2;
  auto piece = run.begin();
  for (; piece + 1 != run.end() && rest > Separation(piece->from, piece->to); ++piece) {
    rest -= Separation(piece->from, piece->to);
  }
  Vertex middle = Between(piece->from, piece->to, rest > 0 ? rest / Separation(piece->from, piece->to) : 0);
  const Vertex onCircle = PointOn(*piece->arc, NearestFraction(*piece->arc, middle));
  // Only x and y move onto the circle; z and m stay as interpolated along the pieces.
  middle.x = onCircle.x;
  middle.y = onCircle.y;
  shape->AddArc(middle, run.back().to);
}

void AddPieces(std::vector<Piece> pieces, PartKind kind, Shape* shape) {
  const auto differ = [](const Piece& a, const Piece& b) { return a.arc != b.arc; };
  // GEOS begins a ring anywhere, also within an arc.
  if (kind != PartKind::path && pieces.front().arc && pieces.front().arc == pieces.back().arc) {
    // Turns the ring so that it starts where the arc changes. Pieces of the arcs A, A, none, B, A
    // become none, B, A, A, A, and A is one run again. If nothing differs, the whole ring is one
    // arc and stays as it is.
    const auto last = std::adjacent_find(pieces.begin(), pieces.end(), differ);
    if (last != pieces.end()) std::rotate(pieces.begin(), last + 1, pieces.end());
  }
  shape->StartPart(kind);
  shape->AddVertex(pieces.front().from);
  for (size_t begin = 0, end = 1; begin < pieces.size(); begin = end++) {
    while (pieces[begin].arc && end < pieces.size() && pieces[end].arc == pieces[begin].arc) ++end;
    AddRun(std::span(pieces).subspan(begin, end - begin), shape);
  }
}

}  // namespace

Operation::Operation(std::vector<const Shape*> operands, size_t sources)
    : m_operands(std::move(operands)), m_sources(sources) {
  double farthest = 0;
  for (const Shape* operand : m_operands) {
    if (const char* flaw = FindLayoutFlaw(*operand)) Fail(E_INVALIDARG, flaw);
    // The first reference found counts for all. An operand without one is accepted and taken to
    // lie in it.
    if (!m_reference) m_reference = operand->reference;
    if (operand->reference && !SameReference(m_reference, operand->reference)) {
      Fail(E_INVALIDARG, "The geometries are not in one spatial reference.");
    }
    const Envelope box = PlainBounds(*operand);
    if (!box.IsEmpty()) farthest = std::max({farthest, -box.xMin, -box.yMin, box.xMax, box.yMax});
  }
  m_grid = TolerancesOf(m_reference).xyResolution;
  // On a grid of 0.0001 the limit is a coordinate of 1e14.
  if (farthest > kMostCells * m_grid) {
    Fail(E_INVALIDARG, "A coordinate is too large for the resolution of its spatial reference.");
  }
}

Geom Operation::Intersection(const Geom& a, const Geom& b) const {
  return Own(GEOSIntersectionPrec_r(Geos(), a.get(), b.get(), m_grid));
}

Geom Operation::Difference(const Geom& a, const Geom& b) const {
  return Own(GEOSDifferencePrec_r(Geos(), a.get(), b.get(), m_grid));
}

Geom Operation::UnionOf(std::vector<Geom> geometries) const {
  const Geom all = Collect(GEOS_GEOMETRYCOLLECTION, std::move(geometries));
  // A lone member passes through the first step untouched, off the grid.
  const Geom joined = Own(GEOSUnaryUnionPrec_r(Geos(), all.get(), m_grid));
  return Own(GEOSGeom_setPrecision_r(Geos(), joined.get(), m_grid, 0));
}

std::vector<Shape> Operation::Faces(std::vector<Geom> lines) const {
  // Polygonizing joins lines only at their ends, so they must be divided at their crossings first.
  // Lines that close no loop leave no face.
  const Geom noded = UnionOf(std::move(lines));
  const GEOSGeometry* input = noded.get();
  const Shape all = FromGeos(Own(GEOSPolygonize_r(Geos(), &input, 1)).get(), GeometryType::Polygon);
  std::vector<Shape> faces;
  for (size_t ring = 0; ring < all.PartCount(); ring = PolygonEnd(all, ring)) faces.push_back(all.PolygonOf(ring));
  return faces;
}

Shape Operation::Result(const Geom& geometry, GeometryType type) {
  Shape plain = FromGeos(geometry.get(), type);
  if (type == GeometryType::Polyline && plain.PartCount() > 1) {
    // An overlay ends a line wherever it touched the other operand.
    plain = FromGeos(Own(GEOSLineMergeDirected_r(Geos(), ToGeos(plain).get())).get(), type);
  }
  return Restore(std::move(plain));
}

Shape Operation::Restore(Shape plain) {
  plain.reference = m_reference;
  // Must run before the arcs are restored: that step merges vertices and interpolates the middle
  // of an arc from their z and m. The first operand alone decides which of the two the result has.
  if (m_sources > 0 && (m_operands[0]->hasZ || m_operands[0]->hasM)) RestoreOrdinates(&plain);
  const auto hasArcs = [](const Shape* operand) { return operand->HasArcs(); };
  if (HasSegments(plain.type) && std::any_of(m_operands.begin(), m_operands.end(), hasArcs)) RestoreArcs(&plain);
  return plain;
}

void Operation::RestoreOrdinates(Shape* shape) {
  // Looks at the sources alone, so that the other operands, such as a cutter, lend no z or m. The
  // arc index below takes all operands.
  if (!m_sourceIndex) m_sourceIndex.emplace(std::span(m_operands).first(m_sources));
  shape->SetDimensions(m_operands[0]->hasZ, m_operands[0]->hasM);
  for (size_t i = 0; i < shape->VertexCount(); ++i) {
    const Vertex vertex = shape->VertexAt(i);
    const ChordIndex::Chord* chord = m_sourceIndex->Nearest(vertex);
    if (!chord) continue;
    // Within one grid cell of an end the vertex takes that end's values unchanged. Elsewhere they
    // are interpolated: a quarter of the way along a chord from z 10 to 20 gives 12.5.
    const double fraction = Separation(chord->from, vertex) <= m_grid ? 0
                            : Separation(chord->to, vertex) <= m_grid
                                ? 1
                                : NearestFraction({chord->from, chord->to}, vertex);
    const Vertex source = Between(chord->from, chord->to, fraction);
    shape->PutVertex(i, {vertex.x, vertex.y, source.z, source.m});
  }
}

void Operation::RestoreArcs(Shape* shape) {
  if (!m_arcIndex) m_arcIndex.emplace(m_operands);
  Shape curved = shape->EmptyCopy();
  for (size_t part = 0; part < shape->PartCount(); ++part) {
    std::vector<Piece> pieces;
    ForEachSegment(*shape, part, [&](const Segment& s) {
      pieces.push_back({s.from, s.to, ArcUnder(*m_arcIndex, s.from, s.to, Slack())});
    });
    // A part without segments is left out of the result.
    if (!pieces.empty()) AddPieces(std::move(pieces), shape->parts[part].kind, &curved);
  }
  *shape = std::move(curved);
}

int32_t DimensionOf(const Shape& shape) {
  if (HasRings(shape.type) || shape.type == GeometryType::Envelope) return kAreaDimension;
  if (shape.type == GeometryType::Polyline) return kLineDimension;
  return shape.type == GeometryType::Point || shape.type == GeometryType::Multipoint ? kPointDimension : 0;
}

GeometryType TypeOfDimension(int32_t dimension) {
  // Any other dimension, 0 included, gives Multipoint.
  return dimension == kAreaDimension   ? GeometryType::Polygon
         : dimension == kLineDimension ? GeometryType::Polyline
                                       : GeometryType::Multipoint;
}

}  // namespace kelvo::geo
