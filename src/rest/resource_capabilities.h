#pragma once

#include <string_view>

#include "module/platform.h"

// The capabilities that descriptions tell, from those that the host passes: in their fixed order, with "Editing" where
// there is any, and without all that changes data where the data is served read-only.
namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

// "ChangeTracking" is added when every layer and table keeps its history.
String ResourceCapabilities(const GraphicOrvane& service, std::string_view capabilities);
// "ChangeTracking" is there exactly when this one keeps its history.
String ResourceCapabilities(const GraphicOrvane& service, const GraphicFeatureLayer& layer,
                            std::string_view capabilities);

}  // namespace orvane
