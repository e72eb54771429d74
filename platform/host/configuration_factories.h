#pragma once

#include "host/configuration.h"

// Tells the extensions of a service when it comes and goes.
namespace kelvo {

enum class ServiceEvent { start, removal };

// Calls the factories of the service's extensions on this thread. Their failures are logged and stop nothing.
void TellFactories(const HostConfiguration& host, const ServiceDefinition& service, ServiceEvent event);

}  // namespace kelvo
