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

struct IJSONObject;
struct IStream;

// The next message behind its length. S_FALSE only when the stream ends exactly between messages; one that is cut off,
// malformed or above 256 MB is E_FAIL.
HRESULT ReadDelimited(IStream* stream, kelvoPBuffer::LayerEditCollection* edits);

// The value as the Variant of that field type. A field that the layer edit or the feature does not carry gives VT_EMPTY
// (the column keeps its value), a null value VT_NULL; E_FIELD_VALUE when it does not fit.
HRESULT DecodeValue(const kelvoPBuffer::LayerEdit& edit, const kelvoPBuffer::KelvoTypes_Feature& feature,
                    std::string_view field, FieldType type, Variant* value);

// In the header's reference, else in `otherwise`. Without a header E_FAIL, without a shape S_FALSE.
HRESULT DecodeShape(const kelvoPBuffer::LayerHeader* header, const kelvoPBuffer::KelvoTypes_Feature& feature,
                    ISpatialReference* otherwise, Shape* shape);

// Fills the object that a JSON request would hold; E_INVALIDARG when names and values do not pair up.
HRESULT ToJSON(const kelvoPBuffer::Attachment& attachment, IJSONObject* object);
HRESULT ToJSON(const kelvoPBuffer::AssetMap& assetMap, IJSONObject* object);

}  // namespace kelvo
