/*
 * Parses the input as a run of delimited edit collections and decodes the shapes, values and
 * attachments in them. Failures are dropped, so an input passes unless it brings the process down.
 */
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
    Ignore(Guarded([&] { DecodeShape(&edit.header(), feature, nullptr, &shape); }));
    // Tries the value "a" as each field type up to TimestampOffset, so that it also meets types it
    // was not sent for. Whatever this throws ends the input, as the nearest guard is in Feed.
    for (int32_t type = 0; type <= static_cast<int32_t>(FieldType::TimestampOffset); ++type)
      DecodeValue(edit, feature, "a", static_cast<FieldType>(type));
  }
  for (const auto& attachment : edit.added_attachments()) Ignore(Guarded([&] { ToJSON(attachment); }));
}

}  // namespace

void Feed(std::string_view bytes) {
  const ComPtr<IMemoryStream> stream = CreateMemoryStream(String(bytes));
  kelvoPBuffer::LayerEditCollection edits;
  Ignore(Guarded([&] {
    while (ReadDelimited(stream, &edits)) {
      for (const auto& edit : edits.layer_edits()) Decode(edit);
    }
  }));
}

}  // namespace kelvo
