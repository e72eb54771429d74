#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

#include "com/date.h"
#include "com/unknown.h"

// One value of any type, and arrays of them.
namespace kelvo {

using VARTYPE = uint16_t;
inline constexpr VARTYPE VT_EMPTY = 0;  // not given
inline constexpr VARTYPE VT_NULL = 1;   // given as null
inline constexpr VARTYPE VT_I2 = 2;
inline constexpr VARTYPE VT_I4 = 3;
inline constexpr VARTYPE VT_R4 = 4;
inline constexpr VARTYPE VT_R8 = 5;
inline constexpr VARTYPE VT_DATE = 7;
inline constexpr VARTYPE VT_BSTR = 8;
inline constexpr VARTYPE VT_DISPATCH = 9;  // asked for, it means VT_UNKNOWN
inline constexpr VARTYPE VT_BOOL = 11;
inline constexpr VARTYPE VT_VARIANT = 12;  // elements of arrays only
inline constexpr VARTYPE VT_UNKNOWN = 13;
inline constexpr VARTYPE VT_UI1 = 17;
inline constexpr VARTYPE VT_I8 = 20;
inline constexpr VARTYPE VT_ARRAY = 0x2000;
inline constexpr VARTYPE kBytesType = VT_ARRAY | VT_UI1;

using OLECHAR = char;

// A text that may be null.
class BString {
 public:
  BString() = default;
  BString(std::string_view text) {
    if (text.data()) m_text.emplace(text);
  }
  BString(const char* text) : BString(text ? std::string_view(text) : std::string_view()) {}
  BString(String text) : m_text(std::move(text)) {}

  bool IsNull() const { return !m_text; }
  // data() is null for a null text.
  std::string_view Text() const { return m_text ? std::string_view(*m_text) : std::string_view(); }
  operator std::string_view() const { return Text(); }
  bool operator==(const BString&) const = default;

 private:
  std::optional<String> m_text;
};

template <class T>
concept IntegerValue = std::integral<T> && !std::same_as<T, bool> && !std::same_as<T, char>;
template <class T>
concept TextValue = std::convertible_to<const T&, std::string_view> && !std::is_null_pointer_v<T>;

class SafeArray;

// One value of a cell, a property or a JSON member. Copies share texts and arrays, which never change in place.
class Variant {
 public:
  Variant() noexcept = default;
  Variant(std::nullptr_t) noexcept : m_type(VT_NULL) {}
  template <std::same_as<bool> T>
  Variant(T value) noexcept : m_type(VT_BOOL), m_value{.integer = value} {}
  // The smallest of VT_UI1, VT_I2, VT_I4 and VT_I8 that holds every value of T.
  template <IntegerValue T>
  Variant(T value) noexcept : m_type(IntegerType<T>()), m_value{.integer = static_cast<int64_t>(value)} {}
  Variant(HRESULT code) noexcept : Variant(static_cast<int32_t>(code)) {}
  template <std::floating_point T>
  Variant(T value) noexcept : m_type(sizeof(T) == 4 ? VT_R4 : VT_R8), m_value{.number = static_cast<double>(value)} {}
  // A null data() is kept as "no text".
  template <TextValue T>
  Variant(const T& text) {
    if constexpr (std::is_pointer_v<T>) {
      HoldText(text ? std::string_view(text) : std::string_view());
    } else {
      HoldText(text);
    }
  }
  template <std::same_as<String> T>
  Variant(T&& text) {
    HoldBytes(VT_BSTR, std::move(text));
  }
  template <class T>
    requires std::is_base_of_v<IUnknown, T>
  Variant(T* object) noexcept : m_type(VT_UNKNOWN), m_value{.object = AsUnknown(object)} {
    Retain();
  }
  template <class T>
  Variant(const ComPtr<T>& object) noexcept : Variant(object.Get()) {}
  Variant(const SafeArray& array) noexcept;

  static Variant Null() noexcept { return nullptr; }
  static Variant FromDate(Date date) noexcept {
    Variant value(date);
    value.m_type = VT_DATE;
    return value;
  }
  // VT_ARRAY | VT_UI1, without a copy.
  static Variant FromBytes(std::string bytes);

  Variant(const Variant& other) noexcept : m_type(other.m_type), m_value(other.m_value) {
    if (IsCounted()) Retain();
  }
  Variant(Variant&& other) noexcept : m_type(std::exchange(other.m_type, VT_EMPTY)), m_value(other.m_value) {}
  Variant& operator=(Variant other) noexcept {
    std::swap(m_type, other.m_type);
    std::swap(m_value, other.m_value);
    return *this;
  }
  ~Variant() {
    if (IsCounted()) LetGo();
  }

  VARTYPE Type() const noexcept { return m_type; }
  bool IsNothing() const noexcept { return m_type <= VT_NULL; }
  bool IsInteger() const noexcept { return m_type == VT_I4 || m_type == VT_I8 || m_type == VT_I2 || m_type == VT_UI1; }
  bool IsDouble() const noexcept { return m_type == VT_R8 || m_type == VT_R4; }
  bool IsText() const noexcept { return m_type == VT_BSTR; }
  bool IsBytes() const noexcept { return m_type == kBytesType; }
  bool IsArray() const noexcept { return (m_type & VT_ARRAY) != 0; }

  // The value as it is held; a wrong question gives zero. Views live as long as the variant stays unchanged.
  bool Boolean() const noexcept { return m_type == VT_BOOL && m_value.integer != 0; }
  int64_t Integer() const noexcept { return IsInteger() ? m_value.integer : 0; }
  // Of a double or an integer.
  double Number() const noexcept { return IsDouble() ? m_value.number : static_cast<double>(Integer()); }
  Date DateValue() const noexcept { return m_type == VT_DATE ? m_value.number : 0; }
  std::string_view Text() const noexcept;
  std::string_view Bytes() const noexcept;
  // Without a reference.
  IUnknown* Object() const noexcept { return m_type == VT_UNKNOWN ? m_value.object : nullptr; }
  SafeArray Array() const noexcept;

  // `result` may be the source. DISP_E_TYPEMISMATCH for VT_NULL and for text that is not wholly such a value,
  // DISP_E_OVERFLOW when it does not fit, E_NOINTERFACE when there is no object. VT_EMPTY becomes 0 or "".
  HRESULT ChangeType(VARTYPE type, Variant* result) const noexcept;
  // The rules of ChangeType, where the reason of a failure does not matter.
  std::optional<int64_t> AsInteger() const noexcept;
  std::optional<double> AsNumber() const noexcept;
  String AsText() const;

  // Same type and value; objects are compared through IClone.
  bool operator==(const Variant& other) const noexcept;

 private:
  friend class SafeArray;
  struct Shared;
  union Value {
    int64_t integer;
    double number;
    IUnknown* object;
    Shared* shared;
  };

  template <class T>
  static constexpr VARTYPE IntegerType() {
    if (std::is_same_v<T, uint8_t>) return VT_UI1;
    const size_t size = std::is_signed_v<T> ? sizeof(T) : 2 * sizeof(T);
    return size <= 2 ? VT_I2 : size == 4 ? VT_I4 : VT_I8;
  }

  bool IsCounted() const noexcept { return m_type == VT_BSTR || m_type == VT_UNKNOWN || IsArray(); }
  void HoldText(std::string_view text);
  void HoldBytes(VARTYPE type, String&& bytes);
  void Retain() const noexcept;
  void LetGo() noexcept;

  VARTYPE m_type = VT_EMPTY;
  Value m_value{};
};

// Elements of one type: VT_UI1, VT_I4, VT_I8, VT_R8, VT_BSTR, VT_VARIANT or VT_UNKNOWN. Copies share their elements
// until one of them changes.
class SafeArray {
 public:
  SafeArray() noexcept : SafeArray(VT_UI1) {}
  explicit SafeArray(VARTYPE elementType) noexcept;
  static SafeArray FromBytes(std::string bytes);

  VARTYPE ElementType() const noexcept { return m_content.Type() & ~VT_ARRAY; }
  size_t size() const noexcept;
  bool empty() const noexcept { return size() == 0; }
  // An array of VT_UI1 has bytes, every other has items.
  std::string_view Bytes() const noexcept { return m_content.Bytes(); }
  std::span<const Variant> Items() const noexcept;

  // The value is changed to the element type, with the failures of ChangeType.
  HRESULT Add(const Variant& value) noexcept;

  bool operator==(const SafeArray& other) const noexcept { return m_content == other.m_content; }

 private:
  friend class Variant;
  HRESULT Append(const Variant& value);

  Variant m_content;
};

}  // namespace kelvo
