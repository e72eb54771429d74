#pragma once

#include "base/text.h"
#include "com/variant.h"
#include "json/document.h"

// Parameters arrive as JSON or, from a form, as its text.
namespace kelvo::geo {

inline bool IsGiven(IJSONObject* object, std::string_view key) { return object->Kind(key) > JSONKind::null; }

// A text that begins like an object or an array becomes one, a blank text nothing; all else stays as it is.
inline Variant ParseIfDocument(const Variant& json) {
  const std::string_view text = Trim(json.Text());
  if (text.starts_with('{')) return ParseJSON(text);
  if (text.starts_with('[')) return ParseJSON<IJSONArray>(text);
  return json.IsText() && text.empty() ? Variant() : json;
}

// A whole number from 0 on, or its text.
inline bool ReadCode(const Variant& json, int32_t* code) {
  const int64_t number = json.IsInteger() ? json.Integer() : ParseInteger(json.Text()).value_or(-1);
  if (number < 0 || number > INT32_MAX) return false;
  *code = static_cast<int32_t>(number);
  return true;
}

}  // namespace kelvo::geo
