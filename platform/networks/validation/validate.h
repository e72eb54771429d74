#pragma once

#include "networks/topology.h"

namespace kelvo::validation {

// The work of ITopology::Validate, inside its savepoint.
void Validate(ITopology* topology, Shape area, Envelope* validated);

}  // namespace kelvo::validation
