#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "geometry/shape.h"

// What builds geometry works on the grid of the reference's resolution. Operands lie in one reference (else
// E_INVALIDARG; null matches all), and so does the result. Arcs stay arcs, z and m come from the first operand.
namespace kelvo {

inline constexpr int32_t kPointDimension = 1;
inline constexpr int32_t kLineDimension = 2;
inline constexpr int32_t kAreaDimension = 4;

// For points a polygon counts as its boundary. Nothing in common: an empty shape.
Shape Intersect(const Shape& a, const Shape& b, int32_t dimension);
// Polygons dissolve; lines and points stay as they are, in order, equal ones once. Mixed dimensions: E_INVALIDARG.
Shape Union(std::span<const Shape> shapes);
Shape Difference(const Shape& a, const Shape& b);
// The pieces of a polygon or line by the side of the cutter's direction.
struct CutPieces {
  std::vector<Shape> left, right;
};
// None when the cutter does not split the shape. One in another reference cuts where its edges run. What it leaves
// whole goes to `rest`, or to its side without one.
std::optional<CutPieces> Cut(const Shape& shape, const Shape& cutter, Shape* rest = nullptr);
// Valid rings, outer ones counter-clockwise with their holes clockwise behind them; no repeated vertices, no parts
// without extent. What is valid already keeps its coordinates.
void Simplify(Shape* shape);
// One polyline of all rings.
Shape Boundary(const Shape& polygon);
// The closed loops of the lines, islands as holes.
std::vector<Shape> Polygonise(std::span<const Shape> lines);
// True metres, above 0, in every reference. What the shape's own reference cannot show comes in WGS 84.
Shape Buffer(const Shape& shape, double metres);
// Arcs become chords. 0 is no such limit. The limits give way where they would ask for millions of vertices.
void Densify(Shape* shape, double maxLength, double maxDeviation);
// Douglas-Peucker. The first part keeps at least 2 vertices (a ring 4), other parts that collapse go.
void Generalise(Shape* shape, double offset);
// The outline as seen from above.
Shape Footprint(const Shape& multipatch);
// A closed box as multipatch.
Shape BoundingBox(const Shape& multipatch);

// The geometry of a query, prepared once. It means what it shows in its own reference, whichever that of the rows is.
// Belongs to the thread that made it.
class SpatialTest {
 public:
  // `rows` has the reference of the rows, and perhaps a box in which most of them lie. Throws HResultError.
  SpatialTest(const Shape& filter, SpatialRelation relation, const Envelope& rows = {});
  SpatialTest(SpatialTest&&) noexcept;
  SpatialTest& operator=(SpatialTest&&) noexcept;
  ~SpatialTest();

  // Every row that matches meets this box; empty when none can.
  const Envelope& Bounds() const;
  // No bytes and an empty shape match nothing; corrupt ones are E_INVALID_GEOMETRY.
  bool Matches(std::string_view stored);

 private:
  struct State;
  std::unique_ptr<State> m_state;
};

}  // namespace kelvo
