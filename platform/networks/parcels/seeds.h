#pragma once

#include "networks/parcels/ledger.h"

// A seed stands for a parcel whose lines are being drawn. It has a square inside each part of it.
namespace kelvo::parcels {

// A place inside each part.
std::vector<Vertex> PlacesIn(const Shape& polygon);
Shape SeedIn(const Shape& polygon);

}  // namespace kelvo::parcels
