/*
 * Converts single values to the texts of XML Schema types and back. One table maps variant types
 * to schema names in both directions, and SchemaText and ParseSchemaText convert the values
 * themselves. Whatever cannot be converted comes back as an empty optional, or as an empty name
 * from SchemaTypeOf, and the caller decides whether that is an error.
 */
#include "xml/element/values.h"

#include <cmath>
#include <limits>

#include "base/text.h"
#include "base/text_limits.h"
#include "base/time.h"

namespace kelvo {

namespace {

struct SchemaType {
  VARTYPE type;
  std::string_view name;
};

// A type is written under its first name.
constexpr SchemaType kSchemaTypes[] = {
    {VT_BSTR, "string"},   {VT_BOOL, "boolean"}, {VT_UI1, "unsignedByte"},
    {VT_I2, "short"},      {VT_I4, "int"},       {VT_I8, "long"},
    {VT_R4, "float"},      {VT_R8, "double"},    {kBytesType, "base64Binary"},
    {VT_DATE, "dateTime"}, {VT_I8, "integer"},   {VT_R8, "decimal"},
};

constexpr double kInfinity = std::numeric_limits<double>::infinity();

// `value` is a copy, so it can be converted in place without touching the caller's variant.
std::optional<Variant> ChangedType(Variant value, VARTYPE type) {
  return Succeeded(value.ChangeType(type, &value)) ? std::optional(value) : std::nullopt;
}

std::optional<Variant> ParseFloating(std::string_view text, VARTYPE type) {
  const std::optional<double> number = text == "INF" ? kInfinity : text == "-INF" ? -kInfinity : ParseNumber(text);
  if (!number) return std::nullopt;
  if (type == VT_R8) return Variant(*number);
  // ChangeType may refuse a finite number, which then gives nothing. An infinite one is cast
  // directly, since a float can hold infinity.
  return std::isfinite(*number) ? ChangedType(*number, VT_R4) : Variant(static_cast<float>(*number));
}

}  // namespace

// Several rows may share a type, and the first one decides: VT_I8 gives "long", not "integer".
std::string_view SchemaTypeOf(VARTYPE type) {
  for (const SchemaType& row : kSchemaTypes) {
    if (row.type == type) return row.name;
  }
  return {};
}

// Later names count here too: "integer" is read as VT_I8, and "decimal" as VT_R8.
std::optional<VARTYPE> VariantTypeOf(std::string_view schemaType) {
  for (const SchemaType& row : kSchemaTypes) {
    if (row.name == schemaType) return row.type;
  }
  return std::nullopt;
}

std::optional<String> SchemaText(const Variant& value) {
  if (value.IsText()) return CarriableText(value.Text());
  if (value.IsBytes()) return EncodeBase64(value.Bytes());
  // XML Schema has its own spellings for these values, so they are settled before AsText is
  // reached.
  if (value.IsDouble() && std::isnan(value.Number())) return "NaN";
  if (value.IsDouble() && std::isinf(value.Number())) return value.Number() > 0 ? "INF" : "-INF";
  if (value.Type() == VT_DATE) {
    String text;
    return AppendIso(&text, value.DateValue(), IsoParts::dateTime) ? std::optional(text) : std::nullopt;
  }
  // A type without a row in the table has no text.
  if (SchemaTypeOf(value.Type()).empty()) return std::nullopt;
  return value.AsText();
}

std::optional<Variant> ParseSchemaText(std::string_view text, VARTYPE type) {
  // Text is taken before the trim because its outer spaces belong to the value; " 12 " stays four
  // characters long as VT_BSTR but is trimmed to "12" for VT_I4.
  if (type == VT_BSTR) return IsUtf8(text) ? std::optional(Variant(String(text))) : std::nullopt;
  text = Trim(text);
  switch (type) {
    case VT_BOOL:
      // XML Schema allows both spellings. The comparison is exact, so "True" gives nothing.
      if (text == "true" || text == "1") return Variant(true);
      if (text == "false" || text == "0") return Variant(false);
      return std::nullopt;
    case VT_R4:
    case VT_R8:
      return ParseFloating(text, type);
    case VT_DATE:
      if (Date date = 0; ParseIso(text, IsoParts::dateTime, &date)) return Variant::FromDate(date);
      return std::nullopt;
    case kBytesType:
      if (std::optional<String> bytes = DecodeBase64(text)) return Variant::FromBytes(std::move(*bytes));
      return std::nullopt;
    default:
      // The remaining types are parsed at 64 bits first, and ChangeType then decides whether the
      // number fits the narrower type.
      const std::optional<int64_t> integer = ParseInteger(text);
      return integer ? ChangedType(*integer, type) : std::nullopt;
  }
}

}  // namespace kelvo
