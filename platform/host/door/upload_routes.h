#pragma once

#include "host/rest.h"

namespace kelvo {

// The resources below "uploads", which the door answers itself. Their handlers need the request's scope.
const RestDispatcher& UploadRoutes();

bool IsUploadOperation(std::string_view name);

}  // namespace kelvo
