#pragma once

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// The service's description. Unless the request's property "aggregate" is false, it comes as "contents" of a bundle
// that also has every layer and relationship; "forSqlite" leaves the relationships out.
HRESULT HandleREST_RootResource(RestCall& call);

}  // namespace orvane
