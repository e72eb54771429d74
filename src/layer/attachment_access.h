#pragma once

#include "layer/query_preparation.h"

// Attachments are seen and changed by those who may see and change their parents.
namespace orvane {

// The attachments in the version and at the moment of the request; E_POINTER for a layer without any.
ComPtr<IAttachments> OpenAttachments(const GraphicFeatureLayer& layer, std::string_view method,
                                     const LayerRequest& request);

// IAttachments::Find over the files whose parents the user may touch under `rules`: EditByIdRules(Access::Update) for
// edits. The conditions and the order in `wanted` are the client's, and are checked here. As there, an empty list of
// ids is no criterion: who has none to ask for must not call.
void FindAccessibleAttachments(const GraphicFeatureLayer& layer, const LayerRequest& request, const QueryRules& rules,
                               AttachmentQuery wanted, const Work<void(Attachment&)>& visit);

}  // namespace orvane
