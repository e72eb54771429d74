#pragma once

#include "map/map.h"

// A layer as the map service describes it.
namespace kelvo {

// One whose data cannot be opened has the members that need none.
ComPtr<IJSONObject> DescribeMapLayer(IMap* map, IMapLayer* layer);
// What edits can change: "extent", "timeInfo", "lastEditDate".
ComPtr<IJSONObject> DescribeUpdates(IMapLayer* layer);

}  // namespace kelvo
