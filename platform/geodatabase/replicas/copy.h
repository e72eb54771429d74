#pragma once

#include "geodatabase/replicas/scope.h"

namespace kelvo::replicas {

// Gives an empty geodatabase the classes, relationships and rows of the scope as of the replica's generation. For a
// replica that synchronises they get nothing that plain SQLite could not keep up. The answer is the replica as the
// file is to know it.
Replica CopyInto(IWorkspace& file, Scope& scope, const Replica& replica, const ReplicaOptions& options);

// The description of a share's class in a copy: without history, and without all that needs a field that stays behind.
TableInfo DescribeCopy(const Share& share, SyncDataOptions data, bool synchronises);

}  // namespace kelvo::replicas
