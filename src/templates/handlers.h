#pragma once

#include "service/service_call.h"

// The addresses below sharedTemplates.
namespace orvane {

HRESULT HandleREST_SharedTemplatesResource(ServiceCall& call);
HRESULT HandleREST_SharedTemplatesTemplatesResource(ServiceCall& call);
HRESULT HandleREST_SharedTemplatesQueryOperation(ServiceCall& call);
HRESULT HandleREST_SharedTemplatesAddOperation(ServiceCall& call);
HRESULT HandleREST_SharedTemplatesUpdateOperation(ServiceCall& call);
HRESULT HandleREST_SharedTemplatesDeleteOperation(ServiceCall& call);

}  // namespace orvane
