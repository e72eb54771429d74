#pragma once

#include "service/graphic_orvane.h"

// What the service learns at its start about the workspace of its layers.
namespace orvane {

// Whether a layer from a second workspace is refused, or let in without counting for the facts of the data.
enum class WorkspaceCheck { Strict, Tolerant };

// The first layer or table fixes the service's workspace; each adds what is true of its data. A refused one (E_FAIL,
// with the reason) changes nothing.
void InitializeWorkspaceEnvironment(DataFacts& data, const GraphicFeatureLayer& layer, WorkspaceCheck check);

// Fills the map of `service.data` that leads from the name of a dataset to its layer.
void CollectTableNames(GraphicOrvane& service);

}  // namespace orvane
