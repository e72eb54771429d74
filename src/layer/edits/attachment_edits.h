#pragma once

#include <span>

#include "geodatabase/attachments.h"
#include "layer/edits/edit_call.h"

// Whoever may update a row may edit its attachments. The results carry the ids of the attachments, and the edit moment
// is that of their table.
namespace kelvo {
struct IJSONArray;
}

namespace orvane {

// By object id. An add reads parentId, name, contentType, keywords, exifInfo and data; an update also id.
HRESULT AddAttachments(const GraphicFeatureLayer& layer, std::span<const Attachment> files, const EditOptions& options,
                       EditOutcome* outcome);
HRESULT UpdateAttachments(const GraphicFeatureLayer& layer, std::span<const Attachment> files,
                          const EditOptions& options, EditOutcome* outcome);
// A parent of 0 or less is none.
HRESULT DeleteAttachments(const GraphicFeatureLayer& layer, std::span<const int64_t> attachmentIds,
                          int64_t parentObjectId, const EditOptions& options, EditOutcome* outcome);

// By global id, from the objects as clients send them: "globalId", "parentGlobalId", the description, and "data" or
// "uploadId". An update leaves the attachment at its parent.
HRESULT AddAttachments2(const GraphicFeatureLayer& layer, IJSONArray* adds, const EditOptions& options,
                        EditOutcome* outcome);
HRESULT UpdateAttachments2(const GraphicFeatureLayer& layer, IJSONArray* updates, const EditOptions& options,
                           EditOutcome* outcome);
HRESULT DeleteAttachmentsByGlobalIDs(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                                     const EditOptions& options, EditOutcome* outcome);

}  // namespace orvane
