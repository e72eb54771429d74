#pragma once

#include "geodatabase/workspace.h"

namespace kelvo::cadastre {

// Three fields north of the sample town, built from their surveyed lines under one record. The fabric comes from
// cadastre.plan.json. Throws HResultError.
void AddRows(IWorkspace* workspace);

}  // namespace kelvo::cadastre
