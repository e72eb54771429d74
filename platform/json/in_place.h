#pragma once

#include <string_view>

#include "json/document.h"

// For texts with very long lists of objects, which would take three times their size as documents. All of the text is
// checked, but such objects stay in it until somebody asks for them: the text must outlive the document and its parts.
namespace kelvo {

ComPtr<IJSONObject> ParseJSONInPlace(std::string_view text);
void AddFormValueInPlace(IJSONObject* object, std::string_view key, std::string_view text);

// As IJSONArray::Get, for those who only read: an object that lies in the text is not kept by the array afterwards.
// Null when it is no object.
ComPtr<IJSONObject> PeekObject(IJSONArray* array, int32_t index);

}  // namespace kelvo
