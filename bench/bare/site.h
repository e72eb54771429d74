#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace bare {

// ETRS89 / UTM zone 32N.
inline constexpr int32_t kReference = 25832;

// A million cells with one site in each.
inline constexpr int kCellsOfSide = 1000, kSites = kCellsOfSide * kCellsOfSide;
inline constexpr double kCellSize = 100, kWest = 450'000, kSouth = 5'800'000;

// The row of all figures. With object id and global id it has ten fields.
struct Site {
  double x, y;
  std::string name, category, note;
  int64_t rating, visitors;
  double height, price;
  int64_t opened;  // Milliseconds since 1970.
};

// Always the same. Neighbours in this order lie far apart on the map, as in data that has grown over time.
std::vector<Site> MakeSites(int first, int count);

// "2001-02-03T04:05:06.000Z"
std::string DateText(int64_t milliseconds);

}  // namespace bare
