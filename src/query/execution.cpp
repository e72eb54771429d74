#include "query/execution.h"

#include "layer/graphic_feature_layer.h"
#include "service/graphic_orvane.h"

namespace orvane {

HRESULT GetRecordLimit(const GraphicFeatureLayer& layer, const QueryFilter& filter, int32_t* limit, int32_t resultType,
                       bool returnGeometry) {
  if (filter.count > 0) {
    *limit = static_cast<int32_t>(std::min<int64_t>(filter.count, INT32_MAX));
    return S_OK;
  }
  const bool countsAsTable = !returnGeometry && resultType == kStandardResult;
  const GeometryType type = countsAsTable ? GeometryType::None : layer.geometry.geometryType;
  return layer.source.mapServer->GetMaxRecordCount(static_cast<int32_t>(type), resultType, true, limit);
}

ComPtr<ISpatialReference> ChooseOutputReference(const GraphicOrvane& service, ISpatialReference* wanted,
                                                std::string_view method) {
  if (IsUsable(wanted)) return wanted;
  LogStep(method, "Invalid Spatial Reference; will use Map's Spatial Reference for the query on layers.");
  return service.info->spatialReference;
}

bool IsBudgetSpent(int32_t budget, std::string_view method) {
  if (budget > 0) return false;
  LogWarning(method, "MaxRecordCount limit reached; ignoring any remaining  objects in the query result.");
  return true;
}

}  // namespace orvane
