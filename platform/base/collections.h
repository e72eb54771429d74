#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

#include "com/class_table.h"
#include "com/unknown.h"

// Lists as counted objects, for COM and SOAP callers.
namespace kelvo {

// A list for what crosses an interface or is saved; inside a library use std::vector. All keep the order of adding and
// answer IClone, the arrays IPersistStream too. None answers another's interface.
template <class T>
struct IList : IUnknown {
  using Element = T;
  // Keeps `query<IList<T>>` from compiling: ask for one of the named lists below.
  static constexpr std::nullptr_t kIids{};

  virtual int32_t Count() noexcept = 0;
  virtual HRESULT Get(int32_t index, T* value) noexcept = 0;
  // In a set these three give S_FALSE for a value that is there already.
  virtual HRESULT Add(const T& value) noexcept = 0;
  // -1 appends.
  virtual HRESULT Insert(int32_t index, const T& value) noexcept = 0;
  // Beyond the end an array fills the gap with empty elements.
  virtual HRESULT Put(int32_t index, const T& value) noexcept = 0;
  virtual HRESULT Remove(int32_t index) noexcept = 0;
  virtual void RemoveAll() noexcept = 0;
  virtual bool Contains(const T& value) noexcept = 0;
  // Valid until the list changes.
  virtual std::span<const T> Items() noexcept = 0;

  HRESULT Get(int32_t index, IUnknown** object) noexcept
    requires std::is_same_v<T, ComPtr<IUnknown>>
  {
    T found;
    const HRESULT result = Get(index, &found);
    RETURN_IF_FAILED(found.CopyTo(object));
    return result;
  }
};

// XML type "ArrayOfInt".
struct ILongArray : IList<int32_t> {
  static constexpr Guid kIids[] = {"54F9FFB6-E91F-11D2-9F81-00C04F8ECE27"_guid};
  static constexpr Guid kClass = "98BFB808-E91F-11D2-9F81-00C04F8ECE27"_guid;
};

// "ArrayOfLong".
struct ILongLongArray : IList<int64_t> {
  static constexpr Guid kIids[] = {"0AC34DFD-1B24-4EC5-9B38-0E09444B33C4"_guid};
  static constexpr Guid kClass = "18A3AE3A-11A8-4C27-BAC9-7411312AD6E0"_guid;
};

// "ArrayOfString".
struct IStringArray : IList<String> {
  static constexpr Guid kIids[] = {"206216C9-7253-4A4D-92DD-60329FD9D792"_guid};
  static constexpr Guid kClass = "A7F92065-36CE-47B6-A463-4763DA947CC2"_guid;
};

// "ArrayOfObject". Elements may be null.
struct IObjectArray : IList<ComPtr<IUnknown>> {
  static constexpr Guid kIids[] = {"AAFB54D9-AAF8-11D2-87F3-0000F8751720"_guid};
  static constexpr Guid kClass = "8F2B6061-AB00-11D2-87F4-0000F8751720"_guid;
};
using IArray = IObjectArray;

// Each object once, by identity.
struct IObjectSet : IList<ComPtr<IUnknown>> {
  static constexpr Guid kIids[] = {"33848E02-983B-11D1-8463-0000F875B9C6"_guid};
  static constexpr Guid kClass = "33848E03-983B-11D1-8463-0000F875B9C6"_guid;
};

struct IGuidSet : IList<Guid> {
  static constexpr Guid kIids[] = {"747BDAF1-CAA8-11D2-B2BE-0000F878229E"_guid};
  static constexpr Guid kClass = "737BDAF0-CAA8-11D2-B2BE-0000F878229E"_guid;
};
using GuidSet = IGuidSet;

template <class T>
HRESULT CreateList(T** list) noexcept {
  return CreateObject(T::kClass, list);
}

}  // namespace kelvo
