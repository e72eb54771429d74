#pragma once

#include <cstdint>

#include "com/hresult.h"

namespace kelvo {

// Names one file of a feature's 3D model.
struct AssetMapping {
  String globalId, parentGlobalId;
  String assetName, assetHash, assetType, url;
  String conversionStatus, sourceHash;
  // Bit 0: made by a conversion.
  int32_t flags = 0;
  int32_t size = 0, seqNo = 0, complexity = 0;
};

}  // namespace kelvo
