#pragma once

// The layers of a source that goes into a layer package. A source is a map, or a layer that holds layers.

#include <string_view>
#include <vector>

#include "map/map.h"

namespace kelvo {

// At every depth, in drawing order. E_NOINTERFACE for what is no source.
HRESULT ListLayers(IUnknown* source, std::vector<ComPtr<IMapLayer>>* layers);
// Of the first layer that shows the dataset, whose qualifiers and case do not count. S_FALSE when none does.
HRESULT LayerNameOf(IUnknown* source, std::string_view dataset, String* layer);

}  // namespace kelvo
