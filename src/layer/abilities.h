#pragma once

#include "layer/graphic_feature_layer.h"

// What a layer's description promises, and its operations therefore allow.
namespace orvane {

bool SupportsCoordinatesQuantization(const GraphicFeatureLayer& layer);
// A point is its own centroid and has no envelope.
bool SupportsReturningGeometryCentroid(const GraphicFeatureLayer& layer);
bool SupportsReturningGeometryEnvelope(const GraphicFeatureLayer& layer);
// Not for views, tables without a key and data that is served read-only.
bool SupportsEditing(const GraphicFeatureLayer& layer);
bool SupportsCalculate(const GraphicFeatureLayer& layer);

// Not for data with traditional versions.
bool CanEstimateCount(const GraphicFeatureLayer& layer);
bool CanEstimateExtent(const GraphicFeatureLayer& layer);

}  // namespace orvane
