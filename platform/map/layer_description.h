#pragma once

#include "map/map.h"

// A layer as the map service describes it.
namespace kelvo {

HRESULT DescribeMapLayer(IMap* map, IMapLayer* layer, IJSONObject* json);
// What edits can change: "extent", "timeInfo", "lastEditDate".
HRESULT DescribeUpdates(IMapLayer* layer, IJSONObject* json);

}  // namespace kelvo
