#pragma once

#include <span>
#include <string_view>

#include "layer/graphic_feature_layer.h"

// The fields that a layer publishes. Names are compared without regard to case.
namespace orvane {

// Fills `layer.fields` and the shape's part of `layer.geometry` from the table and the map. Hidden fields are left out,
// but for the ids and `layer.types.typeIdPropName`.
void InitializeFields(GraphicFeatureLayer& layer);
// Makes `layer.fields.published` anew from the property infos.
void PublishFields(GraphicFeatureLayer& layer);

// The whole name first, then without qualifiers. Null for the shape and for what is hidden or unknown.
const PropertyInfo* FindPropertyInfo(const GraphicFeatureLayer& layer, std::string_view name);

// The columns to read, between commas: the display field for an empty text, all for "*". E_FAIL for a name that is not
// published.
String GetSubFieldsList(const GraphicFeatureLayer& layer, std::string_view outFields, bool includeGeometry);

// Nothing happens for a name that is not published.
void SetPropertyEditable(GraphicFeatureLayer& layer, std::string_view name, bool editable);
// The text fields that may hold markup, in place of those before; a lone "*" stands for all.
void PutTrustedFields(GraphicFeatureLayer& layer, std::span<const String> names);

}  // namespace orvane
