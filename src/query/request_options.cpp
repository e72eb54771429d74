#include "query/request_options.h"

#include "rest/rest_parameters.h"

namespace orvane {

FeatureOptions FeatureOptionsOf(const ZRNRestParameters& parameters) {
  FeatureOptions options;
  options.returnZ = parameters.returnZ;
  options.returnM = parameters.returnM;
  options.returnTrueCurves = parameters.returnTrueCurves;
  options.geometryPrecision = parameters.geometryPrecision;
  options.multipatchOption = static_cast<int32_t>(parameters.multipatchOption);
  return options;
}

DataObjectOptions DataObjectOptionsOf(const ZRNRestParameters& parameters, int32_t maxRecordCount) {
  DataObjectOptions options;
  options.maxRecordCount = maxRecordCount;
  options.densifyTrueCurves = !parameters.returnTrueCurves;
  options.maxAllowableOffset = parameters.maxAllowableOffset;
  options.multipatchOption = parameters.multipatchOption;
  options.formatOf3DObjects = parameters.formatOf3DObjects;
  return options;
}

}  // namespace orvane
