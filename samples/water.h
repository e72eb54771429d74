#pragma once

#include "geodatabase/workspace.h"

// The rows of Lindwell's water network, whose tables come from water.plan.json.
namespace kelvo::water {

// Throws HResultError.
void AddRows(IWorkspace* workspace);

}  // namespace kelvo::water
