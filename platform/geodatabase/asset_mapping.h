#pragma once

#include <cstdint>

#include "com/hresult.h"

// The row that ties one file of a 3D model to its feature, and its JSON form.
namespace kelvo {

class JSONWriter;
class IJSONObject;
struct ParameterName;

struct AssetMapping {
  // Of `flags`: made by a conversion, and those that belong to the client, which are only kept.
  static constexpr int32_t kGenerated = 1, kFlagsOfClient = 32 | 64 | 256;

  bool IsGenerated() const { return (flags & kGenerated) != 0; }

  String globalId, parentGlobalId;
  String assetName, assetHash, assetType, url;
  String conversionStatus, sourceHash;
  int32_t flags = 0;
  int32_t size = 0, seqNo = 0, complexity = 0;
};

// E_INVALIDARG and the member's name for a wrong type, an id that is no GUID, and for a missing id, name or hash.
HRESULT ReadJSON(IJSONObject* json, AssetMapping* mapping, String* failedKey);
extern const ParameterName kAssetMapNames[13];
// One element of the open array, without empty texts.
void WriteJSON(const AssetMapping& mapping, JSONWriter& writer);

}  // namespace kelvo
