#pragma once

#include <functional>

#include "geometry/projection.h"
#include "geometry/world.h"

// An edge that is straight in one reference is bent in another, and may leave its map at one side to come back at the
// other. Where the place of the edges matters and not only that of the vertices, shapes are projected here.
namespace kelvo::geo {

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

}  // namespace kelvo::geo
