#pragma once

#include "controllers/controller_layer.h"

namespace orvane {

// Makes the map service's description of a controller layer into the service's: the ids of the layers in their roles,
// and what is left of the capabilities for a layer without rows.
void WriteControllerInfo(const OrvaneControllerLayer& layer, std::string_view capabilities, IJSONObject* description);

}  // namespace orvane
