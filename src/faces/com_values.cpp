/*
 * Converts between COM arrays and plain vectors, element by element and in order; the first
 * element that fails throws, so a caller never gets a partial list.
 */
#include "faces/com_values.h"

namespace orvane {

std::vector<Attachment> AttachmentsOf(IAttachmentArray* array) {
  std::vector<Attachment> attachments;
  for (const ComPtr<IAttachment>& attachment : ValueOf(array)) attachments.push_back(ValueOf(attachment.Get()));
  return attachments;
}

ComPtr<IStringArray> MakeTextList(const std::vector<String>& texts) {
  ComPtr<IStringArray> list;
  ThrowIfFailed(CreateList(list.Out()));
  for (const String& text : texts) ThrowIfFailed(list->Add(text));
  return list;
}

}  // namespace orvane
