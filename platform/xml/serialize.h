#pragma once

#include <string_view>

#include "com/unknown.h"
#include "com/variant.h"

// Objects that write themselves as XML elements and read themselves back.
namespace kelvo {

// Option: geometries leave their spatial reference out.
inline constexpr std::string_view kNoSpatialReference = "NoSpatialReference";
// Option of a message that changes something: Find refuses a member whose name is a slip of the one that it seeks.
inline constexpr std::string_view kRefuseSlips = "RefuseSlips";

// One XML element, being read or written.
struct IXMLSerializeData : IUnknown {
  static constexpr Guid kIids[] = {"3E6B0C52-9A41-4F7D-B8C3-51D2A07E94F6"_guid};

  virtual HRESULT SetType(std::string_view xmlNamespace, std::string_view typeName) noexcept = 0;
  // The document's.
  virtual HRESULT GetNamespace(String* xmlNamespace) noexcept = 0;

  // The first member of that name; S_FALSE and -1 when absent.
  virtual HRESULT Find(std::string_view name, int32_t* index) noexcept = 0;
  virtual int32_t Count() noexcept = 0;

  // A member that is not such a value is E_INVALIDARG; one marked as nil is S_FALSE, and VT_NULL as a Variant.
  virtual HRESULT Get(int32_t index, bool* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, int32_t* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, int64_t* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, double* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, String* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, Variant* value) noexcept = 0;
  virtual HRESULT Get(int32_t index, SafeArray* bytes) noexcept = 0;
  // Makes the object and lets it read itself. The document's own type counts, `typeName` when it names none. An empty
  // member without a type gives null; a type without persistable class is REGDB_E_CLASSNOTREG, deeper than 64 E_FAIL.
  virtual HRESULT GetObject(int32_t index, std::string_view xmlNamespace, std::string_view typeName,
                            IUnknown** object) noexcept = 0;
  // A member that has members of its own but is no object.
  virtual HRESULT GetElement(int32_t index, IXMLSerializeData** element) noexcept = 0;

  // A boolean, a number, a text, bytes or an object; a null object writes nothing. A Variant is written with its type.
  template <class T>
  HRESULT Add(std::string_view name, const T& value) noexcept {
    if constexpr (std::is_same_v<T, Variant>) {
      return AddVariant(name, value);
    } else if constexpr (requires { AsUnknown(value); }) {
      return AddObject(name, AsUnknown(value));
    } else {
      return Guarded([&] { return AddPlain(name, Variant(value)); });
    }
  }
  virtual HRESULT AddPlain(std::string_view name, const Variant& value) noexcept = 0;
  virtual HRESULT AddVariant(std::string_view name, const Variant& value) noexcept = 0;
  virtual HRESULT AddObject(std::string_view name, IUnknown* object) noexcept = 0;
  virtual HRESULT AddElement(std::string_view name, IXMLSerializeData** element) noexcept = 0;

  // For the members added to this element later, and all below them. GetOption is S_FALSE when it is not set.
  virtual HRESULT SetOption(std::string_view name, const Variant& value) noexcept = 0;
  virtual HRESULT GetOption(std::string_view name, Variant* value) noexcept = 0;
};

// An object that writes itself as XML. Property sets, lists and time objects are written without it.
struct IXMLSerialize : IUnknown {
  static constexpr Guid kIids[] = {"C8545045-6615-48E3-AF27-52A0E5FC35E2"_guid};

  virtual HRESULT Serialize(IXMLSerializeData* data) noexcept = 0;
  virtual HRESULT Deserialize(IXMLSerializeData* data) noexcept = 0;
};

// Names the element's type in the namespace of its document.
HRESULT SetXMLType(IXMLSerializeData* data, std::string_view typeName);

// Find and Get in one: S_FALSE for an absent member, and `value` keeps what it held.
template <class T>
HRESULT GetXMLMember(IXMLSerializeData* data, std::string_view name, T* value) {
  int32_t index = -1;
  const HRESULT found = data->Find(name, &index);
  return found == S_OK ? data->Get(index, value) : found;
}

// Find and GetObject in one: S_FALSE and null for an absent member.
HRESULT GetXMLObject(IXMLSerializeData* data, std::string_view name, std::string_view typeName, IUnknown** object);

}  // namespace kelvo
