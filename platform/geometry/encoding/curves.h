#pragma once

#include <vector>

#include "geometry/shape.h"

// What the readers of shapes share: curves, and the checks at the end.
namespace kelvo::geo {

// A curve of a request, in place of the straight piece behind the vertex `after`.
struct Curve {
  uint32_t after = 0;
  // A cubic Bézier curve has 4: two control points. An ellipse has 6: centre x and y, major half axis, ratio,
  // rotation in degrees, clockwise.
  std::vector<double> numbers;
};

// The last step of every reader of requests: checks the shape and makes circular arcs of its curves. E_INVALIDARG for
// anything wrong.
void FinishRequestShape(std::vector<Curve> curves, Shape* shape);

}  // namespace kelvo::geo
