#pragma once

#include "service/graphic_orvane.h"

namespace orvane {

// Fills `service.info` from the map, the settings and the registries; what concerns synchronisation is there already.
void DescribeService(GraphicOrvane& service);

}  // namespace orvane
