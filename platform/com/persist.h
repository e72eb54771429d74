#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>

#include "com/stream.h"
#include "com/variant.h"

// Objects that are saved to a stream, loaded from it and cloned.
namespace kelvo {

struct IPersistStream : IUnknown {
  static constexpr Guid kIids[] = {"00000109-0000-0000-C000-000000000046"_guid,
                                   "0000010C-0000-0000-C000-000000000046"_guid};

  virtual HRESULT GetClassID(Guid* classId) noexcept = 0;
  // S_OK when changed since it was loaded or saved; most objects keep no track of that.
  virtual HRESULT IsDirty() noexcept { return S_FALSE; }
  virtual HRESULT Load(IStream* stream) noexcept = 0;
  virtual HRESULT Save(IStream* stream, bool clearDirty) noexcept = 0;
  virtual HRESULT GetSizeMax(uint64_t*) noexcept { return E_NOTIMPL; }
};
using IPersist = IPersistStream;

// The oldest document an object fits into.
struct IDocumentVersionSupport : IUnknown {
  static constexpr Guid kIids[] = {"C9E7A782-3DDC-411F-8A66-908C579F123D"_guid,
                                   "72CA65B9-13DE-48B7-8443-717B69B72A99"_guid};

  virtual HRESULT SupportsVersion(int32_t version, bool* supported) noexcept = 0;
  virtual HRESULT ConvertForVersion(int32_t version, IUnknown** substitute) noexcept = 0;
  virtual HRESULT GetMinimumNamespace(String* xmlNamespace) noexcept = 0;
};

struct IClone : IUnknown {
  static constexpr Guid kIids[] = {"9BFF8AEB-E415-11D0-943C-080009EEBECB"_guid};

  // Independent and deep.
  virtual HRESULT Clone(IClone** copy) noexcept = 0;
  // Another class: E_FAIL, target unchanged.
  virtual HRESULT Assign(IClone* source) noexcept = 0;
  // Same class and values; a null other is unequal.
  virtual HRESULT IsEqual(IClone* other, bool* equal) noexcept = 0;
  // S_FALSE when not.
  virtual HRESULT IsIdentical(IClone* other, bool* identical) noexcept;
};

// An object that answers it is left out when a map document is saved.
struct INoPersistInMireloDocument : IUnknown {
  static constexpr Guid kIids[] = {"4BF42172-9DCE-4E03-A974-6C161F94293A"_guid};
};

template <class T>
concept PlainValue = std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Guid>;

// All of `size` bytes, or STG_E_READFAULT.
HRESULT ReadExactly(IStream* stream, void* buffer, uint32_t size) noexcept;
HRESULT WriteText(IStream* stream, std::string_view text) noexcept;
HRESULT WriteVariant(IStream* stream, const Variant& value) noexcept;

// Numbers, bool and Guid as they lie in memory; text as 32-bit byte count and UTF-8; a Variant as type and value.
template <class T>
HRESULT WriteValue(IStream* stream, const T& value) noexcept {
  if constexpr (PlainValue<T>) {
    return stream ? stream->Write(&value, sizeof value) : E_POINTER;
  } else if constexpr (TextValue<T>) {
    return WriteText(stream, value);
  } else {
    static_assert(std::is_same_v<T, Variant>, "objects go through SaveObject");
    return WriteVariant(stream, value);
  }
}

template <PlainValue T>
HRESULT ReadValue(IStream* stream, T* value) noexcept {
  if (!value) return E_POINTER;
  std::conditional_t<std::is_same_v<T, bool>, uint8_t, T> read{};
  RETURN_IF_FAILED(ReadExactly(stream, &read, sizeof read));
  *value = static_cast<T>(read);
  return S_OK;
}
HRESULT ReadValue(IStream* stream, String* text) noexcept;
HRESULT ReadValue(IStream* stream, Variant* value) noexcept;

// A 32-bit count; negative, or more than the rest of the stream can hold: E_FAIL. Every list is read through it.
HRESULT ReadCount(IStream* stream, uint32_t bytesEach, int32_t* count) noexcept;

// What even a null record takes.
inline constexpr uint32_t kObjectRecordBytes = 20;

// Class id, a zero word, and what the object's Save writes. Without IPersistStream: E_NOINTERFACE.
HRESULT SaveObject(IUnknown* object, IStream* stream, bool clearDirty) noexcept;
// A null record gives null and S_OK; a class that is unknown or not persistable REGDB_E_CLASSNOTREG; records nested
// more than 64 deep E_FAIL.
HRESULT LoadObject(IStream* stream, const Guid& iid, void** object) noexcept;

template <class T>
HRESULT LoadObject(IStream* stream, T** object) noexcept {
  if (!object) return E_POINTER;
  void* loaded = nullptr;
  const HRESULT result = LoadObject(stream, IidOf<T>(), &loaded);
  *object = static_cast<T*>(loaded);
  return result;
}

// A class's stream version for a document version; beyond the table its last entry. -1: it cannot be stored there.
int16_t SaveVersion(int32_t documentVersion, std::span<const int16_t> table) noexcept;

// The same object, both null, or equal by IClone.
bool EqualObjects(IUnknown* a, IUnknown* b) noexcept;
// An object that answers IClone is cloned; any other, and null, is shared.
HRESULT CloneOrShare(IUnknown* object, IUnknown** copy) noexcept;

}  // namespace kelvo
