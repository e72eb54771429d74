/*
 * Decodes a stream of edits that arrive as protocol buffer messages, each behind its length, into
 * the values and shapes of the database. ReadDelimited() takes one message per call and gives
 * false at the end of the stream. From such a message DecodeValue() fetches one column of a
 * feature and DecodeShape() its shape, while ToJSON() turns paired names and values into an
 * object. Values pass through VariantOf(), whose result has three cases to keep apart: nothing for
 * a malformed value, an empty Variant for one that was not set, and Null for an explicit null.
 */
#include "geodatabase/pbf_edits.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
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

[[noreturn]] void RefuseCutOff() { Fail(E_FAIL, "The edits are cut off."); }

// Nothing at the end of the stream.
std::optional<uint64_t> ReadLength(IStream* stream) {
  // The length is a varint: seven bits in each byte, lowest first, with the top bit set while more
  // follow. The bytes 0xAC 0x02 give 0x2C + (2 << 7) = 300.
  uint64_t length = 0;
  // Five bytes carry 35 bits, more than the limit of 2^28 needs, so a longer varint is refused
  // without reading on.
  for (int shift = 0; shift < 35; shift += 7) {
    uint8_t byte = 0;
    uint32_t read = 0;
    ThrowIfFailed(stream->Read(&byte, 1, &read));
    // An end before the first byte is the regular end of the edits; an end after it has cut a
    // length in two.
    if (read == 0 && shift == 0) return std::nullopt;
    if (read == 0) RefuseCutOff();
    length |= uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80 && length <= kMaxMessageBytes) return length;
    if (byte < 0x80) break;
  }
  Fail(E_FAIL, "A message of the edits is too large.");
}

std::optional<Variant> StampOf(const kelvoPBuffer::Stamp& message) {
  ComPtr<ITimestampOffset> stamp;
  // The range is checked before the cast, which would otherwise wrap: 70000 minutes would become
  // 4464.
  if (!IsInCalendar(message.local_ms()) || !std::in_range<int16_t>(message.offset_minutes()) ||
      Failed(CreateTimestampOffset(ToDate(message.local_ms()), static_cast<int16_t>(message.offset_minutes()),
                                   stamp.Out()))) {
    return std::nullopt;
  }
  return stamp;
}

// Nothing for what is no such value.
std::optional<Variant> VariantOf(const Value& message) {
  switch (message.value_case()) {
    case Value::kText:
      return IsUtf8(message.text()) ? std::optional<Variant>(message.text()) : std::nullopt;
    case Value::kInteger:
      return message.integer();
    case Value::kNumber:
      return message.number();
    case Value::kFlag:
      return message.flag();
    case Value::kDate:
      if (!IsNearCalendar(message.date())) return std::nullopt;
      return Variant::FromDate(ToDate(message.date()));
    case Value::kBlob:
      return Variant::FromBytes(message.blob());
    case Value::kStamp:
      return StampOf(message.stamp());
    case Value::kIsNull:
      return Variant::Null();
    // Distinct from Null: MembersToJSON() leaves such a member out, where a Null is put.
    case Value::VALUE_NOT_SET:
      return Variant();
  }
  return std::nullopt;
}

template <class Message>
ComPtr<IJSONObject> MembersToJSON(const Message& message) {
  // The two lists are joined by position alone, so unequal lengths would give values to the wrong
  // names.
  if (message.names_size() != message.values_size()) Fail(E_INVALIDARG, "Names and values do not pair up.");
  ComPtr<IJSONObject> object = MakeJSONObject();
  for (int i = 0; i < message.names_size(); ++i) {
    const std::optional<Variant> value = VariantOf(message.values(i));
    if (!value) Fail(E_FIELD_VALUE);
    if (value->Type() != VT_EMPTY) object->Put(message.names(i), *value);
  }
  return object;
}

}  // namespace

bool ReadDelimited(IStream* stream, kelvoPBuffer::LayerEditCollection* edits) {
  edits->Clear();
  const std::optional<uint64_t> length = ReadLength(stream);
  if (!length) return false;
  String bytes;
  while (bytes.size() < *length) {
    // A message of 2.5 MiB is read in rounds of 1, 1 and 0.5 MiB. A short read counts as the end
    // of the stream, so the stream must fill each request while it has bytes left.
    const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(*length - bytes.size(), kReadBytes));
    bytes.resize(bytes.size() + wanted);
    uint32_t read = 0;
    ThrowIfFailed(stream->Read(bytes.data() + bytes.size() - wanted, wanted, &read));
    if (read < wanted) RefuseCutOff();
  }
  // A length of zero skips the loop and parses as an empty message, which still counts as one
  // read.
  if (edits->ParseFromString(bytes)) return true;
  // A failed parse can leave part of the message behind, so the caller's object is emptied before
  // the throw.
  edits->Clear();
  Fail(E_FAIL, "The edits cannot be read.");
}

std::optional<Variant> DecodeValue(const kelvoPBuffer::LayerEdit& edit, const kelvoPBuffer::KelvoTypes_Feature& feature,
                                   std::string_view field, FieldType type) {
  // The edit names its columns once and each feature sends values in that order, so a name's index
  // finds its value. The smaller size bounds the search when a feature has fewer values than there
  // are names. The first match decides.
  for (int i = 0; i < std::min(edit.fields_size(), feature.values_size()); ++i) {
    if (!EqualNoCase(edit.fields(i), field)) continue;
    const std::optional<Variant> sent = VariantOf(feature.values(i));
    return sent ? FitValue(*sent, type) : std::nullopt;
  }
  return Variant();
}

bool DecodeShape(const kelvoPBuffer::LayerHeader* header, const kelvoPBuffer::KelvoTypes_Feature& feature,
                 ISpatialReference* otherwise, Shape* shape) {
  // Checked before the feature, so a missing header fails even where no shape was sent. False
  // leaves `shape` untouched.
  if (!header) Fail(E_FAIL, "The edits of a layer with shapes have no header.");
  if (!feature.has_geometry() && !feature.has_compact_shape()) return false;
  ComPtr<ISpatialReference> reference = ReadReference(header->spatial_reference());
  if (!reference) reference = otherwise;
  if (feature.has_geometry()) {
    Grid grid = GridOf(reference);
    // The grid of the spatial reference is the starting point that the header's transform is read
    // over.
    if (header->has_transform()) grid = ReadGrid(header->transform(), grid);
    *shape = DecodePbf(feature.geometry(), grid, header->has_z(), header->has_m(), reference);
  } else {
    *shape = DecodeCompact(feature.compact_shape(), reference);
  }
  return true;
}

ComPtr<IJSONObject> ToJSON(const kelvoPBuffer::Attachment& attachment) { return MembersToJSON(attachment); }

ComPtr<IJSONObject> ToJSON(const kelvoPBuffer::AssetMap& assetMap) { return MembersToJSON(assetMap); }

}  // namespace kelvo
