/*
 * Helpers over IXMLSerializeData that spare callers the namespace lookup and the search for an
 * index.
 */
#include "xml/serialize.h"

#include "xml/namespaces.h"

namespace kelvo {

HRESULT SetXMLType(IXMLSerializeData* data, std::string_view typeName) {
  if (!data) return E_POINTER;
  String xmlNamespace;
  RETURN_IF_FAILED(data->GetNamespace(&xmlNamespace));
  return data->SetType(xmlNamespace, typeName);
}

HRESULT GetXMLObject(IXMLSerializeData* data, std::string_view name, std::string_view typeName, IUnknown** object) {
  if (!data || !object) return E_POINTER;
  *object = nullptr;
  int32_t index = -1;
  const HRESULT found = data->Find(name, &index);
  // An absent member's S_FALSE and any failure of Find pass through unchanged, with the object
  // already null.
  return found == S_OK ? data->GetObject(index, PresentNamespace(), typeName, object) : found;
}

}  // namespace kelvo
