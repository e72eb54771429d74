#pragma once

// Rows that come one by one, as those of edits and of a history do, written as features with all published fields.

#include <optional>

#include "base/time.h"
#include "geodatabase/feature_writers.h"
#include "writers/feature_options.h"

namespace orvane {

class GraphicFeatureLayer;

// What the lists of edited rows share.
struct EditedRowOptions {
  // The rows are projected into it; null leaves them in the data's.
  ComPtr<ISpatialReference> spatialReference;
  // The zone of the dates written; null leaves them as they are stored.
  ComPtr<ITimeReference> timeReference;
  // The service's applyScaleToFloatingPointFieldsInJSONServiceEdits.
  bool applyScale = false;
};

// Fields are found by name, so rows of a history come out with the layer's own.
class EditedRowWriter {
 public:
  HRESULT Init(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureOptions& featureOptions,
               const EditedRowOptions& options);
  // One element of the open array.
  HRESULT Write(IRow* row);

 private:
  ComPtr<ISpatialReference> m_target;
  std::optional<FeatureJSON> m_features;
};

}  // namespace orvane
