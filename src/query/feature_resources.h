#pragma once

#include "service/service_call.h"

// The addresses of one feature: itself, its attachments and its popup.
namespace orvane {

HRESULT HandleREST_FeatureResource(ServiceCall& call);
HRESULT HandleREST_AttachmentsResource(ServiceCall& call);
HRESULT HandleREST_AttachmentResource(ServiceCall& call);
HRESULT HandleREST_HtmlPopupResource(ServiceCall& call);

}  // namespace orvane
