#pragma once

#include <span>

#include "module/platform.h"
#include "service/service_call.h"

namespace orvane {

// Every resource and operation of the service.
std::span<const Route<GraphicOrvane>> Routes();

}  // namespace orvane
