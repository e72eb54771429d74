#pragma once

#include <span>

#include "host/rest.h"
#include "module/platform.h"

namespace orvane {

// Every resource and operation of the service.
std::span<const RestRoute> Routes();

}  // namespace orvane
