#include "json/serialize.h"

#include "base/property_set.h"
#include "base/text.h"
#include "com/class_table.h"
#include "com/error_info.h"
#include "json/document.h"

namespace kelvo {

namespace {

HRESULT FillProperties(IJSONObject* source, IPropertySet* properties) {
  properties->RemoveAll();
  String key;
  Variant value;
  for (int32_t i = 0; source && i < source->Count(); ++i) {
    RETURN_IF_FAILED(source->GetAt(i, &key, &value));
    RETURN_IF_FAILED(properties->SetProperty(key, value));
  }
  return S_OK;
}

HRESULT ReadInto(IUnknown* source, IPropertySet* options, IUnknown* object) {
  if (auto members = query<IJSONObject>(source)) return FromJSON(members, options, object);
  const auto elements = query<IJSONArray>(source);
  const auto list = query<IJSONArraySerialize>(object);
  if (!elements || !list) return Refuse(E_INVALIDARG, "An element of the JSON array is of the wrong kind.");
  return list->ReadJSON(options, elements);
}

}  // namespace

HRESULT ToJSON(IUnknown* object, IPropertySet* options, IJSONObject* target) {
  if (!object || !target) return E_POINTER;
  if (auto serialize = query<IJSONSerialize>(object)) return serialize->WriteJSON(options, target);
  const auto properties = query<IPropertySet>(object);
  if (!properties) return E_NOINTERFACE;
  for (const NamedValue& property : properties->Items()) RETURN_IF_FAILED(target->Add(property.name, property.value));
  return S_OK;
}

HRESULT FromJSON(IJSONObject* source, IPropertySet* options, IUnknown* object) {
  if (!object) return E_POINTER;
  if (auto serialize = query<IJSONSerialize>(object)) return serialize->ReadJSON(options, source);
  const auto properties = query<IPropertySet>(object);
  return properties ? FillProperties(source, properties) : E_NOINTERFACE;
}

HRESULT AppendJSON(IJSONArray* array, IPropertySet* options, IUnknown* element) {
  if (!array) return E_POINTER;
  if (query<IJSONSerialize>(element) || query<IPropertySet>(element)) {
    const auto members = MakeJSONObject();
    RETURN_IF_FAILED(ToJSON(element, options, members));
    return array->Add(members);
  }
  const auto list = query<IJSONArraySerialize>(element);
  if (!list) return S_FALSE;
  const auto elements = MakeJSONArray();
  RETURN_IF_FAILED(list->WriteJSON(options, elements));
  return array->Add(elements);
}

HRESULT ReadElement(IJSONArray* array, int32_t index, std::string_view xmlType, IPropertySet* options,
                    IUnknown** element) {
  if (!array || !element) return E_POINTER;
  *element = nullptr;
  Variant source;
  if (array->GetVariant(index, &source) != S_OK) return E_INVALIDARG;
  if (source.IsNothing()) return S_FALSE;
  const ClassInfo* info = FindClassByXmlType(xmlType);
  if (!info || !info->persistable) return Refuse(REGDB_E_CLASSNOTREG, Format("The type '%s' is unknown.", xmlType));
  ComPtr<IUnknown> object;
  RETURN_IF_FAILED(CreateObject(info->id, object.Out()));
  RETURN_IF_FAILED(ReadInto(source.Object(), options, object));
  return object.CopyTo(element);
}

}  // namespace kelvo
