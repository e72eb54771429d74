#include "query/execution.h"

#include "layer/graphic_feature_layer.h"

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

}  // namespace orvane
