#pragma once

#include <string_view>

#include "geodatabase/types.h"

// The types of map layer that show a network, a topology or a parcel fabric.
namespace kelvo {

// AnyDataset for the type of any other layer.
DatasetType ControllerShownBy(std::string_view layerType);
// Empty for a dataset that controls nothing.
std::string_view LayerTypeFor(DatasetType controller);

// The two kinds whose own tables are served under fixed ids, so that a map has room for one of them.
constexpr bool HasSystemLayers(DatasetType controller) {
  return controller == DatasetType::UtilityNetwork || controller == DatasetType::TraceNetwork;
}

}  // namespace kelvo
