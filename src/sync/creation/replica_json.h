#pragma once

// A replica or an extract as one JSON document.

#include "json/writer.h"
#include "sync/creation/replica_request.h"

namespace orvane {

class ResultFiles;

// `file` is the copy that the platform has made, and `replica` its record there. Attachments that go by address are
// made in `files`.
void WriteReplicaData(const ReplicaRequest& request, const Replica& replica, IWorkspace* file, ResultFiles& files,
                      JSONWriter& writer);

}  // namespace orvane
