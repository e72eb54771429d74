#include "service/graphic_orvane.h"

namespace orvane {

HRESULT GetMaxRecordCount(const GraphicOrvane& service, int32_t* count) {
  return service.map.server ? service.map.server->GetMaxRecordCount(0, 0, true, count) : E_POINTER;
}

bool IsResponseCachingEnabledForLayer(const GraphicOrvane& service, int32_t id) {
  return service.settings.layerCacheExpirations.contains(id);
}

bool IsNonVersionedWithoutChangeTracking(const GraphicOrvane& service) {
  return service.data.hasNonVersionedData && !service.data.hasArchivedData;
}

bool HasDateFieldsWithUnknownTimeReference(const GraphicFeatureLayer& layer) {
  return !layer.time.dateFields.empty() && layer.time.isTimeReferenceUnknown;
}

}  // namespace orvane
