#pragma once

#include "geodatabase/known_structure.h"
#include "geodatabase/workspace.h"
#include "module/platform.h"

namespace orvane {

// For each server of a service, before a request. Fails when the file was removed or replaced, or has another structure
// than the server has learnt: the host then builds the service anew.
void CheckStructure(IWorkspace& workspace, KnownStructure& known);

}  // namespace orvane
