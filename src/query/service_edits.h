#pragma once

#include <span>
#include <vector>

#include "geodatabase/dataset.h"
#include "geometry/reference.h"
#include "json/document.h"
#include "module/platform.h"

// What an operation has just edited, in the service's own JSON: the bodies of IOrvaneReturnServiceEdits.
namespace orvane {

class GraphicOrvane;

// S_FALSE and -1 for a dataset that no layer or table shows.
HRESULT GetLayerIdOfDataset(const GraphicOrvane& service, IDataset* dataset, int32_t* id);
// Those that have such an id, in their order. S_FALSE and none where layers share a dataset: then no dataset has one.
HRESULT FilterEditedDatasets(const GraphicOrvane& service, std::span<const ComPtr<IDataset>> edited,
                             std::vector<ComPtr<IDataset>>* published);

// "spatialReference", "adds", "updates" and "deletes" of one edited dataset; without a usable reference in the map's.
// Only rows that a query would show the caller: one that has left its sight is a delete, one that has entered it an
// add. Whether the caller may query at all is not asked here. Each row takes one of `budget`. S_FALSE and no object
// when nothing was edited, and when a row is left over, which `exceeded` tells.
HRESULT GetEditedFeatures(GraphicOrvane& service, IDataset* dataset, ISpatialReference* reference, int32_t* budget,
                          bool* exceeded, int32_t multipatchOption, IJSONObject** features);

}  // namespace orvane
