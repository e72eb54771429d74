#pragma once

#include "geodatabase/feature_writers.h"
#include "geodatabase/filter.h"
#include "writers/feature_options.h"

// What the writers of features share: a layer and a request in the terms of the platform's encoders.
namespace orvane {

class GraphicFeatureLayer;

// A multipatch that is asked for as its footprint or extent is a polygon.
GeometryType WrittenGeometryType(GeometryType stored, const FeatureOptions& options);

// For shapes that are in `reference` already.
ShapeOutput ShapeOutputFor(const GraphicFeatureLayer& layer, const FeatureOptions& options,
                           ISpatialReference* reference);

// How the steps of one cursor become features.
struct RowLayout {
  // Its presented fields are always set, and its record limit is that of the answer.
  FeatureFormat format;
  // Empty unless values must change on their way out.
  RowHook hook;
};
HRESULT LayOutRows(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                   const FeatureOptions& options, RowLayout* layout);

}  // namespace orvane
