#pragma once

// The layers of an extract as the converters take them: the same rows that a geodatabase would hold, but as filters on
// the service's own tables.

#include "converters/conversion.h"
#include "sync/creation/replica_request.h"

namespace orvane {

std::vector<ExportedLayer> ChooseExportedLayers(const ReplicaRequest& request, const ReplicaPlan& plan);

}  // namespace orvane
