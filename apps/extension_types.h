#pragma once

#include <vector>

#include "host/configuration.h"

namespace orvane {

// The servers that the program can put on a map, the feature service first, and what a map needs for each.
std::vector<kelvo::ExtensionType> ExtensionTypes();

}  // namespace orvane
