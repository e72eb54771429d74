#pragma once

#include <span>

#include "geodatabase/table.h"
#include "parcelfabric/divide/division.h"

namespace orvane::parcelfabric {

// Shares out the parent's stated area, which is a legal value and never measured anew: evenly, or so that each part has
// the area that was asked for, in `partAreaUnit`, and one parcel the rest. Strips get none, and neither does anybody
// where the parent has none or that unit is unknown. All get their calculated area. May throw.
HRESULT UpdateArea(IRow* parent, std::span<const ComPtr<IRow>> newParcels, const DivideValues& values,
                   int32_t partAreaUnit);

}  // namespace orvane::parcelfabric
