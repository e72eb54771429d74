#pragma once

#include "json/parameters.h"
#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// Tells whether a text is valid SQL over the published fields. Nothing is run.
HRESULT HandleREST_ValidateSQLOperation(ServiceCall& call);

struct SqlParameters;
extern const ParameterTable<SqlParameters> kSqlParameters;

}  // namespace orvane
