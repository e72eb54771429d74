#pragma once

#include "geodatabase/feature_writers.h"
#include "map/query_parameters.h"
#include "module/platform.h"

// Rows that come one by one, as those of edits and of a history do, written as features with all published fields.
namespace orvane {

class GraphicFeatureLayer;

// What the lists of edited rows share.
struct EditedRowOptions {
  // The rows are projected into it; null leaves them in the data's.
  ComPtr<ISpatialReference> spatialReference;
  // The service's applyScaleToFloatingPointFieldsInJSONServiceEdits.
  bool applyScale = false;
};

// Fields are found by name, so rows of a history come out with the layer's own.
class EditedRowWriter {
 public:
  EditedRowWriter(JSONWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes,
                  const EditedRowOptions& options);
  // One element of the open array.
  void Write(IRow* row);

 private:
  ComPtr<ISpatialReference> m_target;
  FeatureJSON m_features;
};

}  // namespace orvane
