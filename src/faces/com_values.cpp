#include "faces/com_values.h"

namespace orvane {

std::vector<Attachment> AttachmentsOf(IAttachmentArray* array) {
  std::vector<Attachment> attachments;
  for (const ComPtr<IAttachment>& attachment : ValueOf(array)) attachments.push_back(ValueOf(attachment.Get()));
  return attachments;
}

}  // namespace orvane
