#pragma once

#include "map/map_server.h"
#include "module/platform.h"
#include "networks/parcel_operations.h"

namespace orvane::parcelfabric {

// What a merge of points would do: adds its two flags, and as "pbfResponse" a LayerEditCollection with one layer edit
// for each new shape. Rows that a query would hide from the caller are left out. Throws.
void AddPreview(IMapServer* map, const parcels::MergedPoints& merged, IJSONObject* answer);

}  // namespace orvane::parcelfabric
