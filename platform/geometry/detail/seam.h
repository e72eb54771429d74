#pragma once

#include "geometry/detail/outline.h"

// A map that repeats has a seam, mostly at 180 degrees, where a line or polygon arrives torn.
namespace kelvo::geo {

// `moved` has the vertices of `source` in its own reference. Where an edge is torn by it, the shape is cut at the seam,
// on the edges of the source. False when it is whole. Unless the source `isWhole`, its parts are yet to be joined, for
// which they stay on the grid of the overlay.
bool CutAtSeam(const Shape& source, const Mover& move, bool isWhole, Shape* moved);

// Whether it has vertices on both ends of the map, as a shape that was cut there.
bool LiesOnBothEnds(const Shape& shape, const WorldSpan& world);
// The parts of `moved` that met at the seam of the source become one again, without the vertices that the cut had
// added.
void JoinAtSeam(const Shape& source, const WorldSpan& world, const Mover& move, Shape* moved);

}  // namespace kelvo::geo
