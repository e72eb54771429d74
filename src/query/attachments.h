#pragma once

#include <vector>

#include "layer/attachment_queries.h"
#include "module/platform.h"

// Queries of attachments that REST and COM callers share.
namespace orvane {

class GraphicOrvane;

// True, with a line in the log, when a moment is asked of attachments that have no history.
bool AttachmentsIgnoreMoment(const GraphicFeatureLayer& layer, Moment asked, std::string_view method);

// Both check layer (message 7019, 7009) and version, and stop at the service's record limit.
AttachmentPage QueryAttachmentInfos_Internal(const GraphicOrvane& service, int32_t layerId, const LayerRequest& request,
                                             const IdSet& parents);
std::vector<Attachment> QueryAttachmentData_Internal(const GraphicOrvane& service, int32_t layerId,
                                                     const AttachmentDataQuery& query);

}  // namespace orvane
