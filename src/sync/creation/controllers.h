#pragma once

// What a replica or an extract takes of networks, fabrics and topologies. The sync data options decide.

#include "controllers/controller_layer.h"
#include "sync/creation/datasets.h"

namespace orvane {

// A fabric or a whole network that is listed brings the layers that it is made of.
void AddLayersOfControllers(const GraphicOrvane& service, SyncDataOptions data, std::vector<int32_t>& layerIds);

// For a listed controller layer. Nothing happens when the options leave it out.
void AddControllerReplicaDataset(const OrvaneControllerLayer& layer, SyncDataFormat format,
                                 ReplicaDescription& description);

// For any other listed layer. False for one of the network's own that is passed over.
bool CheckSystemTableSyncOption(const GraphicOrvane& service, const GraphicFeatureLayer& layer, SyncDataOptions data);

// After the listed layers: the network's own tables, and for a subset the sources that were not listed, without rows.
void AddUtilityNetworkDatasets(const GraphicOrvane& service, ReplicaDatasets& datasets,
                               ReplicaDescription& description);

// After all datasets: an area may cut through parcels, which come whole, and so must their lines and points.
void TakeWholeParcels(const GraphicOrvane& service, ReplicaDescription& description);

}  // namespace orvane
