#pragma once

#include <functional>

#include "edit/rows/edit_steps.h"
#include "layer/attachment_access.h"

// What the attachment edits by object id and by global id share.
namespace orvane {

// Whether there can be parents whose attachments the user may not edit.
bool GuardsParents(const GraphicFeatureLayer& layer);

// Gives each of `count` inputs its result. With rollbackOnFailure the first that fails ends the call.
void EditEachAttachment(IAttachments* attachments, size_t count, const EditOptions& options, EditOutcome& outcome,
                        const std::function<HRESULT(size_t input, EditResult* result)>& edit);

}  // namespace orvane
