/*
 * Declares the entry points for requests on shared templates; each takes one call and either fills
 * its response or leaves with a failure.
 */
#pragma once

#include "service/service_call.h"

// The addresses below sharedTemplates.
namespace orvane {

void HandleREST_SharedTemplatesResource(ServiceCall& call);
void HandleREST_SharedTemplatesTemplatesResource(ServiceCall& call);
void HandleREST_SharedTemplatesQueryOperation(ServiceCall& call);
void HandleREST_SharedTemplatesAddOperation(ServiceCall& call);
void HandleREST_SharedTemplatesUpdateOperation(ServiceCall& call);
void HandleREST_SharedTemplatesDeleteOperation(ServiceCall& call);

}  // namespace orvane
