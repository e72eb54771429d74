#pragma once

#include "writers/layer_description.h"

namespace orvane {

// The description, with limits, of each entry of the map service's two lists that the service publishes: layers, then
// tables. Either list may be null.
ComPtr<IJSONArray> WriteLayersAndTables(const GraphicOrvane& service, IJSONArray* mapLayers, IJSONArray* mapTables,
                                        const DescriptionOptions& options);

// Adds "relationships": those of the service, by ascending id; those that lead to asset maps only with `includeAll`.
void WriteServiceRelationships(const GraphicOrvane& service, IJSONObject* json, bool includeAll = false);

}  // namespace orvane
