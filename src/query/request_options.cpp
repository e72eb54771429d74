/*
 * Copies a request's shape parameters into the options for writers and for data objects; options
 * not set here keep their defaults.
 */
#include "query/request_options.h"

namespace orvane {

FeatureOptions FeatureOptionsOf(const ShapeParameters& parameters) {
  FeatureOptions options;
  options.returnZ = parameters.returnZ;
  options.returnM = parameters.returnM;
  options.returnTrueCurves = parameters.returnTrueCurves;
  options.geometryPrecision = parameters.Decimals();
  // The writers' options hold this choice as a plain integer, those for data objects as its own
  // type.
  options.multipatchOption = static_cast<int32_t>(parameters.Multipatch());
  return options;
}

DataObjectOptions DataObjectOptionsOf(const ShapeParameters& parameters, int32_t maxRecordCount) {
  DataObjectOptions options;
  options.maxRecordCount = maxRecordCount;
  // The meaning is reversed: without returnTrueCurves, curves are densified.
  options.densifyTrueCurves = !parameters.returnTrueCurves;
  options.maxAllowableOffset = parameters.maxAllowableOffset;
  options.multipatchOption = parameters.Multipatch();
  options.formatOf3DObjects = parameters.formatOf3DObjects;
  return options;
}

}  // namespace orvane
