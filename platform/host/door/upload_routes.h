#pragma once

#include "host/configuration.h"
#include "host/rest.h"

namespace kelvo {

// The resources below "uploads", which the door answers itself. Their handlers need the request's scope.
void HandleUploadRequest(const ExtensionDefinition& extension, const RestRequest& request, RestResponse& response);

bool IsUploadOperation(std::string_view name);

}  // namespace kelvo
