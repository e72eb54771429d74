/*
 * Searches typed lists and moves them to and from JSON through IXMLObjectArrayImpl alone, so the
 * code needs no knowledge of the element type.
 */
#include "faces/object_list.h"

#include "base/property_set.h"
#include "com/persist.h"
#include "json/document.h"

namespace orvane {

// An element that cannot be fetched is passed over and does not end the search.
int32_t FindElement(IXMLObjectArrayImpl& list, IUnknown* object) noexcept {
  for (int32_t index = 0; index < list.Count(); ++index) {
    ComPtr<IUnknown> element;
    if (Succeeded(list.GetElement(index, element.Out())) && EqualObjects(element, object)) return index;
  }
  return -1;
}

HRESULT WriteElements(IXMLObjectArrayImpl& list, IPropertySet* options, IJSONArray* array) noexcept {
  if (!array) return E_POINTER;
  return Guarded([&] {
    for (int32_t index = 0; index < list.Count(); ++index) {
      ComPtr<IUnknown> element;
      // A failure here ends the writing, and the elements already appended stay in `array`.
      RETURN_IF_FAILED(list.GetElement(index, element.Out()));
      AppendJSON(array, options, element);
    }
    return S_OK;
  });
}

HRESULT ReadElements(IXMLObjectArrayImpl& list, std::string_view elementType, IPropertySet* options,
                     IJSONArray* array) noexcept {
  return Guarded([&] {
    const bool skips = Property<bool>(options, "IgnoreMissingArrayElements").value_or(false);
    for (int32_t index = 0; index < array->Count(); ++index) {
      ComPtr<IUnknown> element;
      // Guarded on its own, so that an exception from one element becomes its HRESULT and the loop
      // can go on.
      const HRESULT read = GuardedOut(element.Out(), [&] { return ReadElement(array, index, elementType, options); });
      // Success codes other than S_OK also count as unreadable. A failing AddElement ends the call
      // even when elements may be skipped.
      if (read == S_OK) {
        RETURN_IF_FAILED(list.AddElement(element));
      } else if (skips) {
        // Otherwise the error of a skipped element would remain set after a successful call.
        ClearErrorInfo();
      } else {
        return E_FAIL;
      }
    }
    return S_OK;
  });
}

}  // namespace orvane
