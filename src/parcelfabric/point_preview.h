#pragma once

#include "networks/parcel_operations.h"
#include "sibling/sibling_server.h"

namespace orvane::parcelfabric {

// What a merge of points would do: adds its two flags, and as "pbfResponse" a LayerEditCollection with one layer edit
// for each new shape. Rows that no layer shows the caller are left out. Throws.
void AddPreview(const SiblingServer& server, const parcels::MergedPoints& merged, IJSONObject* answer);

}  // namespace orvane::parcelfabric
