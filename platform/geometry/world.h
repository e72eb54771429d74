#pragma once

#include "geometry/shape.h"

// Where the world ends.
namespace kelvo {

// Where the map of a reference begins and ends when it repeats towards east and west, as longitudes and cylindrical
// projections do. Without width for all others.
struct WorldSpan {
  double west = 0, east = 0;
  // The poles; Mercator has them far beyond what a map shows.
  double south = 0, north = 0;

  double Width() const { return east - west; }
};
WorldSpan WorldSpanOf(ISpatialReference* reference);
// Whether it is of a kind that surveys use for a part of the world.
bool IsRegional(ISpatialReference* reference);

// What reaches beyond the ends of a map that repeats is cut off and put where it belongs. Throws HResultError.
void WrapAroundWorld(Shape* shape);
// Vertices that are as near to the ends of the map or a pole as the grid of an overlay leaves them go there.
void PutOnEnds(Shape* shape);
// A box, line or polygon that reaches an end of a map that repeats is there again at the other end, as far as anything
// can lie there. So what lies on the end is inside when the shape reaches over it.
void RepeatAroundWorld(Shape* shape);

}  // namespace kelvo
