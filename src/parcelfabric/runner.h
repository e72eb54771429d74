#pragma once

#include "parcelfabric/parcel_server.h"

namespace orvane::parcelfabric {

// The handler of every operation: reads and checks the request, then submits it as a job or runs it as one edit in the
// client's version and session. A preview is the same edit, undone.
void RunOperation(Call& call);

// The gate: the operation's word must be among the capabilities, and the caller must have the right to edit.
void CheckCapabilities(Call& call);

}  // namespace orvane::parcelfabric
