#pragma once

#include "geometry/shape.h"

namespace kelvo::geo {

// Projects to an equal-area reference in metres around the shape, whose own reference must be usable.
HRESULT ToLocal(Shape* shape);
// Edges that are straight on one side are bent on the other, so long ones are divided first. E_INVALIDARG for a shape
// without a place in the target.
HRESULT ProjectFinely(Shape* shape, ISpatialReference* to);

}  // namespace kelvo::geo
