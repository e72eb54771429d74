#include "service/response_caching.h"

#include "host/environment.h"
#include "host/stores.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "service/setting_text.h"

namespace orvane {

HRESULT ParseLayerCache(std::string_view text, std::map<int32_t, int32_t>* expirations) {
  ComPtr<IJSONArray> list;
  RETURN_IF_FAILED(ParseJSON(text, list.Out()));
  for (int32_t index = 0; index < list->Count(); ++index) {
    ComPtr<IJSONObject> element;
    RETURN_IF_FAILED(list->Get(index, element.Out()));
    const int32_t id = Member<int32_t>(element, c_id).value_or(-1);
    const int32_t seconds = Member<int32_t>(element, "expiration").value_or(-1);
    if (id >= 0) expirations->emplace(id, seconds < 0 ? 1 : seconds);
  }
  return S_OK;
}

String ResponseCacheServiceKey(std::string_view serviceName, std::string_view serviceId) {
  const bool byId = CurrentDeployment().managedObjectStore && !serviceId.empty();
  return Format("%s/%s", HostName(), byId ? serviceId : serviceName);
}

String ResponseCacheServiceKey(const GraphicOrvane& service) {
  return ResponseCacheServiceKey(ServiceName(), SettingText(service.map.server, c_serviceId).value_or(""));
}

HRESULT InitObjectStoreForResponseCaching(const GraphicOrvane& service) {
  if (!query<IServiceStores>(service.map.server)) return E_UNEXPECTED;
  std::map<int32_t, int32_t> cached = service.settings.layerCacheExpirations;
  std::erase_if(cached, [&](const auto& entry) { return !service.layers.GetLayer(entry.first); });
  std::vector<String> others;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    if (!cached.contains(id)) others.push_back(std::to_string(id));
  }
  Stopwatch watch;
  const int32_t timing = watch.Start();
  const HRESULT set = ResponseCache::SetLayerPolicies(ResponseCacheServiceKey(service), cached);
  if (others.empty()) return set;
  LogTrace("GraphicOrvane::InitObjectStoreForResponseCaching",
           Failed(set)
               ? "QueryResponseCaching - Failed to disable cache for Orvane layers [%s]. Time elapsed : %f Seconds."
               : "QueryResponseCaching - Time taken to disable cache for Orvane layers [%s] : %f Seconds.",
           Join(others, ","), watch.Stop(timing));
  return set;
}

}  // namespace orvane
