#pragma once

#include <vector>

#include "layer/attachment_queries.h"
#include "service/service_call.h"

// Queries of attachments, for REST and for COM callers.
namespace orvane {

class GraphicOrvane;

HRESULT HandleREST_QueryAttachments(ServiceCall& call);

// Both check layer (message 7019, 7009) and version, and stop at the service's record limit.
HRESULT QueryAttachmentInfos_Internal(const GraphicOrvane& service, int32_t layerId, const LayerRequest& request,
                                      const IdSet& parents, std::vector<Attachment>* infos, bool* exceeded = nullptr);
HRESULT QueryAttachmentData_Internal(const GraphicOrvane& service, int32_t layerId, const AttachmentDataQuery& query,
                                     std::vector<Attachment>* attachments);

}  // namespace orvane
