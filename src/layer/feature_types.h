#pragma once

#include <string_view>

#include "layer/graphic_feature_layer.h"

// A layer's feature types, from its subtypes or its renderer.
namespace orvane {

// Before the fields, since the type field is published even when the map hides it: takes the map's renderer and names
// the field whose values tell the types apart.
void ChooseTypeField(GraphicFeatureLayer& layer);
// After the fields: one type for each class of a unique-value renderer, or for each subtype of a table.
void InitializeTypes(GraphicFeatureLayer& layer);

// The renderer that the types come from, or null.
const Renderer* UniqueValueRenderer(const GraphicFeatureLayer& layer);
// The value of a renderer's class, one text for each of its fields; fewer where the value is short.
std::vector<String> SplitUniqueValue(const Renderer& renderer, std::string_view value);
// Such a text as a value of the field; "<Null>" is null.
Variant ParseUniqueValue(std::string_view text, FieldType type);
// What a class holds for the type field.
Variant GetTypeIdOfUniqueValue(const GraphicFeatureLayer& layer, std::string_view value);

// Null when no type has that id.
DataObjectType* FindType(GraphicFeatureLayer& layer, const Variant& typeId);

}  // namespace orvane
