#pragma once

#include <functional>
#include <span>
#include <vector>

#include "geometry/shape.h"

// Overlay of polygons that is judged by the XY tolerance. The operands are snapped together first, later ones to
// earlier ones, and what is nowhere thicker than the tolerance is neither a piece nor a hole. A piece is one connected
// polygon. These throw HResultError.
namespace kelvo {

// Of a valid polygon.
std::vector<Shape> ThickPieces(const Shape& polygon);
// The pieces of a that lie in b.
std::vector<Shape> PiecesInside(const Shape& a, const Shape& b);
// The pieces of a that lie in none of the others.
std::vector<Shape> PiecesOutside(const Shape& a, std::span<const Shape* const> others);
// The pieces of their union.
std::vector<Shape> PiecesOfUnion(std::span<const Shape* const> polygons);
// One polygon of pieces that do not overlap; without a type for none.
Shape Gather(std::span<const Shape> pieces);

// The faces that the lines enclose, islands as holes and as faces of their own.
std::vector<Shape> LoopsOf(std::span<const Shape* const> lines);
// The pieces of the window that no polygon covers. Quick also for very many that share their boundaries.
std::vector<Shape> UncoveredIn(const Envelope& window, std::span<const Shape* const> polygons);

// A place inside that stays there when the boundary moves by the tolerance, if there is one.
Vertex WidePlaceIn(const Shape& polygon);
// Such a place in each piece into which a polygon with narrow passages may then fall.
std::vector<Vertex> WidePlacesIn(const Shape& polygon);
// Its boundary counts.
bool Contains(const Shape& polygon, const Vertex& place);
// The same for many places.
std::function<bool(const Vertex&)> InsideOf(const Shape& polygon);

}  // namespace kelvo
