#pragma once

#include <functional>

#include "geometry/projection.h"

// An edge that is straight in one reference is bent in another, and may leave its map at one side to come back at the
// other. Where the place of the edges matters and not only that of the vertices, shapes are projected here.
namespace kelvo::geo {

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

// How many units of the reference a metre is, at the equator for angles.
double UnitsOfMetre(ISpatialReference* reference);

// Moves one position; false when it has no place.
using Mover = std::function<bool(Vertex*)>;
// The projector must outlive it.
Mover MoverOf(const Projector& projector);

// The shape in `to`, x and y alone, with as many vertices as it takes to stay within `deviation` of its true edges. In
// a map that repeats, edges run on beyond its ends. False when an edge is torn or has no place.
bool FollowEdges(const Shape& shape, const Mover& move, ISpatialReference* to, double deviation, Shape* out);
// The same within the span of the world; false also when the inside of a ring does not arrive as the inside.
bool CarryWhole(const Shape& shape, const Mover& move, ISpatialReference* to, double deviation, Shape* out);
// Within the tolerance of the target.
bool ProjectWhole(const Shape& shape, const Projector& projector, Shape* out);

// The same, but it runs on beyond the ends of a map that repeats.
bool ProjectUnwrapped(const Shape& shape, const Projector& projector, Shape* out);

// What reaches beyond the ends of a map that repeats is cut off and put where it belongs. Throws HResultError.
void WrapAroundWorld(Shape* shape);
// Vertices that are as near to the ends of the map or a pole as the grid of an overlay leaves them go there.
void PutOnEnds(Shape* shape);
// A box, line or polygon that reaches an end of a map that repeats is there again at the other end, as far as anything
// can lie there. So what lies on the end is inside when the shape reaches over it.
void RepeatAroundWorld(Shape* shape);

}  // namespace kelvo::geo
