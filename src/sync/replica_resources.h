#pragma once

// The replicas that a caller has with the service: their list, each one's description, and their end.

#include "service/service_call.h"

namespace orvane {

HRESULT HandleREST_ReplicasResource(ServiceCall& call);
HRESULT HandleREST_ReplicaResource(ServiceCall& call);
HRESULT HandleREST_UnregisterReplicaOperation(ServiceCall& call);

struct ReplicaListParameters;
extern const ParameterTable<ReplicaListParameters> kReplicaListParameters;
struct UnregisterParameters;
extern const ParameterTable<UnregisterParameters> kUnregisterParameters;

}  // namespace orvane
