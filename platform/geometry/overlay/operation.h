#pragma once

#include <optional>
#include <vector>

#include "geometry/detail/geos.h"
#include "geometry/overlay/chord_index.h"

// What the operations on shapes share on their way to GEOS and back.
namespace kelvo::geo {

// One overlay on the grid of its operands' reference. Exact arithmetic would not do: the ends of a line that was
// clipped to a polygon are mostly not found on its boundary again.
class Operation {
 public:
  // Throws E_INVALIDARG unless they lie in one reference. The first `sources` give the result its z and m.
  explicit Operation(std::vector<const Shape*> operands, size_t sources = 1);

  // How far the grid may have moved a vertex or an edge.
  double Slack() const { return 1.5 * m_grid; }

  Geom Intersection(const Geom& a, const Geom& b) const;
  Geom Difference(const Geom& a, const Geom& b) const;
  // Polygons are dissolved, lines divided where they meet.
  Geom UnionOf(std::vector<Geom> geometries) const;
  // The closed loops of the lines, each a polygon.
  std::vector<Shape> Faces(std::vector<Geom> lines) const;

  // The members of that type, restored.
  Shape Result(const Geom& geometry, GeometryType type);
  // Gives a shape of x and y alone back what GEOS does not know: the reference, z, m and arcs.
  Shape Restore(Shape plain);

 private:
  void RestoreOrdinates(Shape* shape);
  void RestoreArcs(Shape* shape);

  std::vector<const Shape*> m_operands;
  size_t m_sources;
  ComPtr<ISpatialReference> m_reference;
  double m_grid;
  std::optional<ChordIndex> m_sourceIndex, m_arcIndex;
};

// 1 for points, 2 for lines, 4 for areas; 0 for a shape without a type.
int32_t DimensionOf(const Shape& shape);
// Multipoint, Polyline or Polygon.
GeometryType TypeOfDimension(int32_t dimension);

}  // namespace kelvo::geo
