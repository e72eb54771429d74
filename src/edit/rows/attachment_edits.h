#pragma once

#include "geodatabase/attachments.h"
#include "json/parameters.h"
#include "json/vocabulary.h"
#include "layer/edit_call.h"

// Whoever may update a row may edit its attachments. The results carry the ids of the attachments, and the edit moment
// is that of their table.
namespace kelvo {
class IJSONArray;
}

namespace orvane {

// By object id. An add reads parentId, name, contentType, keywords, exifInfo and data; an update also id.
void AddAttachments(const GraphicFeatureLayer& layer, std::span<const Attachment> files, const EditOptions& options,
                    EditOutcome& outcome);
void UpdateAttachments(const GraphicFeatureLayer& layer, std::span<const Attachment> files, const EditOptions& options,
                       EditOutcome& outcome);
// A parent below 0 is none.
void DeleteAttachments(const GraphicFeatureLayer& layer, std::span<const int64_t> attachmentIds, int64_t parentObjectId,
                       const EditOptions& options, EditOutcome& outcome);

// By global id, from the objects as clients send them: with the description, and "data" or "uploadId". An update leaves
// the attachment at its parent.
void AddAttachments2(const GraphicFeatureLayer& layer, IJSONArray* adds, const EditOptions& options,
                     EditOutcome& outcome);
void UpdateAttachments2(const GraphicFeatureLayer& layer, IJSONArray* updates, const EditOptions& options,
                        EditOutcome& outcome);
inline constexpr ParameterName kAttachmentNames[] = {{c_globalId},    {c_parentGlobalId}, {"name"},
                                                     {"contentType"}, {"keywords"},       {"exifInfo"},
                                                     {"data"},        {"uploadId"},       {kAnyName}};
void DeleteAttachmentsByGlobalIDs(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                                  const EditOptions& options, EditOutcome& outcome);

}  // namespace orvane
