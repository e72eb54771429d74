#include "geodatabase/pbf_edits.h"

#include "com/stream.h"
#include "fuzz.h"
#include "geodatabase/features.pb.h"
#include "json/document.h"

namespace kelvo {
namespace {

void Decode(const kelvoPBuffer::LayerEdit& edit) {
  for (const auto& feature : edit.adds()) {
    Shape shape;
    Ignore(DecodeShape(&edit.header(), feature, nullptr, &shape));
    for (int32_t type = 0; type <= static_cast<int32_t>(FieldType::TimestampOffset); ++type) {
      Variant value;
      Ignore(DecodeValue(edit, feature, "a", static_cast<FieldType>(type), &value));
    }
  }
  for (const auto& attachment : edit.added_attachments()) Ignore(ToJSON(attachment, MakeJSONObject()));
}

}  // namespace

void Feed(std::string_view bytes) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream(String(bytes));
  kelvoPBuffer::LayerEditCollection edits;
  while (ReadDelimited(stream, &edits) == S_OK) {
    for (const auto& edit : edits.layer_edits()) Decode(edit);
  }
}

}  // namespace kelvo
