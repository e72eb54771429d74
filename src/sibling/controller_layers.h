#pragma once

#include "map/map_server.h"
#include "module/platform.h"
#include "networks/controller.h"

// A sibling server works on the first topology and the first parcel fabric that the map shows.
namespace orvane {

inline constexpr HRESULT E_LAYER_MISSING = ResultOf(0x8007139F);

// In the map's own version. Null when no layer shows one of that type.
ComPtr<IControllerDataset> FindShownController(IMapServer* map, DatasetType type);
// The same dataset in a version. E_LAYER_MISSING for null.
ComPtr<IControllerDataset> OpenControllerIn(IWorkspace* version, IControllerDataset* shown);

}  // namespace orvane
