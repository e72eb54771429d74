#pragma once

// synchronizeReplica: a client sends the edits of its replica, fetches the server's changes, or both.

#include "service/service_call.h"

namespace orvane {

// It checks the caller's rights itself, since they depend on the direction.
HRESULT HandleREST_SynchronizeReplicaOperation(ServiceCall& call);

}  // namespace orvane
