#pragma once

// Replicas of data that the client holds already: nothing is copied, and the answer only tells who the replica is.

#include "sync/creation/replica_request.h"

namespace orvane {

class ResultFiles;

// The road of createReplica for a copy of another replica's file, which then synchronises on its own.
void RegisterReplicaByReference(ReplicaRequest& request);

// For a replica that has just been registered. It is unregistered again when the answer fails.
void AnswerRegistration(const ReplicaRequest& request, const String& replicaId, ResultFiles& files);

}  // namespace orvane
