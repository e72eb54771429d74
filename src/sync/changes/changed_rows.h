#pragma once

// The changes of layers as features and attachments, in a result file.

#include "sync/changes/ranges.h"

namespace orvane {

// The ranges are settled. The answer tells whether anything has changed, and where the file is.
void ExtractChanges(GraphicOrvane& service, const ZRNSyncRESTParameters& parameters,
                    std::span<const LayerGenerationRange> ranges, JSONWriter& answer);

}  // namespace orvane
