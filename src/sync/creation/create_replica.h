#pragma once

// createReplica: decides what the caller may have and hands the request to one of its roads: an extract, a
// registration of data that the client holds, or a new replica.

#include "service/service_call.h"

namespace orvane {

HRESULT HandleREST_CreateReplicaOperation(ServiceCall& call);

}  // namespace orvane
