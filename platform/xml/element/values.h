#pragma once

#include <optional>
#include <string_view>

#include "com/variant.h"

// Single values as the texts of XML Schema's types.
namespace kelvo {

// "int" for VT_I4; empty for what is no single value.
std::string_view SchemaTypeOf(VARTYPE type);
std::optional<VARTYPE> VariantTypeOf(std::string_view schemaType);

// Nothing for a value that has no text.
std::optional<String> SchemaText(const Variant& value);
// Nothing unless the whole text is such a value.
std::optional<Variant> ParseSchemaText(std::string_view text, VARTYPE type);

}  // namespace kelvo
