#pragma once

#include <span>

#include "geodatabase/attachments.h"
#include "json/writer.h"
#include "module/platform.h"

// The answer of queryAttachments.
namespace orvane {

class GraphicFeatureLayer;

struct AttachmentAnswerOptions {
  bool returnUrl = false, returnMetadata = false, returnDistinctKeywords = false;
  bool exceededTransferLimit = false;
};

// The whole answer of queryAttachments, as one object. Neighbours with the same parent form a group. Fails outside of a
// request, where the service has no address.
void WriteQueryAttachmentsResult(const GraphicFeatureLayer& layer, std::span<const Attachment> infos,
                                 const AttachmentAnswerOptions& options, JSONWriter& writer);

}  // namespace orvane
