#pragma once

#include "json/serialize.h"
#include "module/platform.h"

// What the typed lists of value objects share.
namespace orvane {

// Any of the library's lists, for callers who do not know its struct. Layers and tables go in and out as themselves,
// other elements as copies.
struct IXMLObjectArrayImpl : IUnknown {
  static constexpr Guid kIids[] = {"87EDD101-3431-4518-823D-F62D10CCABF6"_guid};

  virtual int32_t Count() noexcept = 0;
  // E_INVALIDARG for an index outside.
  virtual HRESULT GetElement(int32_t index, IUnknown** element) noexcept = 0;
  // The first that is this object or equal to it; S_FALSE when there is none.
  virtual HRESULT RemoveElement(IUnknown* object) noexcept = 0;
  // Null, and an object of another kind, add an empty element.
  virtual HRESULT AddElement(IUnknown* object) noexcept = 0;
};

// -1 when no element is that object or equal to it.
int32_t FindElement(IXMLObjectArrayImpl& list, IUnknown* object) noexcept;

// Elements without a JSON form are left out.
HRESULT WriteElements(IXMLObjectArrayImpl& list, IPropertySet* options, IJSONArray* array) noexcept;
// Adds to the list. An unreadable element is E_FAIL, unless the option "IgnoreMissingArrayElements" is true.
HRESULT ReadElements(IXMLObjectArrayImpl& list, std::string_view elementType, IPropertySet* options,
                     IJSONArray* array) noexcept;

}  // namespace orvane
