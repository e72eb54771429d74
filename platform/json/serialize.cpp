/*
 * Turns elements of a list into JSON and back by asking each object which interface it has.
 * Writing and reading try the same order: the object's own IJSONSerialize, then its property set,
 * then IJSONArraySerialize. Reading first makes the object from the class that the XML type names.
 * A failure that an object reports is thrown.
 */
#include "json/serialize.h"

#include "base/property_set.h"
#include "base/text.h"
#include "com/class_table.h"
#include "json/document.h"

namespace kelvo {

namespace {

// The JSON must also be of the kind that the interface reads: an object for the first two, an
// array for the last. Without such a pair it refuses, whereas AppendJSON leaves an element out.
void ReadInto(IUnknown* source, IPropertySet* options, IUnknown* object) {
  const auto members = query<IJSONObject>(source);
  const auto elements = query<IJSONArray>(source);
  if (const auto serialize = query<IJSONSerialize>(object); serialize && members) {
    ThrowIfFailed(serialize->ReadJSON(options, members));
  } else if (const auto properties = query<IPropertySet>(object); properties && members) {
    FromJSON(members, properties);
  } else if (const auto list = query<IJSONArraySerialize>(object); list && elements) {
    ThrowIfFailed(list->ReadJSON(options, elements));
  } else {
    Fail(E_INVALIDARG, "An element of the JSON array is of the wrong kind.");
  }
}

}  // namespace

ComPtr<IJSONObject> ToJSON(IPropertySet* properties) {
  ComPtr<IJSONObject> object = MakeJSONObject();
  for (const NamedValue& property : properties->Items()) object->Put(property.name, property.value);
  return object;
}

void FromJSON(IJSONObject* source, IPropertySet* properties) {
  // A failure in the loop leaves the set with only the members copied before it.
  properties->RemoveAll();
  for (auto& [key, node] : source->Members()) ThrowIfFailed(properties->SetProperty(key, node.Value()));
}

void AppendJSON(IJSONArray* array, IPropertySet* options, IUnknown* element) {
  if (const auto serialize = query<IJSONSerialize>(element)) {
    ThrowIfFailed(serialize->WriteJSON(options, array->AddObject()));
  } else if (const auto properties = query<IPropertySet>(element)) {
    array->Put(ToJSON(properties));
  } else if (const auto list = query<IJSONArraySerialize>(element)) {
    ThrowIfFailed(list->WriteJSON(options, array->AddArray()));
  }
}

ComPtr<IUnknown> ReadElement(IJSONArray* array, int32_t index, std::string_view xmlType, IPropertySet* options) {
  const Variant source = array->GetVariant(index);
  if (source.IsNothing()) return nullptr;
  // An unknown name and a class that is not persistable end in the same refusal, before anything
  // is created.
  const ClassInfo* info = FindClassByXmlType(xmlType);
  if (!info || !info->persistable) Fail(REGDB_E_CLASSNOTREG, Format("The type '%s' is unknown.", xmlType));
  ComPtr<IUnknown> object;
  ThrowIfFailed(CreateObject(info->id, object.Out()));
  ReadInto(source.Object(), options, object);
  return object;
}

}  // namespace kelvo
