#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

HRESULT HandleREST_ApplyEditsOperation(RestCall& call);
HRESULT HandleREST_ApplyEditsRootLevelOperation(RestCall& call);

HRESULT HandleREST_AddFeaturesOperation(RestCall& call);
HRESULT HandleREST_UpdateFeaturesOperation(RestCall& call);
HRESULT HandleREST_DeleteFeaturesOperation(RestCall& call);

HRESULT HandleREST_ReserveObjectIds(RestCall& call);
HRESULT HandleREST_ReturnObjectIds(RestCall& call);

HRESULT HandleREST_AddAttachmentOperation(RestCall& call);
HRESULT HandleREST_UpdateAttachmentOperation(RestCall& call);
HRESULT HandleREST_DeleteAttachmentsOperation(RestCall& call);

HRESULT HandleREST_FeatureResource(RestCall& call);
HRESULT HandleREST_AttachmentsResource(RestCall& call);
HRESULT HandleREST_AttachmentResource(RestCall& call);
HRESULT HandleREST_HtmlPopupResource(RestCall& call);

}  // namespace orvane
