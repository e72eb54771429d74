#pragma once

#include "geodatabase/feature_writers.h"
#include "geodatabase/filter.h"
#include "writers/feature_options.h"

namespace orvane {

class GraphicFeatureLayer;

// The answers of f=pbf. EncodeCount, EncodeObjectIds and FeatureCount are the base's.
class PBFSerializerZRN : public FeaturePBF {
 public:
  // The same rows and columns as JSONSerializerZRN::WriteInnerJSONFromCursor writes.
  HRESULT Encode(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                 const FeatureOptions& options, String* bytes);
};

}  // namespace orvane
