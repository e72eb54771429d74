#pragma once

#include <vector>

#include "json/parameters.h"
#include "layer/attachment_queries.h"
#include "service/service_call.h"

// Queries of attachments, for REST and for COM callers.
namespace orvane {

class GraphicOrvane;

HRESULT HandleREST_QueryAttachments(ServiceCall& call);

struct AttachmentParameters;
extern const ParameterTable<AttachmentParameters> kAttachmentParameters;

// True, with a line in the log, when a moment is asked of attachments that have no history.
bool AttachmentsIgnoreMoment(const GraphicFeatureLayer& layer, Moment asked, std::string_view method);

// Both check layer (message 7019, 7009) and version, and stop at the service's record limit.
HRESULT QueryAttachmentInfos_Internal(const GraphicOrvane& service, int32_t layerId, const LayerRequest& request,
                                      const IdSet& parents, std::vector<Attachment>* infos, bool* exceeded = nullptr);
HRESULT QueryAttachmentData_Internal(const GraphicOrvane& service, int32_t layerId, const AttachmentDataQuery& query,
                                     std::vector<Attachment>* attachments);

}  // namespace orvane
