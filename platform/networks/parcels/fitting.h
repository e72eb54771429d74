#pragma once

#include "networks/parcels/ledger.h"

namespace kelvo::parcels {

// The polygon that clips these parcels, drawn onto the sides and corners that it all but follows, so that it cuts off
// no hairline parcel.
Shape FittedTo(const Features& parents, const Shape& clipper);

}  // namespace kelvo::parcels
