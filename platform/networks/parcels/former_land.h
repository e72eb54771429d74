#pragma once

#include "networks/parcels/boundaries.h"

// What the history tells of the land.
namespace kelvo::parcels {

// A loop that a seed is about to fill.
struct Claim {
  const Feature* seed;
  const Shape* land;
};

// The loops of which somebody has drawn a line, if a parcel was there, since it left. In a copy only those of which the
// crew has drawn one: the office may have parcels there, or none with reason. Land that was retired, deleted or
// clipped out is often still enclosed by the lines of its neighbours, and so is land between parcels that came from
// another type, or inside one; neither is a new parcel. A line that is moved stays the same, and so do the pieces of
// one that is split.
std::vector<Shape> WithoutFormerLand(const Ledger& ledger, const FabricClass& polygons, const LineSet& lines,
                                     std::span<const Claim> claims, std::vector<Shape> loops);

// What the parcels held that have been shrunk to seeds, where it meets the boxes. They need their lines to grow again.
Features LandOfSeeds(const Ledger& ledger, const FabricClass& polygons, const Boxes& boxes);

}  // namespace kelvo::parcels
