#pragma once

#include "layer/data_objects.h"
#include "writers/feature_options.h"

// What every REST read takes from its parameters about the form of shapes. Each adds what only its operation defines.
namespace orvane {

// Z, M, curves, precision and the multipatch option.
FeatureOptions FeatureOptionsOf(const ShapeParameters& parameters);
// Curves, the allowable offset and the multipatch option.
DataObjectOptions DataObjectOptionsOf(const ShapeParameters& parameters, int32_t maxRecordCount = 0);

}  // namespace orvane
