#pragma once

#include "networks/parcels/boundaries.h"

// The numbers of a parcel: what the law says of its area, and what its shape and its lines say.
namespace kelvo::parcels {

// A multiple of a parcel's stated area.
struct AreaShare {
  const Feature* source;
  double factor = 1;
};

// None for a code that is no area unit.
std::optional<Unit> AreaUnitOf(const Variant& code);

// The sum of the shares, in that unit or the one that they have in common. Null when a source has none, a conversion is
// unknown, or nothing is left.
void PutStatedArea(const Feature& parcel, std::span<const AreaShare> shares, int32_t areaUnit);
// In the unit of its stated area where that is known, else in square metres.
void PutCalculatedArea(const Feature& parcel);
// Null unless whole lines with direction and distance make up its outer ring.
void PutMisclose(const Feature& parcel, const LineSet& lines);

}  // namespace kelvo::parcels
