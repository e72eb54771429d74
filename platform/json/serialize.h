#pragma once

#include <string_view>

#include "com/unknown.h"

// Objects that write themselves as JSON and read themselves back.
namespace kelvo {

class IJSONArray;
class IJSONObject;
struct IPropertySet;

// An object that writes itself; what is written reads back equal. `options` may be null.
struct IJSONSerialize : IUnknown {
  static constexpr Guid kIids[] = {"6D7E3A0F-78EA-4859-AA1B-0D9245E9128C"_guid};

  virtual HRESULT WriteJSON(IPropertySet* options, IJSONObject* object) noexcept = 0;
  // Unknown members are passed over. A null object fills nothing and succeeds where nothing is required.
  virtual HRESULT ReadJSON(IPropertySet* options, IJSONObject* object) noexcept = 0;
};

struct IJSONArraySerialize : IUnknown {
  static constexpr Guid kIids[] = {"66A3C6D2-10EB-49AD-8B57-1F9D238DE55E"_guid};

  virtual HRESULT WriteJSON(IPropertySet* options, IJSONArray* array) noexcept = 0;
  virtual HRESULT ReadJSON(IPropertySet* options, IJSONArray* array) noexcept = 0;
};

// The members of a property set, and back; a set's former content goes.
ComPtr<IJSONObject> ToJSON(IPropertySet* properties);
void FromJSON(IJSONObject* source, IPropertySet* properties);

// An object that serializes itself or a property set becomes an object, a nested list an array; all else is left out.
void AppendJSON(IJSONArray* array, IPropertySet* options, IUnknown* element);
// Makes an object of the persistable class with that XML type and lets it read itself. Null for a null element.
ComPtr<IUnknown> ReadElement(IJSONArray* array, int32_t index, std::string_view xmlType, IPropertySet* options);

}  // namespace kelvo
