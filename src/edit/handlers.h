#pragma once

#include "module/platform.h"
#include "service/service_call.h"

// The REST operations that edit features and attachments.
namespace orvane {

HRESULT HandleREST_ApplyEditsOperation(ServiceCall& call);
HRESULT HandleREST_ApplyEditsRootLevelOperation(ServiceCall& call);

HRESULT HandleREST_AddFeaturesOperation(ServiceCall& call);
HRESULT HandleREST_UpdateFeaturesOperation(ServiceCall& call);
HRESULT HandleREST_DeleteFeaturesOperation(ServiceCall& call);

HRESULT HandleREST_ReserveObjectIds(ServiceCall& call);
HRESULT HandleREST_ReturnObjectIds(ServiceCall& call);

HRESULT HandleREST_AddAttachmentOperation(ServiceCall& call);
HRESULT HandleREST_UpdateAttachmentOperation(ServiceCall& call);
HRESULT HandleREST_DeleteAttachmentsOperation(ServiceCall& call);

}  // namespace orvane
