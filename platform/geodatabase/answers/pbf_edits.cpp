#include "geodatabase/pbf_edits.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "geodatabase/features.pb.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "sql/conversions.h"
#include "sql/moments.h"

namespace kelvo {

namespace {

using Value = kelvoPBuffer::KelvoTypes_Value;

constexpr uint64_t kMaxMessageBytes = 256 << 20;
// The announced length is input: memory grows only with the bytes that really come.
constexpr size_t kReadBytes = 1 << 20;

HRESULT RefuseCutOff() { return Refuse(E_FAIL, "The edits are cut off."); }

HRESULT ReadLength(IStream* stream, uint64_t* length) {
  for (int shift = 0; shift < 35; shift += 7) {
    uint8_t byte = 0;
    uint32_t read = 0;
    RETURN_IF_FAILED(stream->Read(&byte, 1, &read));
    if (read == 0) return shift == 0 ? S_FALSE : RefuseCutOff();
    *length |= uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80 && *length <= kMaxMessageBytes) return S_OK;
    if (byte < 0x80) break;
  }
  return Refuse(E_FAIL, "A message of the edits is too large.");
}

HRESULT StampOf(const kelvoPBuffer::Stamp& message, Variant* value) {
  ComPtr<ITimestampOffset> stamp;
  if (!IsInCalendar(message.local_ms()) || !std::in_range<int16_t>(message.offset_minutes()) ||
      Failed(CreateTimestampOffset(ToDate(message.local_ms()), static_cast<int16_t>(message.offset_minutes()),
                                   stamp.Out()))) {
    return E_FIELD_VALUE;
  }
  *value = stamp;
  return S_OK;
}

HRESULT VariantOf(const Value& message, Variant* value) {
  switch (message.value_case()) {
    case Value::kText:
      if (!IsUtf8(message.text())) return E_FIELD_VALUE;
      *value = message.text();
      break;
    case Value::kInteger:
      *value = message.integer();
      break;
    case Value::kNumber:
      *value = message.number();
      break;
    case Value::kFlag:
      *value = message.flag();
      break;
    case Value::kDate:
      if (!IsInCalendar(message.date())) return E_FIELD_VALUE;
      *value = Variant::FromDate(ToDate(message.date()));
      break;
    case Value::kBlob:
      *value = Variant::FromBytes(message.blob());
      break;
    case Value::kStamp:
      return StampOf(message.stamp(), value);
    case Value::kIsNull:
      *value = Variant::Null();
      break;
    case Value::VALUE_NOT_SET:
      *value = Variant();
      break;
  }
  return S_OK;
}

template <class Message>
HRESULT MembersToJSON(const Message& message, IJSONObject* object) {
  if (!object) return E_POINTER;
  if (message.names_size() != message.values_size()) return Refuse(E_INVALIDARG, "Names and values do not pair up.");
  for (int i = 0; i < message.names_size(); ++i) {
    Variant value;
    RETURN_IF_FAILED(VariantOf(message.values(i), &value));
    if (value.Type() != VT_EMPTY) RETURN_IF_FAILED(object->Add(message.names(i), value));
  }
  return S_OK;
}

}  // namespace

HRESULT ReadDelimited(IStream* stream, kelvoPBuffer::LayerEditCollection* edits) {
  if (!stream || !edits) return E_POINTER;
  edits->Clear();
  uint64_t length = 0;
  if (const HRESULT result = ReadLength(stream, &length); result != S_OK) return result;
  String bytes;
  while (bytes.size() < length) {
    const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(length - bytes.size(), kReadBytes));
    bytes.resize(bytes.size() + wanted);
    uint32_t read = 0;
    RETURN_IF_FAILED(stream->Read(bytes.data() + bytes.size() - wanted, wanted, &read));
    if (read < wanted) return RefuseCutOff();
  }
  if (edits->ParseFromString(bytes)) return S_OK;
  edits->Clear();
  return Refuse(E_FAIL, "The edits cannot be read.");
}

HRESULT DecodeValue(const kelvoPBuffer::LayerEdit& edit, const kelvoPBuffer::KelvoTypes_Feature& feature,
                    std::string_view field, FieldType type, Variant* value) {
  if (!value) return E_POINTER;
  *value = Variant();
  for (int i = 0; i < std::min(edit.fields_size(), feature.values_size()); ++i) {
    if (!EqualNoCase(edit.fields(i), field)) continue;
    Variant sent;
    RETURN_IF_FAILED(VariantOf(feature.values(i), &sent));
    return FitValue(sent, type, value);
  }
  return S_OK;
}

HRESULT DecodeShape(const kelvoPBuffer::LayerHeader* header, const kelvoPBuffer::KelvoTypes_Feature& feature,
                    ISpatialReference* otherwise, Shape* shape) {
  if (!shape) return E_POINTER;
  if (!header) return Refuse(E_FAIL, "The edits of a layer with shapes have no header.");
  if (!feature.has_geometry() && !feature.has_compact_shape()) return S_FALSE;
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(ReadReference(header->spatial_reference(), reference.Out()));
  if (!reference) reference = otherwise;
  shape->reference = reference;
  if (feature.has_geometry()) {
    Grid grid = GridOf(reference);
    if (header->has_transform()) RETURN_IF_FAILED(ReadGrid(header->transform(), &grid));
    return DecodePbf(feature.geometry(), grid, header->has_z(), header->has_m(), shape);
  }
  return DecodeCompact(feature.compact_shape(), shape);
}

HRESULT ToJSON(const kelvoPBuffer::Attachment& attachment, IJSONObject* object) {
  return MembersToJSON(attachment, object);
}

HRESULT ToJSON(const kelvoPBuffer::AssetMap& assetMap, IJSONObject* object) { return MembersToJSON(assetMap, object); }

}  // namespace kelvo
