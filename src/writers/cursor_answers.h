#pragma once

#include "geodatabase/feature_writers.h"
#include "geodatabase/filter.h"
#include "writers/feature_options.h"

// Rows on their way from a cursor into an answer: a layer and a request in the terms of the platform's encoders.
namespace orvane {

class GraphicFeatureLayer;

// A multipatch that is asked for as its footprint or extent is a polygon.
GeometryType WrittenGeometryType(GeometryType stored, const ShapeParameters& shapes);

// For shapes that are in `reference` already, and generalised.
ShapeOutput ShapeOutputFor(const GraphicFeatureLayer& layer, const ShapeParameters& shapes,
                           ISpatialReference* reference);

// How the steps of one cursor become features.
struct RowLayout {
  // Its presented fields are always set, and its record limit is that of the answer.
  FeatureFormat format;
  // Empty unless values must change on their way out.
  RowHook hook;
};
// Of the filter that made the cursor it reads sub-fields, page and time reference. Columns that the layer hides are
// left out.
RowLayout LayOutRows(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                     const FeatureOptions& options);

// The answers of f=pbf. EncodeCount, EncodeObjectIds and FeatureCount are the base's.
class PBFSerializerZRN : public FeaturePBF {
 public:
  // The same rows and columns as JSONSerializerZRN::WriteInnerJSONFromCursor writes.
  String Encode(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                const FeatureOptions& options);
};

}  // namespace orvane
