/*
 * Picks, at compile time, the code that stores, copies and compares a member, so that tables can
 * treat members of different types alike. CodecOf takes the codec that OwnCodec has for the type,
 * or a FormCodec when a form is named. Specializations nest: a vector of optional int32_t becomes
 * a SequenceCodec over a SequenceCodec over a ScalarCodec. Codecs see values only as void
 * pointers, so each must be given memory of exactly the type that it was chosen for.
 */
#pragma once

#include <optional>
#include <type_traits>
#include <vector>

#include "xml/value_object.h"

// How each kind of member is stored. Tables are written with xml/members.h, which picks from these.
namespace kelvo {

// A declaration is enough here, because the codecs take it by reference.
struct ValueMember;

// The forms that many types share.
struct AsIs {};

// An id that old peers know as 32 bits; a larger one is logged and E_ID_TOO_LARGE.
struct AsInt32 {
  using Stored = int32_t;
  static HRESULT Pack(int64_t id, int32_t* stored);
  static HRESULT Unpack(int32_t stored, int64_t* id);
};

// Bytes held in a String, for XML.
struct AsBase64 {
  using Stored = String;
  static HRESULT Pack(const String& bytes, String* stored);
  static HRESULT Unpack(const String& stored, String* bytes);
};

// Stores an enumeration as its number.
struct AsEnumerationCode {
  using Stored = int32_t;
  static HRESULT Pack(auto value, int32_t* stored) {
    *stored = static_cast<int32_t>(value);
    return S_OK;
  }
  template <class Enumeration>
  static HRESULT Unpack(int32_t stored, Enumeration* value) {
    *value = static_cast<Enumeration>(stored);
    // Casting back finds a number that the underlying type cannot hold: with 16 bits, 65537 would
    // become 1 and is refused. It does not tell whether the number has a name in the enumeration.
    // The value is already overwritten when this fails.
    return static_cast<int32_t>(*value) == stored ? S_OK : E_INVALIDARG;
  }
};

// The pointers lead to the member itself, not to the struct around it. Codecs keep nothing about a
// value between calls, so one constant can serve all members of a type.
class Codec {
 public:
  // The flag matters to objects inside the value; structs and sequences hand it down to them.
  virtual HRESULT Save(const void* value, IStream* stream, bool clearDirty) const = 0;
  virtual HRESULT Load(void* value, IStream* stream) const = 0;
  // May add nothing and still return S_OK, as for an empty optional.
  virtual HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const = 0;
  // S_FALSE when the element holds no value.
  virtual HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const = 0;
  // For a value that was copied member by member and still shares its objects with the original.
  // Each object pointer is replaced with what CloneOrShare gives.
  virtual HRESULT Unshare(void* value) const = 0;
  virtual bool Equal(const void* a, const void* b) const = 0;
};

// The types must match exactly. An unlisted one, such as uint32_t, stops at the assertion in
// CodecOf instead of being converted unnoticed.
template <class T>
concept ScalarMember =
    std::is_same_v<T, bool> || std::is_same_v<T, int16_t> || std::is_same_v<T, int32_t> || std::is_same_v<T, int64_t> ||
    std::is_same_v<T, double> || std::is_same_v<T, String> || std::is_same_v<T, Guid> || std::is_same_v<T, Variant>;

template <class T>
class ScalarCodec final : public Codec {
 public:
  HRESULT Save(const void* value, IStream* stream, bool clearDirty) const override;
  HRESULT Load(void* value, IStream* stream) const override;
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override;
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override;
  HRESULT Unshare(void* value) const override;
  bool Equal(const void* a, const void* b) const override;
};

// One class for all structs: what differs between them is in the ValueType, which must outlive the
// codec.
class StructCodec final : public Codec {
 public:
  constexpr explicit StructCodec(const ValueType* type) : m_type(type) {}

  HRESULT Save(const void* value, IStream* stream, bool clearDirty) const override;
  HRESULT Load(void* value, IStream* stream) const override;
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override;
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override;
  HRESULT Unshare(void* value) const override;
  bool Equal(const void* a, const void* b) const override;

 private:
  const ValueType* m_type;
};

// One class for all interfaces. The two functions know the real type of the pointer, and the codec
// deals in IUnknown only.
class ObjectCodec final : public Codec {
 public:
  using Getter = IUnknown* (*)(const void* pointer);
  // False when the object lacks the pointer's interface.
  using Setter = bool (*)(void* pointer, IUnknown* object);

  constexpr ObjectCodec(Getter get, Setter put) : m_get(get), m_put(put) {}

  HRESULT Save(const void* value, IStream* stream, bool clearDirty) const override;
  HRESULT Load(void* value, IStream* stream) const override;
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override;
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override;
  HRESULT Unshare(void* value) const override;
  bool Equal(const void* a, const void* b) const override;

 private:
  Getter m_get;
  Setter m_put;
};

// A vector, or an optional as a sequence of at most one.
class SequenceCodec final : public Codec {
 public:
  // Hides the type of the container behind three functions, so that the loops exist once and not
  // once per element type.
  struct Access {
    // Codec of the items, not owned.
    const Codec* element;
    // Marks a sequence that holds at most one item and is written to XML without an element of its
    // own.
    bool isOptional;
    size_t (*size)(const void* sequence);
    // The index must be below the size. A result does not outlast the next resize.
    void* (*at)(void* sequence, size_t index);
    void (*resize)(void* sequence, size_t size);
  };

  constexpr explicit SequenceCodec(const Access& access) : m_access(access) {}

  HRESULT Save(const void* value, IStream* stream, bool clearDirty) const override;
  HRESULT Load(void* value, IStream* stream) const override;
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override;
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override;
  HRESULT Unshare(void* value) const override;
  bool Equal(const void* a, const void* b) const override;

  // Public for lists whose items have no element around them, the shape that Write makes for
  // isWhole.
  HRESULT ReadElements(void* value, const ValueMember& member, IXMLSerializeData* list) const;

 private:
  // The one function for access takes a mutable pointer. The const is put back on the result, so
  // Save, Write and Equal cannot change an item through it.
  const void* At(const void* sequence, size_t index) const { return m_access.at(const_cast<void*>(sequence), index); }
  HRESULT Append(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const;

  Access m_access;
};

// kCodec, for the types that need no form.
template <class T>
struct OwnCodec {};

// The general OwnCodec has no kCodec, so a type counts as known only when one of the
// specializations below fits it.
template <class T>
concept KnownMember = requires { OwnCodec<T>::kCodec; };

// Puts a conversion between the member and its stored type. A form supplies the type Stored, a
// Pack that may refuse a value, and an Unpack that may refuse what was stored.
template <class T, class Form>
class FormCodec final : public Codec {
 public:
  HRESULT Save(const void* value, IStream* stream, bool clearDirty) const override {
    Stored stored{};
    RETURN_IF_FAILED(Pack(value, &stored));
    return kStored.Save(&stored, stream, clearDirty);
  }
  // Loads into a local first, so a failed read leaves the member untouched and only Unpack writes
  // to it.
  HRESULT Load(void* value, IStream* stream) const override {
    Stored stored{};
    RETURN_IF_FAILED(kStored.Load(&stored, stream));
    return Form::Unpack(stored, static_cast<T*>(value));
  }
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override {
    Stored stored{};
    RETURN_IF_FAILED(Pack(value, &stored));
    // Whether the value is empty, for unlessEmpty, is judged by its packed form.
    return kStored.Write(&stored, member, owner);
  }
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override {
    Stored stored{};
    const HRESULT read = kStored.Read(&stored, member, owner, index);
    // S_FALSE goes back unchanged. Otherwise the default made above would be unpacked as if it had
    // been read.
    return read == S_OK ? Form::Unpack(stored, static_cast<T*>(value)) : read;
  }
  // A form may be narrower than its type, so a known type is copied and compared as itself.
  HRESULT Unshare([[maybe_unused]] void* value) const override {
    if constexpr (kIsKnown) return OwnCodec<T>::kCodec.Unshare(value);
    return S_OK;
  }
  bool Equal(const void* a, const void* b) const override {
    // With AsInt32, two equal ids beyond 32 bits could not be packed, but they still compare equal
    // as int64_t.
    if constexpr (kIsKnown) return OwnCodec<T>::kCodec.Equal(a, b);
    Stored first{}, second{};
    // For a type known only by its form. A value that cannot be packed equals nothing, not even
    // itself.
    return Succeeded(Pack(a, &first)) && Succeeded(Pack(b, &second)) && kStored.Equal(&first, &second);
  }

 private:
  using Stored = typename Form::Stored;
  // The stored type must have a codec of its own, so a form has to end in a type known without
  // one.
  static constexpr const Codec& kStored = OwnCodec<Stored>::kCodec;
  // Enumerations are left out because their own codec is a FormCodec too: Equal and Unshare would
  // call themselves without end.
  static constexpr bool kIsKnown = !std::is_enum_v<T> && KnownMember<T>;

  static HRESULT Pack(const void* value, Stored* stored) { return Form::Pack(*static_cast<const T*>(value), stored); }
};

template <ScalarMember T>
struct OwnCodec<T> {
  static constexpr ScalarCodec<T> kCodec{};
};

template <class T>
concept EnumerationMember = std::is_enum_v<T>;

template <EnumerationMember T>
struct OwnCodec<T> {
  // Gives enumerations their number as the usual form, so a table need not name it.
  static constexpr FormCodec<T, AsEnumerationCode> kCodec{};
};

// A vector may have ValueTraits too, for the object round it; as a member it is a list.
template <class T>
concept DescribedMember = requires { ValueTraits<T>::kType; } && !requires(T value) { value.emplace_back(); };

template <DescribedMember T>
struct OwnCodec<T> {
  static constexpr StructCodec kCodec{&ValueTraits<T>::kType};
};

template <class Interface>
struct OwnCodec<ComPtr<Interface>> {
  static IUnknown* Get(const void* pointer) { return AsUnknown(*static_cast<const ComPtr<Interface>*>(pointer)); }
  // Null is accepted and clears the pointer. An object without the interface clears it too but
  // gives false, which is how the codec tells the two apart.
  static bool Put(void* pointer, IUnknown* object) {
    return (*static_cast<ComPtr<Interface>*>(pointer) = query<Interface>(object)) || !object;
  }
  static constexpr ObjectCodec kCodec{Get, Put};
};

// Works for any element that is known itself, and so for vectors of vectors.
template <KnownMember Element>
struct OwnCodec<std::vector<Element>> {
  using Vector = std::vector<Element>;
  static size_t Size(const void* vector) { return static_cast<const Vector*>(vector)->size(); }
  // Needs the address of an element, which std::vector<bool> cannot give.
  static void* At(void* vector, size_t index) { return &(*static_cast<Vector*>(vector))[index]; }
  static void Resize(void* vector, size_t size) { static_cast<Vector*>(vector)->resize(size); }
  static constexpr SequenceCodec kCodec{{&OwnCodec<Element>::kCodec, false, Size, At, Resize}};
};

template <KnownMember Element>
struct OwnCodec<std::optional<Element>> {
  using Optional = std::optional<Element>;
  // Becomes 0 or 1.
  static size_t Size(const void* optional) { return static_cast<const Optional*>(optional)->has_value(); }
  // Ignores the index and needs a value to be there, so Resize to 1 must come first.
  static void* At(void* optional, size_t) { return &**static_cast<Optional*>(optional); }
  // Unlike a vector, an optional that has a value gets a new default one. Load and Read empty it
  // before they fill it, so nothing is lost.
  static void Resize(void* optional, size_t size) { *static_cast<Optional*>(optional) = size ? Element{} : Optional(); }
  static constexpr SequenceCodec kCodec{{&OwnCodec<Element>::kCodec, true, Size, At, Resize}};
};

// One constant for each pair of type and form, so its address can stand in a table.
template <class T, class Form>
inline constexpr FormCodec<T, Form> kFormCodec{};

template <class T, class Form = AsIs>
constexpr const Codec* CodecOf() {
  if constexpr (std::is_same_v<Form, AsIs>) {
    // Gives a readable message here instead of an error deep inside the templates.
    static_assert(KnownMember<T>, "This type of member needs ValueTraits or a form.");
    return &OwnCodec<T>::kCodec;
  } else {
    return &kFormCodec<T, Form>;
  }
}

}  // namespace kelvo
