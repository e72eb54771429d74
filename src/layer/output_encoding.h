#pragma once

#include <string_view>
#include <vector>

#include "base/time.h"
#include "geodatabase/feature_writers.h"
#include "module/platform.h"

// What happens to values on their way out: time zones, anonymous editors, markup.
namespace orvane {

class GraphicFeatureLayer;
struct PropertyInfo;

// For FeatureJSON and FeaturePBF over rows with the columns `fields`: dates go into the client's zone (null: UTC),
// anonymous creators and editors become empty, and script in untrusted texts is made harmless. The hook is empty when
// none of this applies, and does not refer to the layer.
RowHook MakeOutputHook(const GraphicFeatureLayer& layer, const Fields& fields, ITimeReference* client = nullptr);

// A single text of that field as the hook would leave it.
String EncodeText(const GraphicFeatureLayer& layer, const PropertyInfo& field, std::string_view text);

// Makes script harmless, unless all fields of the layer are trusted.
void EncodePopupTexts(const GraphicFeatureLayer& layer, std::vector<String>* texts);

}  // namespace orvane
