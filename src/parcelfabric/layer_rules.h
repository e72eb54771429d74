#pragma once

#include "parcelfabric/parameters.h"
#include "sibling/sibling_server.h"

// The fabric knows all rows and columns. A request gets no further with it than with the layers of the feature service.
namespace orvane::parcelfabric {

// Before the edit, with class names for layers and the fabric in the client's version. A named feature that the caller
// cannot reach is E_NOT_FOUND, as one that does not exist. E_NO_SUCH_FIELD for a hidden field that is named, or whose
// values would come to light in another parcel type. Markup in the overrides is refused or made harmless. Throws.
void HeedLayerRules(const SiblingServer& server, IParcelFabric* fabric, const Parameters& parameters);

}  // namespace orvane::parcelfabric
