#pragma once

#include <optional>

#include "geodatabase/table.h"
#include "geometry/encoding.h"
#include "geometry/projection.h"
#include "module/platform.h"

namespace orvane {

// The kinds of answer, each with its record limit: the codes of the table `queryResultTypes`.
inline constexpr int32_t kPlainResult = 0, kStandardResult = 1, kTileResult = 2;

// How a request wants its features written, whatever the format.
struct FeatureOptions {
  // Z and M values are written only where the layer has them.
  bool returnGeometry = true, returnZ = false, returnM = false;
  // Else arcs become chords.
  bool returnTrueCurves = false;
  // Decimals of coordinates in JSON; below 0: all.
  int32_t geometryPrecision = -2;
  // As the request has it: 1 the footprint, 4 the extent, 5 the bounding box, all others the faces.
  int32_t multipatchOption = 0;
  // Only named in the answer: the rows come projected, or with their projector.
  ComPtr<IGeoTransformation> datumTransformation;

  // The rest counts for answers from a cursor.
  bool geoJson = false;
  // PBF: shapes as compressed buffers.
  bool compactShapes = false;
  bool returnCentroid = false, returnEnvelope = false;
  // Ignored with a grid for editing.
  double maxAllowableOffset = 0;
  // From ReadGrid.
  std::optional<Grid> quantization;
  // The row behind this many, or behind the filter's page, is not written and marks the answer as exceeded. Below 0: no
  // limit.
  int64_t resultLimit = 0;
  bool returnFeaturesIfExceededFlagSet = true;
  // Of a layer of 3D objects: its class in the state that was read. With a format the answer has "assetMaps".
  ComPtr<ITable> objectClass;
  String formatOf3DObjects;
};

}  // namespace orvane
