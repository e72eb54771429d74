#pragma once

#include "json/writer.h"
#include "versionmanagement/operation.h"

namespace orvane::versions {

// The conflicts of the version's last reconcile as elements of the open array, one for each class: every row as the
// version, the common ancestor and DEFAULT have it. A state that the caller could not query is left out, and so is a
// conflict of which no state remains. `outputReference` may be null.
void ConflictResponse(const VersionOperation& operation, ISpatialReference* outputReference, JSONWriter& writer);

}  // namespace orvane::versions
