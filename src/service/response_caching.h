#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "module/platform.h"

// The settings and the store of the cache of query answers.
namespace orvane {

class GraphicOrvane;

// The setting "layerCache", [{"id": 2, "expiration": 60}], as seconds by layer id. Of two elements with one id the
// first counts. Fails for a text that is no JSON array.
std::map<int32_t, int32_t> ParseLayerCache(std::string_view text);

// What a service is called in the response cache. Its id, which may be empty, counts only in a managed object store.
String ResponseCacheServiceKey(std::string_view serviceName, std::string_view serviceId);
// That of the running service: the `service` of its CacheKeys.
String ResponseCacheServiceKey(const GraphicOrvane& service);

// What the trace says of a change of policies. The first two take the ids of the layers that are switched off and the
// seconds, the third the ids of the others.
struct PolicyTrace {
  const char *method, *disabled, *notDisabled, *notEnabled;
};

// Switches caching on for those of the layers that have an expiration, and off for all others.
void SetCachePolicies(std::string_view serviceKey, const std::vector<int32_t>& layerIds,
                      const std::map<int32_t, int32_t>& expirations, const PolicyTrace& trace);

// The same for the layers and tables of the service, by its settings. E_UNEXPECTED for a map service without a host.
void InitObjectStoreForResponseCaching(const GraphicOrvane& service);

}  // namespace orvane
