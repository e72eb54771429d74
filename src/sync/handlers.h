#pragma once

#include "json/parameters.h"
#include "service/service_call.h"

// The operations on replicas, and on changes for clients that keep a copy without being one.
namespace orvane {

// changes/extract_changes.cpp. Object ids are answered at once; the rows themselves come from a job, in a file.
void HandleREST_ExtractChanges(ServiceCall& call);

// creation/create_replica.cpp. It decides what the caller may have and hands the request to one of its roads: an
// extract, a registration of data that the client holds, or a new replica.
void HandleREST_CreateReplicaOperation(ServiceCall& call);

// exchange/synchronize_replica.cpp. A client sends the edits of its replica, fetches the server's changes, or both. It
// checks the caller's rights itself, since they depend on the direction.
void HandleREST_SynchronizeReplicaOperation(ServiceCall& call);

// replica_resources.cpp. The replicas that a caller has with the service: their list, each one's description, and their
// end.
void HandleREST_ReplicasResource(ServiceCall& call);
void HandleREST_ReplicaResource(ServiceCall& call);
void HandleREST_UnregisterReplicaOperation(ServiceCall& call);

struct ReplicaListParameters;
extern const ParameterTable<ReplicaListParameters> kReplicaListParameters;
struct UnregisterParameters;
extern const ParameterTable<UnregisterParameters> kUnregisterParameters;

}  // namespace orvane
