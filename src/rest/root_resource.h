#pragma once

#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// The service's description. Unless the request's property "aggregate" is false, it comes as "contents" of a bundle
// that also has every layer and relationship; "forSqlite" leaves the relationships out.
void HandleREST_RootResource(ServiceCall& call);

struct RootParameters;
extern const ParameterTable<RootParameters> kRootParameters;

}  // namespace orvane
