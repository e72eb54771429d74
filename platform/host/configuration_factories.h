#pragma once

#include "host/configuration.h"

namespace kelvo {

enum class ServiceEvent { start, removal };

// Calls the factories of the service's extensions on this thread. Their failures are logged and stop nothing.
void TellFactories(const HostConfiguration& host, const ServiceDefinition& service, ServiceEvent event);

}  // namespace kelvo
