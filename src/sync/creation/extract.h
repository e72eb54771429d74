#pragma once

// The road of createReplica that hands out layers once, with nothing registered: as a geodatabase, as JSON, or in the
// format of a converter.

#include "sync/creation/replica_request.h"

namespace orvane {

void Extract(ReplicaRequest& request);

}  // namespace orvane
