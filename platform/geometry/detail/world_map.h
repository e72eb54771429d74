#pragma once

#include "geometry/shape.h"

// A map of the whole world with bent sides, such as Mollweide's. Shapes are cut for it in degrees that begin and end
// where the map does.
namespace kelvo::geo {

// Those degrees; null for every other reference.
ComPtr<ISpatialReference> DegreesOfMap(ISpatialReference* map);

// For a shape in these degrees that goes to the map: what lies on an end stays on its side.
void KeepOnSides(Shape* degrees);
// For one that comes from it.
void PutOnSides(Shape* degrees);

}  // namespace kelvo::geo
