#pragma once

#include "host/configuration.h"
#include "host/server_object.h"

namespace kelvo {

// The map service of a definition with what only a hosted one has: REST, siblings and stores.
ComPtr<IUnknown> CreateHostedMapServer(const HostConfiguration& host, const ServiceDefinition& service,
                                       IServerExtensionLookup* siblings);

}  // namespace kelvo
