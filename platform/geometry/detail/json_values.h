#pragma once

#include "base/text.h"
#include "com/variant.h"
#include "json/document.h"

// Parameters arrive as JSON or, from a form, as its text.
namespace kelvo::geo {

inline bool IsGiven(IJSONObject* object, std::string_view key) { return object->Kind(key) > JSONKind::null; }

// A text that begins like an object or an array becomes one, a blank text nothing; all else stays as it is.
inline HRESULT ParseIfDocument(const Variant& json, Variant* value) {
  const std::string_view text = Trim(json.Text());
  if (text.starts_with('{')) {
    const auto object = MakeJSONObject();
    *value = object;
    return object->Parse(text);
  }
  if (text.starts_with('[')) {
    const auto array = MakeJSONArray();
    *value = array;
    return array->Parse(text);
  }
  *value = json.IsText() && text.empty() ? Variant() : json;
  return S_OK;
}

// A whole number from 0 on, or its text.
inline bool ReadCode(const Variant& json, int32_t* code) {
  const int64_t number = json.IsInteger() ? json.Integer() : ParseInteger(json.Text()).value_or(-1);
  if (number < 0 || number > INT32_MAX) return false;
  *code = static_cast<int32_t>(number);
  return true;
}

}  // namespace kelvo::geo
