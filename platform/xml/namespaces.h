#pragma once

#include <string_view>

#include "com/hresult.h"

// The XML namespaces of the document versions.
namespace kelvo {

// 4 and below, 5, and all later document versions have a namespace each.
std::string_view NamespaceOf(int32_t version);
// -1 for an unknown namespace.
int32_t VersionOf(std::string_view xmlNamespace);
// The namespace of the present version.
std::string_view PresentNamespace();

// "3.7.0" is 370; an empty or unreadable text is the present version.
int32_t VersionFromJSON(std::string_view text);
String VersionToJSON(int32_t version);

}  // namespace kelvo
