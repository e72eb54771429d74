#pragma once

// Attribute rules may read other tables. A replica that takes rules along must take those tables too.

#include <vector>

#include "geodatabase/types.h"
#include "module/platform.h"

namespace orvane {

class GraphicOrvane;

// Appends the layers that the rules of the listed ones read, and those that theirs read, unless `data` leaves rules
// out. E_FAIL, and the list as it was, when a rule reads a table that the service does not publish.
void AddLayersOfAttributeRules(const GraphicOrvane& service, SyncDataOptions data, std::vector<int32_t>& layerIds);

}  // namespace orvane
