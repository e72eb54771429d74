#pragma once

#include "geodatabase/table.h"
#include "map/map_server.h"
#include "module/platform.h"

// Giving up a version's changes of rows is an edit of these rows, so the rules of the feature service hold for it.
namespace orvane::versions {

// `table` is the layer's, in the version. E_ACCESSDENIED for a row that the caller may not update, or that would go
// and that he may not delete; the edit must then be undone.
void RestoreCallersRows(IMapServer* map, int32_t layerId, ITable* table, const IdSet& ids);

}  // namespace orvane::versions
