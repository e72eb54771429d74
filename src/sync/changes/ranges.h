#pragma once

// The stretch of history that extractChanges reads of each layer, and the rows of it that the caller may see.

#include <span>
#include <vector>

#include "json/writer.h"
#include "layer/query_preparation.h"
#include "sync/sync_parameters.h"

namespace orvane {

class GraphicOrvane;

// Changes after the first generation, up to and with the second.
struct LayerGenerationRange {
  int32_t layerId = -1;
  Moment fromGen = -1, toGen = -1;
  bool upperMomentGiven = false;
};

// Drops layers that the service does not have, and ends each range no later than now, which is the same for all: every
// edit up to it is committed, and every later one lies after it. A range that history cannot tell is refused, since
// "no changes" would have the client skip them for ever.
std::vector<LayerGenerationRange> SettleRanges(const GraphicOrvane& service, std::vector<LayerGenerationRange> ranges);

// The layer in the request's version, with the filter of any query. Refuses a range that this version cannot tell.
PreparedQuery PrepareChanges(const GraphicFeatureLayer& layer, const ZRNSyncRESTParameters& parameters,
                             const LayerGenerationRange& range, ISpatialReference* outputReference);

// "layerServerGens": where each layer's next range begins.
void WriteLayerServerGens(std::span<const LayerGenerationRange> ranges, JSONWriter& writer);

}  // namespace orvane
