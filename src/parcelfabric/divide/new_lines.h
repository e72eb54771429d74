#pragma once

#include "module/platform.h"
#include "networks/parcels.h"

namespace orvane::parcelfabric {

// Makes a line of the parent's type from each piece of `lines` that lies in the parent, and a point at each end where
// no current one is. `direction` is written as surveyed; lines are turned to run along `referenceAngle`; either may be
// NaN. Without a record, or a class for the lines, nothing is written. Writes in the caller's edit, and may throw.
HRESULT AddParcelLinesAndPoints(const Shape& lines, IParcelFabric* fabric, const Guid& record, IRow* parent,
                                double direction, double referenceAngle);

}  // namespace orvane::parcelfabric
