#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>

#include "com/variant.h"

// Names with values, as a counted object.
namespace kelvo {

struct NamedValue {
  String name;
  Variant value;
};

// Names with values in the order of their first setting. Names ignore case and keep their first spelling. Answers
// IClone (deep) and IPersistStream; XML type "PropertySet".
struct IPropertySet : IUnknown {
  static constexpr Guid kIids[] = {"F0BA6ABC-8E9F-11D0-B4AB-0000F8037368"_guid};

  // Absent: E_FAIL and VT_EMPTY, without error information. A present VT_EMPTY is S_OK.
  virtual HRESULT GetProperty(std::string_view name, Variant* value) noexcept = 0;
  virtual HRESULT SetProperty(std::string_view name, const Variant& value) noexcept = 0;
  // S_OK also when absent.
  virtual HRESULT RemoveProperty(std::string_view name) noexcept = 0;
  virtual void RemoveAll() noexcept = 0;
  virtual int32_t Count() noexcept = 0;
  // Either out value may be null.
  virtual HRESULT GetAt(int32_t index, String* name, Variant* value) noexcept = 0;

  // Without copies; valid until the set changes. Null when absent.
  virtual const Variant* Find(std::string_view name) noexcept = 0;
  virtual std::span<const NamedValue> Items() noexcept = 0;
};

inline constexpr Guid kPropertySetClass = "588E5A11-D09B-11D1-AA7C-00C04FA33A15"_guid;

HRESULT CreatePropertySet(IPropertySet** set) noexcept;

// The value when it is there and of that kind; also for a null set. T: bool, an integer that it fits, double (also of
// an integer or a date), String, Variant, or ComPtr of an interface that the object answers.
template <class T>
std::optional<T> Property(IPropertySet* set, std::string_view name) {
  const Variant* value = set ? set->Find(name) : nullptr;
  if (!value) return std::nullopt;
  if constexpr (std::is_same_v<T, Variant>) {
    return *value;
  } else if constexpr (std::is_same_v<T, bool>) {
    if (value->Type() == VT_BOOL) return value->Boolean();
  } else if constexpr (std::is_integral_v<T>) {
    if (value->IsInteger() && std::in_range<T>(value->Integer())) return static_cast<T>(value->Integer());
  } else if constexpr (std::is_same_v<T, double>) {
    if (value->IsDouble() || value->IsInteger() || value->Type() == VT_DATE) return value->AsNumber();
  } else if constexpr (TextValue<T>) {
    if (value->IsText()) return T(value->Text());
  } else {
    if (T object = query<std::remove_pointer_t<decltype(T().Get())>>(value->Object())) return object;
  }
  return std::nullopt;
}

}  // namespace kelvo
