#pragma once

#include "service/graphic_orvane.h"

// What ConnectToMap goes through, in this order. What cannot be served is left out, with its reason in the log; after
// an exception the service does not start.
namespace orvane {

// Whether a layer from a second workspace is refused, or let in without counting for the facts of the data.
enum class WorkspaceCheck { Strict, Tolerant };

// Both fill the registry in the map's order.
void InitializeLayers(GraphicOrvane& service, WorkspaceCheck check);
void InitializeStandAloneTables(GraphicOrvane& service, WorkspaceCheck check);
// One of them, or a system layer of a network.
void AddLayerOrTable(GraphicOrvane& service, IMapLayer* mapLayer, OrvaneLayerType type, WorkspaceCheck check);
// The first layer or table fixes the service's workspace; each adds what is true of its data. A refused one (E_FAIL,
// with the reason) changes nothing.
void InitializeWorkspaceEnvironment(DataFacts& data, const GraphicFeatureLayer& layer, WorkspaceCheck check);

// The networks, topologies and parcel fabrics of the map become layers of the service. First in the pass over the map's
// layers, for one that answers IControllerLayer.
void InitializeControllerLayer(GraphicOrvane& service, IMapLayer* mapLayer);
// Once all layers and tables are there: adds the system layers of a network, finds the layers in their roles, and
// removes what may not stay.
void DoControllerLayerSpecificInitializations(GraphicOrvane& service, WorkspaceCheck check);

// Takes from every layer and table the relations that lead out of the service, and enters the others into the
// service's relationships, each once.
void ScrutinizeRelations(GraphicOrvane& service);

// Fills the map of `service.data` that leads from the name of a dataset to its layer.
void CollectTableNames(GraphicOrvane& service);

// Decides from the history that the tables keep whether, and in which model, they could be synchronised, and says so
// in `service.info`.
void InitializeSyncAndDataFlags(GraphicOrvane& service);

// Fills the rest of `service.info` from the map, the settings and the registries.
void DescribeService(GraphicOrvane& service);

}  // namespace orvane
