#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// Tells whether a text is valid SQL over the published fields. Nothing is run.
HRESULT HandleREST_ValidateSQLOperation(RestCall& call);

}  // namespace orvane
