#pragma once

#include "geodatabase/table.h"
#include "parcelfabric/divide/division.h"

// The division of polygons that stand in a table. Nothing is written.
namespace orvane::parcelfabric {

struct PolygonsToDivide {
  IdSet objectIds;
  // For the rows in ascending order: where one has several areas, the outer ring of that to divide. Without any, such
  // a polygon is refused.
  std::vector<int32_t> partIndexes;
  // False: the polygons are only read.
  bool computeLines = true;
  DivideValues values;
  // A polygon without arcs gets ten times its vertices first.
  bool densify = false;
  // In which they are divided and given out; null for the table's.
  ComPtr<ISpatialReference> reference;
};

struct DividedPolygon : Division {
  Shape polygon;
};

// A result for each row that has a polygon. S_FALSE when there is none, and when a line does not cross its polygon in
// one stretch: that ends the list.
HRESULT CalculateDivideLinesForPolygons(ITable* parcels, const PolygonsToDivide& what, bool* missedCrossing,
                                        std::vector<DividedPolygon>* results);

}  // namespace orvane::parcelfabric
