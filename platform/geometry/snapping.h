#pragma once

#include <span>
#include <vector>

#include "geometry/shape.h"

// Shapes that meet within the XY tolerance, treated as one web. They lie in one reference. These throw HResultError.
namespace kelvo {

// The polylines and polygons so that they meet exactly where they nearly did: vertices become one, and a vertex on a
// segment becomes a vertex of it. Later shapes give way to earlier ones. Parts that lose their extent go.
// "Nearly" is within so many XY tolerances.
std::vector<Shape> SnapTogether(std::span<const Shape* const> shapes, double tolerances = 1);

// With both alike it holds a place where it is.
struct PlaceMove {
  Vertex from, to;
};

struct MovedShape {
  size_t index = 0;  // among the shapes given
  Shape shape;
  bool collapsed = false;  // a part has lost its extent
  bool corrupted = false;  // a ring crosses itself or another, or is turned inside out
};

// Moves those places in all points, polylines and polygons, and gives the ones that change. What lay on a line lies on
// it afterwards: a place that is moved becomes a vertex of it, and all else on it is carried by the two ends or moved
// places between which it lies (shift, turn, scale).
std::vector<MovedShape> MoveTogether(std::span<const Shape* const> shapes, std::span<const PlaceMove> moves);

}  // namespace kelvo
