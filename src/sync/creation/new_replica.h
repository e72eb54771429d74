#pragma once

// The road of createReplica that makes a replica which can be synchronised, or registers one that a server holds.

#include "sync/creation/replica_request.h"

namespace orvane {

void CreateReplicaREST(ReplicaRequest& request);

}  // namespace orvane
