#pragma once

#include <cmath>

#include "geometry/encoding.h"

// Coordinates as whole numbers of a grid.
namespace kelvo::geo {

inline constexpr int64_t kUnsetCell = -(int64_t{1} << 53);
// The difference of two cells still fits 64 bits.
inline constexpr double kLargestCell = 0x1p61;

// `axis` is 0 to 3 for x, y, z and m.
inline int64_t CellOf(const Grid& grid, int axis, double value) {
  if (std::isnan(value)) return kUnsetCell;
  const double cell = (value - grid.translate[axis]) / grid.scale[axis];
  if (!(std::abs(cell) < kLargestCell)) Fail(E_INVALIDARG, "A coordinate is too large for the grid.");
  return static_cast<int64_t>(cell + std::copysign(0.5, cell));
}

inline double ValueOf(const Grid& grid, int axis, int64_t cell) {
  if (cell == kUnsetCell) return kNoOrdinate;
  // Dividing by 10,000 gives the decimal number that was meant; multiplying by 0.0001 often misses it by one bit.
  const double cellsOfUnit = std::round(1 / grid.scale[axis]);
  const bool divides = std::abs(cellsOfUnit * grid.scale[axis] - 1) < 1e-15;
  return (divides ? cell / cellsOfUnit : cell * grid.scale[axis]) + grid.translate[axis];
}

// The grid of a compact buffer, from the decimals of xy, z and m.
Grid DecimalGrid(const int8_t (&decimals)[3]);

inline constexpr uint8_t kCompactTypeBits = 15, kCompactZ = 16, kCompactM = 32, kCompactArcs = 64;

}  // namespace kelvo::geo
