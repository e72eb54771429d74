#pragma once

#include <random>
#include <vector>

#include "networks/topology.h"
#include "support/plans.h"

// Land for the tests of topologies and fabrics.
namespace kelvo::test {

// A place on earth: tests give metres from its corner, whatever the unit of the reference.
struct Ground {
  const char* name;
  int32_t code;
  Vertex corner;
  double unitsOfMetre;
  // Its shapes have heights, which rise by so much for each metre to the east.
  double slope = 0;

  Vertex At(double x, double y) const {
    return {corner.x + x * unitsOfMetre, corner.y + y * unitsOfMetre, corner.z + x * slope};
  }
  Shape Place(Shape shape) const;
};

inline void PrintTo(const Ground& ground, std::ostream* out) { *out << ground.name; }

inline constexpr Ground kMetres{"Metres", 25832, {500'000, 5'500'000}, 1};
inline constexpr Ground kFeet{"Feet", 2222, {700'000, 900'000}, 1 / 0.3048};
inline constexpr Ground kDegrees{"Degrees", 4326, {9, 50}, 1 / 111'319.49};
inline constexpr Ground kHillside{"Hillside", 25832, {500'000, 5'500'000, 100}, 1, 0.1};

Variant AsValue(const Shape& shape);
std::vector<Shape> ShapesIn(ITable* table, std::string_view where = {});

// The polygon in so many pieces, by slanting cuts through one piece at a time: the neighbours get no vertex there.
std::vector<Shape> CutUp(const Shape& polygon, size_t count, std::mt19937& random);

ComPtr<ITopology> TopologyOf(ITable* member);
// "KIND ORIGIN DESTINATION" and the place of a point, the length of a line or the area of a polygon; sorted.
std::vector<String> ErrorsOf(ITopology* topology);
// After validating everything.
std::vector<String> Validated(ITopology* topology);

}  // namespace kelvo::test
