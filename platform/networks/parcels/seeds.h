#pragma once

#include "networks/parcels/ledger.h"

// A seed stands for a parcel whose lines are being drawn. It has a square inside each part of it, and on both sides of
// a passage that these lines may close.
namespace kelvo::parcels {

// A place inside each part.
std::vector<Vertex> PlacesIn(const Shape& polygon);
Shape SeedIn(const Shape& polygon);

}  // namespace kelvo::parcels
