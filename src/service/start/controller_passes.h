#pragma once

#include "service/graphic_orvane.h"
#include "service/start/workspace_environment.h"

// The networks, topologies and parcel fabrics of the map become layers of the service.
namespace orvane {

// In the pass over the map's layers, for one that answers IControllerLayer.
void InitializeControllerLayer(GraphicOrvane& service, IMapLayer* mapLayer);

// Once all layers and tables are there: adds the system layers of a network, finds the layers in their roles, and
// removes what may not stay. After a failure the service does not start.
void DoControllerLayerSpecificInitializations(GraphicOrvane& service, WorkspaceCheck check);

}  // namespace orvane
