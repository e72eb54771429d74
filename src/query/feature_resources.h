#pragma once

#include "json/parameters.h"
#include "service/service_call.h"

// The addresses of one feature: itself, its attachments and its popup.
namespace orvane {

HRESULT HandleREST_FeatureResource(ServiceCall& call);
HRESULT HandleREST_AttachmentsResource(ServiceCall& call);
HRESULT HandleREST_AttachmentResource(ServiceCall& call);
HRESULT HandleREST_HtmlPopupResource(ServiceCall& call);

struct FeatureParameters;
extern const ParameterTable<FeatureParameters> kFeatureParameters;
extern const ParameterTable<FeatureParameters> kAttachmentListParameters, kAttachmentItemParameters, kPopupParameters;

}  // namespace orvane
