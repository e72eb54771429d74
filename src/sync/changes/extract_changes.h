#pragma once

// extractChanges: what has changed in layers since a generation, for clients that keep a copy without being a replica.
// Object ids are answered at once; the rows themselves come from a job, in a file.

#include "service/service_call.h"

namespace orvane {

HRESULT HandleREST_ExtractChanges(ServiceCall& call);

}  // namespace orvane
