#pragma once

#include <map>
#include <string_view>

#include "module/platform.h"

// The settings and the store of the cache of query answers.
namespace orvane {

class GraphicOrvane;

// The setting "layerCache", [{"id": 2, "expiration": 60}], as seconds by layer id. Of two elements with one id the
// first counts. Fails for a text that is no JSON array.
HRESULT ParseLayerCache(std::string_view text, std::map<int32_t, int32_t>* expirations);

// What a service is called in the response cache. Its id, which may be empty, counts only in a managed object store.
String ResponseCacheServiceKey(std::string_view serviceName, std::string_view serviceId);
// That of the running service: the `service` of its CacheKeys.
String ResponseCacheServiceKey(const GraphicOrvane& service);

// Switches caching on for the layers and tables that the settings list, and off for all others. E_UNEXPECTED for a map
// service without a host.
HRESULT InitObjectStoreForResponseCaching(const GraphicOrvane& service);

}  // namespace orvane
