#pragma once

#include "service/graphic_orvane.h"
#include "service/start/workspace_environment.h"

// Both fill the registry in the map's order. What cannot be served is left out, with its reason in the log.
namespace orvane {

// Fails only for what no service may start with.
void InitializeLayers(GraphicOrvane& service, WorkspaceCheck check);

void InitializeStandAloneTables(GraphicOrvane& service, WorkspaceCheck check);

// One of them, or a system layer of a network.
void AddLayerOrTable(GraphicOrvane& service, IMapLayer* mapLayer, OrvaneLayerType type, WorkspaceCheck check);

}  // namespace orvane
