#pragma once

#include "map/map_server.h"
#include "module/platform.h"
#include "networks/controller.h"

// A sibling server works on the first topology and the first parcel fabric that the map shows.
namespace orvane {

inline constexpr HRESULT E_LAYER_MISSING = ResultOf(0x8007139F);

// In the map's own version. S_FALSE and null when no layer shows one of that type.
HRESULT FindShownController(IMapServer* map, DatasetType type, IControllerDataset** dataset);
// The same dataset in a version. E_LAYER_MISSING for null.
HRESULT OpenControllerIn(IWorkspace* version, IControllerDataset* shown, IControllerDataset** dataset);

}  // namespace orvane
