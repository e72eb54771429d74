#pragma once

#include <optional>
#include <string_view>

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

// Blanks, a sign and digits; what follows does not count, so "12abc" is 12. None without digits or beyond the type.
std::optional<int32_t> StringToLong(std::string_view text);
std::optional<int64_t> StringToInt64(std::string_view text);

// The id that the request's path has behind that collection: "17" of "features" for layers/3/features/17. Empty
// when the path has no such collection.
std::string_view ResourceId(const RestCall& call, const char* collection);

// The layer or table of the request's path. E_INVALID_RESOURCE_ID when the path has no number for it, E_INVALIDARG
// with its words when the service has no such layer.
HRESULT GetDataTable(RestCall& call, GraphicFeatureLayer** layer);

// For SOAP and COM methods: an unknown id is reported as E_INVALIDARG under `method`.
HRESULT GetDataTable(const GraphicOrvane& service, int32_t id, std::string_view method, GraphicFeatureLayer** layer);

}  // namespace orvane
