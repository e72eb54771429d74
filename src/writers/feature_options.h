#pragma once

#include <optional>

#include "geodatabase/table.h"
#include "geometry/encoding.h"
#include "map/query_parameters.h"
#include "module/platform.h"

namespace orvane {

// The kinds of answer, each with its record limit: the codes of the table `queryResultTypes`.
inline constexpr int32_t kPlainResult = 0, kStandardResult = 1, kTileResult = 2;

// How a request wants the rows of a cursor written, whatever the format.
struct FeatureOptions {
  // Z and M values are written only where the layer has them. References and transformations are only named: the rows
  // come projected, or with their projector. The allowable offset is ignored with a grid for editing.
  ShapeParameters shapes{};
  bool geoJson = false;
  // PBF: shapes as compressed buffers.
  bool compactShapes = false;
  bool returnGeometry = true, returnCentroid = false, returnEnvelope = false;
  // From ReadGrid.
  std::optional<Grid> quantization;
  // The row behind this many, or behind the filter's page, is not written and marks the answer as exceeded. Below 0: no
  // limit.
  int64_t resultLimit = 0;
  bool returnFeaturesIfExceededFlagSet = true;
  // Of a layer of 3D objects: its class in the state that was read. With a format of 3D objects the answer has
  // "assetMaps".
  ComPtr<ITable> objectClass;
};

}  // namespace orvane
