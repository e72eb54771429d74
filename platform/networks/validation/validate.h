#pragma once

#include "networks/topology.h"

namespace kelvo::validation {

// The work of ITopology::Validate, inside its savepoint.
Envelope Validate(ITopology* topology, Shape area);

}  // namespace kelvo::validation
