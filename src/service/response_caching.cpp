#include "service/response_caching.h"

#include "host/environment.h"
#include "host/stores.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "service/setting_text.h"

namespace orvane {

std::map<int32_t, int32_t> ParseLayerCache(std::string_view text) {
  const ComPtr<IJSONArray> list = ParseJSON<IJSONArray>(text);
  std::map<int32_t, int32_t> expirations;
  for (int32_t index = 0; index < list->Count(); ++index) {
    ComPtr<IJSONObject> element;
    list->Get(index, &element);
    const int32_t id = Member<int32_t>(element, c_id).value_or(-1);
    const int32_t seconds = Member<int32_t>(element, "expiration").value_or(-1);
    if (id >= 0) expirations.emplace(id, seconds < 0 ? 1 : seconds);
  }
  return expirations;
}

String ResponseCacheServiceKey(std::string_view serviceName, std::string_view serviceId) {
  const bool byId = CurrentDeployment().managedObjectStore && !serviceId.empty();
  return Format("%s/%s", HostName(), byId ? serviceId : serviceName);
}

String ResponseCacheServiceKey(const GraphicOrvane& service) {
  return ResponseCacheServiceKey(ServiceName(), SettingText(service.map.server, c_serviceId).value_or(""));
}

void SetCachePolicies(std::string_view serviceKey, const std::vector<int32_t>& layerIds,
                      const std::map<int32_t, int32_t>& expirations, const PolicyTrace& trace) {
  std::map<int32_t, int32_t> cached;
  std::vector<String> enabled, disabled;
  for (const int32_t id : layerIds) {
    if (expirations.contains(id)) cached[id] = expirations.at(id);
    (cached.contains(id) ? enabled : disabled).push_back(std::to_string(id));
  }
  Stopwatch watch;
  const int32_t timing = watch.Start();
  const HRESULT set = Guarded([&] { ResponseCache::SetLayerPolicies(serviceKey, cached); });
  if (!disabled.empty()) {
    LogTrace(trace.method, Failed(set) ? trace.notDisabled : trace.disabled, Join(disabled, ","), watch.Stop(timing));
  }
  if (Failed(set)) LogTrace(trace.method, trace.notEnabled, Join(enabled, ","));
  ThrowIfFailed(set);
}

void InitObjectStoreForResponseCaching(const GraphicOrvane& service) {
  constexpr PolicyTrace kTrace = {
      "GraphicOrvane::InitObjectStoreForResponseCaching",
      "QueryResponseCaching - Time taken to disable cache for Orvane layers [%s] : %f Seconds.",
      "QueryResponseCaching - Failed to disable cache for Orvane layers [%s]. Time elapsed : %f Seconds.",
      "QueryResponseCaching - Failed to enable cache for layers."};
  if (!query<IServiceStores>(service.map.server)) Fail(E_UNEXPECTED);
  std::vector<int32_t> ids;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) ids.push_back(id);
  SetCachePolicies(ResponseCacheServiceKey(service), ids, service.settings.layerCacheExpirations, kTrace);
}

}  // namespace orvane
