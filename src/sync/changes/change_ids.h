#pragma once

// The changes of layers as object ids.

#include "sync/changes/ranges.h"

namespace orvane {

// The ranges are settled.
void ExtractChangesIDs(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters,
                       std::span<const LayerGenerationRange> ranges, JSONWriter& answer);

}  // namespace orvane
