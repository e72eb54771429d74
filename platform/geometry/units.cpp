/*
 * Finds units of length in PROJ's EPSG database, derives units of area by squaring them, and
 * converts values by their factors.
 */
#include <cstring>

#include "geometry/detail/proj_context.h"
#include "geometry/reference.h"

namespace kelvo {
namespace {

constexpr int32_t kMetre = 9001;
constexpr int32_t kSquareMetre = 109404;
constexpr int32_t kShortSquareMetre = 9;

// A factor of 0 counts as 1, which also keeps Convert from dividing by zero.
double FactorOf(const Unit& unit) { return unit.factor == 0 ? 1 : unit.factor; }

}  // namespace

std::optional<Unit> FindLinearUnit(int32_t code) {
  const char *name = nullptr, *category = nullptr;
  double factor = 0;
  if (!proj_uom_get_info_from_database(geo::ProjContext(), "EPSG", std::to_string(code).c_str(), &name, &factor,
                                       &category) ||
      std::strcmp(category, "linear") != 0) {
    return std::nullopt;
  }
  return Unit{code, factor, name};
}

std::optional<Unit> FindAreaUnit(int32_t code) {
  // Both codes of the square metre lead to the metre; another code is taken as that of the length
  // to be squared.
  const auto linear = FindLinearUnit(code == kSquareMetre || code == kShortSquareMetre ? kMetre : code);
  if (!linear) return std::nullopt;
  Unit unit = SquareOf(*linear);
  // SquareOf turns 9001 into 109404, so a caller who asked for 9 gets his own code back here.
  unit.code = code;
  return unit;
}

Unit SquareOf(const Unit& linear) {
  return {linear.code == kMetre ? kSquareMetre : linear.code, linear.factor * linear.factor,
          linear.name.empty() ? String() : "square " + linear.name};
}

double Convert(double value, const Unit& from, const Unit& to) { return value * FactorOf(from) / FactorOf(to); }

}  // namespace kelvo
