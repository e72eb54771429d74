#pragma once

#include <string_view>

#include "sql/fields.h"

// The messages stand in geodatabase/features.pb.h, which is too large for a header to include.
namespace kelvoPBuffer {
class AssetMap;
class Attachment;
class KelvoTypes_Feature;
class KelvoTypes_Value;
class LayerEdit;
class LayerEditCollection;
class LayerHeader;
}  // namespace kelvoPBuffer

namespace kelvo {

class IJSONObject;
struct IStream;

// The next message behind its length. False only when the stream ends exactly between messages; one that is cut off,
// malformed or above 256 MB is E_FAIL.
bool ReadDelimited(IStream* stream, kelvoPBuffer::LayerEditCollection* edits);

// The value as the Variant of that field type; nothing when it does not fit. A field that the layer edit or the feature
// does not carry gives VT_EMPTY (the column keeps its value), a null value VT_NULL.
std::optional<Variant> DecodeValue(const kelvoPBuffer::LayerEdit& edit, const kelvoPBuffer::KelvoTypes_Feature& feature,
                                   std::string_view field, FieldType type);

// In the header's reference, else in `otherwise`. Without a header E_FAIL; false for a feature without a shape.
bool DecodeShape(const kelvoPBuffer::LayerHeader* header, const kelvoPBuffer::KelvoTypes_Feature& feature,
                 ISpatialReference* otherwise, Shape* shape);

// The object that a JSON request would hold; E_INVALIDARG when names and values do not pair up.
ComPtr<IJSONObject> ToJSON(const kelvoPBuffer::Attachment& attachment);
ComPtr<IJSONObject> ToJSON(const kelvoPBuffer::AssetMap& assetMap);

}  // namespace kelvo
