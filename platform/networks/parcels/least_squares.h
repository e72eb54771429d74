#pragma once

#include <optional>
#include <span>
#include <vector>

#include "geometry/shape.h"

// The adjustment of a plane network, in metres and radians. Weights are 1 / accuracy squared.
namespace kelvo::parcels {

// Its present place is an observation too, so the system is never singular.
struct Station {
  Vertex place;
  double accuracy = 0;
  bool isHeld = false;
};

struct Observation {
  enum class Kind { Direction, Distance };  // a direction runs clockwise from north

  // Computed less observed.
  double Residual(std::span<const Vertex> places) const;

  Kind kind;
  size_t from, to;
  double value, accuracy;
};

// Gauss-Newton, until no correction is above `convergence`. None when 50 steps do not get there.
std::optional<std::vector<Vertex>> Adjust(std::span<const Station> stations, std::span<const Observation> observations,
                                          double convergence);

}  // namespace kelvo::parcels
