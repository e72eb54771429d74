#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "geodatabase/objects3d.h"
#include "module/platform.h"

// Which files of their 3D models go out with the features of an answer.
namespace orvane {

class GraphicFeatureLayer;

// <service>/<layer>/assets/; empty outside of a request.
String GetAssetsBaseUrl(const GraphicFeatureLayer& layer);

// The name of a file that holds a model in its normalised form.
bool IsNormalizedAssetName(std::string_view name);

// The asset maps of these features that serve the format, with their addresses: by the feature's global id, and of each
// feature the model first, then the other files by name. `objects` is in the state in which the features were read.
std::vector<AssetMapping> CollectAssetsForFeatures(const GraphicFeatureLayer& layer, const Objects3D& objects,
                                                   std::string_view format, std::span<const String> globalIds);

}  // namespace orvane
