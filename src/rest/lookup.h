#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "module/platform.h"
#include "service/service_call.h"

// From the ids in an address to the layer that they name.
namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

// Blanks, a sign and digits; what follows does not count, so "12abc" is 12. None without digits or beyond the type.
std::optional<int32_t> StringToLong(std::string_view text);
std::optional<int64_t> StringToInt64(std::string_view text);

// Null when the service has no such layer. E_DATA_LOCKED while it may only be away, since another program makes its
// table anew.
GraphicFeatureLayer* FindDataTable(const GraphicOrvane& service, int32_t id);

// The layer or table of the request's path. E_INVALID_RESOURCE_ID when the path has no number for it, E_INVALIDARG
// with its words when the service has no such layer.
GraphicFeatureLayer& GetDataTable(ServiceCall& call);

// For SOAP and COM methods: an unknown id is reported as E_INVALIDARG under `method`.
GraphicFeatureLayer& GetDataTable(const GraphicOrvane& service, int32_t id, std::string_view method);

// Whether two entries show the same rows, as one that stands twice does. The service must have all of them.
bool HasLayersSharingDataset(const GraphicOrvane& service, std::span<const int32_t> layerIds);

}  // namespace orvane
