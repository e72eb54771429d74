#pragma once

#include <string_view>

#include "json/document.h"

// For what clients send: a document may take seventy times the size of its text. All of the text is checked, but large
// lists and objects stay in it until somebody asks for them, so it must outlive the document and its parts. The later
// objects of a long list stay there even then.
//
// `count` grows by the values that the document would have if all of it were asked for. Of those later objects only the
// largest counts, for whoever peeks at one after the other.
namespace kelvo {

ComPtr<IJSONObject> ParseJSONInPlace(std::string_view text, size_t* count = nullptr);
// The same, but null in place of a failure.
ComPtr<IJSONObject> TryParseJSONInPlace(std::string_view text);

// A form parameter of a request: "true", "false", a number spelt as we would write it, and a whole object or array
// become that; all else stays text.
void AddFormValue(IJSONObject* object, std::string_view key, std::string_view text, size_t* count = nullptr);

// As IJSONArray::Get, for those who only read: an object that lies in the text is not kept by the array afterwards.
// Null when it is no object.
ComPtr<IJSONObject> PeekObject(IJSONArray* array, int32_t index);

}  // namespace kelvo
