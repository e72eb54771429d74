#pragma once

#include "geometry/shape.h"

namespace kelvo::geo {

// Projects to an equal-area reference in metres around the shape, whose own reference must be usable.
void ToLocal(Shape* shape);

}  // namespace kelvo::geo
