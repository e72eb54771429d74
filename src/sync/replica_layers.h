#pragma once

// Between the datasets of a replica and the layers of the service.

#include "geodatabase/replicas.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

// The layer or table that shows this very dataset. Null for attachments and their relationships, which carry the id of
// their parent, and for what the service does not publish any more.
GraphicFeatureLayer* LayerShowing(const GraphicOrvane& service, const ReplicaDataset& dataset);

// The lowest layer or table that shows the table of that name, case ignored. Without its qualifiers a name counts only
// where it can mean nothing else. Null when there is none.
GraphicFeatureLayer* FindLayerOfTable(const GraphicOrvane& service, std::string_view name);

// Gives the replica's reference the datum transformation to that of each of its classes: the first of the replica's own
// that fits, else the map's.
void SetupSyncGeoTransformations(const GraphicOrvane& service, ReplicaDescription& description);

}  // namespace orvane
