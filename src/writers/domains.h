#pragma once

#include <set>

#include "json/document.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;

// Appends the domains of the published fields, then those that only subtypes use. `written` holds the names that the
// answer has already, and is kept from layer to layer.
void WriteDomains(const GraphicFeatureLayer& layer, std::set<String>& written, IJSONArray* domains);

}  // namespace orvane
