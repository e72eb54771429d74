#pragma once

#include <string_view>

#include "xml/serialize.h"

// Objects that answer IXMLSerialize, and those of base/, which knows no XML.
namespace kelvo {

// E_NOINTERFACE for any other.
HRESULT WriteObject(IUnknown* object, IXMLSerializeData* data);
HRESULT ReadObject(IXMLSerializeData* data, std::string_view typeName, IUnknown** object);

}  // namespace kelvo
