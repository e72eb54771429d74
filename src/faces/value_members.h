#pragma once

#include "faces/value_object.h"
#include "json/code_table.h"
#include "xml/members.h"

// Rows for member tables, beside those of xml/members.h. In the service's streams and documents a struct or a list
// within another is an object with its own class, which a plain MemberOf would not write.
namespace orvane {

template <class T>
struct AsObject {
  using Value = T;
  using Stored = ComPtr<IValueObject<T>>;
  static HRESULT Pack(const T& value, Stored* stored) {
    *stored = ToObject(value);
    return S_OK;
  }
  static HRESULT Unpack(const Stored& stored, T* value) {
    *value = stored ? std::move(stored->Value()) : T{};
    return S_OK;
  }
};

template <class T>
struct AsObject<std::optional<T>> : AsObject<T> {
  using Stored = ComPtr<IValueObject<T>>;
  static HRESULT Pack(const std::optional<T>& value, Stored* stored) {
    return value ? AsObject<T>::Pack(*value, stored) : S_OK;
  }
  static HRESULT Unpack(const Stored& stored, std::optional<T>* value) {
    value->reset();
    return stored ? AsObject<T>::Unpack(stored, &value->emplace()) : S_OK;
  }
};

// A member that is a value struct, a list of them, or an optional of either.
template <auto member>
constexpr ValueMember ObjectMember(const char* xmlName) {
  using Form = AsObject<typename MemberPointer<decltype(member)>::Type>;
  const ValueMember row = MemberOf<member, Form>(xmlName);
  if constexpr (requires { ValueTraits<typename Form::Value>::kClass; }) {
    return row.Of(ValueTraits<typename Form::Value>::kClass.xmlType);
  } else {
    return row;
  }
}

// An element of a list that holds the objects themselves, or structs. Where the list has a kElementIid, only what
// answers it is let in.
template <class List>
struct AsElementOf {
  using Element = typename List::value_type;
  static constexpr bool kHoldsObjects = std::is_same_v<Element, ComPtr<IUnknown>>;
  using Stored = std::conditional_t<kHoldsObjects, ComPtr<IUnknown>, ComPtr<IValueObject<Element>>>;

  static HRESULT Pack(const Element& element, Stored* stored) {
    if constexpr (kHoldsObjects) {
      *stored = element;
      return S_OK;
    } else {
      return AsObject<Element>::Pack(element, stored);
    }
  }
  static HRESULT Unpack(const Stored& stored, Element* element) {
    if constexpr (requires { ValueTraits<List>::kElementIid; }) {
      if (stored && !query<IUnknown>(stored, ValueTraits<List>::kElementIid)) {
        return Refuse(E_NOINTERFACE, "The list holds an object of another kind.");
      }
    }
    if constexpr (kHoldsObjects) {
      *element = stored;
      return S_OK;
    } else {
      return AsObject<Element>::Unpack(stored, element);
    }
  }
};

template <class List>
struct ListCodec {
  static size_t Size(const void* list) { return static_cast<const List*>(list)->size(); }
  static void* At(void* list, size_t index) { return &(*static_cast<List*>(list))[index]; }
  static void Resize(void* list, size_t size) { static_cast<List*>(list)->resize(size); }
  static constexpr SequenceCodec kCodec{
      {CodecOf<typename List::value_type, AsElementOf<List>>(), false, Size, At, Resize}};

  static constexpr const char* kElementName = ValueTraits<List>::kClass.xmlType + std::string_view("ArrayOf").size();
  static constexpr ValueMember kRow[] = {{.name = kElementName,
                                          .address = [](void* list) { return list; },
                                          .streamCodec = &kCodec,
                                          .xmlCodec = &kCodec,
                                          .typeName = kElementName,
                                          .isWhole = true}};
};

template <class T>
constexpr ValueType ValueTypeOf(std::span<const ValueMember> members, std::span<const int16_t> saveVersions = {}) {
  return {ValueTraits<T>::kClass.id, ValueTraits<T>::kClass.xmlType, members, saveVersions};
}

template <class Interface>
constinit const ValueType ListTraits<Interface>::kType =
    ValueTypeOf<typename Interface::Struct>(ListCodec<typename Interface::Struct>::kRow);

// Streams have had their flags as 16 bits from the start.
struct AsVariantBool {
  using Stored = int16_t;
  static HRESULT Pack(bool flag, int16_t* stored) {
    *stored = flag ? -1 : 0;
    return S_OK;
  }
  static HRESULT Unpack(int16_t stored, bool* flag) {
    *flag = stored != 0;
    return S_OK;
  }
};

// An enumeration by its text in a table of json/vocabulary.h; a text that is not there fails with `unknown`.
template <const auto& table, HRESULT unknown>
struct AsCodeText {
  using Stored = String;
  static HRESULT Pack(auto value, String* text) {
    *text = TextOf(table, static_cast<int32_t>(value));
    return S_OK;
  }
  template <class Enumeration>
  static HRESULT Unpack(const String& text, Enumeration* value) {
    const std::optional<int32_t> code = CodeOf(table, text);
    if (!code) return Refuse(unknown, Format("'%s' is not a known value.", text));
    *value = static_cast<Enumeration>(*code);
    return S_OK;
  }
};

// Stands in for a row and is handed the whole struct: the base of rows that do a little more than their member.
class RowCodec : public Codec {
 public:
  constexpr explicit RowCodec(const ValueMember& row) : m_row(row) {}

  // The row for the table.
  constexpr ValueMember Row() const {
    ValueMember row = m_row;
    row.address = [](void* owner) { return owner; };
    row.streamCodec = row.xmlCodec = this;
    return row;
  }

  HRESULT Save(const void* value, IStream* stream, bool clearDirty) const override;
  HRESULT Load(void* value, IStream* stream) const override;
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override;
  HRESULT Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const override;
  HRESULT Unshare(void* value) const override;
  bool Equal(const void* a, const void* b) const override;

 private:
  void* MemberIn(const void* value) const { return m_row.address(const_cast<void*>(value)); }

  ValueMember m_row;
};

// Empties its member in a clone, and takes no part in anything else.
template <class T>
class UnclonedCodec final : public Codec {
 public:
  HRESULT Save(const void*, IStream*, bool) const override { return E_UNEXPECTED; }
  HRESULT Load(void*, IStream*) const override { return E_UNEXPECTED; }
  HRESULT Write(const void*, const ValueMember&, IXMLSerializeData*) const override { return E_UNEXPECTED; }
  HRESULT Read(void*, const ValueMember&, IXMLSerializeData*, int32_t) const override { return E_UNEXPECTED; }
  HRESULT Unshare(void* value) const override {
    *static_cast<T*>(value) = {};
    return S_OK;
  }
  bool Equal(const void*, const void*) const override { return true; }
};

template <class T>
inline constexpr UnclonedCodec<T> kUnclonedCodec{};

// A member that stays with its own struct: no stream, document or clone has it.
template <auto member>
constexpr ValueMember UnclonedMember() {
  using Pointer = MemberPointer<decltype(member)>;
  return {.name = "",
          .address = [](void* owner) -> void* { return &(static_cast<typename Pointer::Owner*>(owner)->*member); },
          .streamCodec = &kUnclonedCodec<typename Pointer::Type>,
          .xmlCodec = nullptr,
          .inStream = false,
          .inXml = false};
}

// A member that is cloned and compared, but not stored.
template <auto member>
constexpr ValueMember UnstoredMember() {
  return MemberOf<member>("").StreamOnly().XmlOnly();
}

// A member that XML shows only for some values of its struct.
template <class T>
class WrittenWhen final : public RowCodec {
 public:
  constexpr WrittenWhen(bool (*applies)(const T&), const ValueMember& row) : RowCodec(row), m_applies(applies) {}

  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override {
    return m_applies(*static_cast<const T*>(value)) ? RowCodec::Write(value, member, owner) : S_OK;
  }

 private:
  bool (*m_applies)(const T&);
};

}  // namespace orvane
