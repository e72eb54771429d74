#pragma once

#include <vector>

#include "geometry/shape.h"
#include "module/platform.h"

// The geometry of a divide: parallel straight lines across one polygon, and the pieces between them.
namespace orvane::parcelfabric {

enum class DivideMethod : int32_t {
  // So many parts of one area.
  ProportionalArea,
  // So many parts of the given area, as far as the land goes, and the rest.
  EqualArea,
  // So many strips of the given width, as far as the land goes, and the rest.
  EqualWidth,
};

inline constexpr int32_t kMostParts = 1000;

struct DivideValues {
  DivideMethod method = DivideMethod::ProportionalArea;
  int32_t count = 0;
  double size = 0;   // square metres or metres
  double angle = 0;  // of the lines: radians, counter-clockwise from east
  // The first part lies on the left of that direction.
  bool leftSide = false;
  // A rest that is no wider than a strip joins the last one.
  bool distributeRemainder = false;
};

// In the polygon's reference, and empty where nothing is to be cut.
struct Division {
  // A polyline with a part for each line, in the order of cutting. They run in the direction of the angle and end on
  // the boundary.
  Shape lines;
  // One more than lines: the rest comes last. They add up to the polygon.
  std::vector<Shape> pieces;
  double remainingArea = kNoOrdinate;  // of the last piece, in square metres
};

// For a polygon of one area, which may have holes. S_FALSE and nothing when a line would not cross it in one stretch:
// a part would then consist of several areas. E_INVALIDARG for more than kMostParts.
HRESULT ComputeDivideLines(const Shape& polygon, const DivideValues& values, Division* division);

}  // namespace orvane::parcelfabric
