#pragma once

#include <span>

#include "xml/codecs.h"

// A value type is described once, by a table of its members in the order of streams and documents:
//
//   constexpr ValueMember kAttachmentMembers[] = {
//       MemberOf<&Attachment::id>("AttachmentID"),
//       MemberOf<&Attachment::data, AsIs, AsBase64>("Data"),
//       MemberOf<&Attachment::keywords>("Keywords").UnlessEmpty().Since(2, 5),
//   };
//   const ValueType ValueTraits<Attachment>::kType = {kAttachmentClass, "AttachmentData", kAttachmentMembers};
//
// The kind follows from the member's type: bool, int16_t, int32_t, int64_t, double, an enumeration, String, Guid,
// Variant, a ComPtr, a struct with ValueTraits, and std::optional or std::vector of these. Any other type is stored as
// one of these by a form:
//
//   struct AsIdList {
//     using Stored = std::vector<int64_t>;
//     static HRESULT Pack(const IdSet& ids, Stored* stored);
//     static HRESULT Unpack(const Stored& stored, IdSet* ids);
//   };
namespace kelvo {

struct ValueMember {
  const char* name;
  void* (*address)(void* owner);
  const Codec* streamCodec;
  const Codec* xmlCodec;
  const char* typeName = "";
  int16_t streamVersion = 0;
  int32_t documentVersion = 0;
  bool inStream = true;
  bool inXml = true;
  bool unlessEmpty = false;
  bool withoutSpatialReference = false;
  // An element of a list, or the list that is the whole of its owner.
  bool isElement = false;
  bool isWhole = false;

  template <class T>
  constexpr ValueMember With(T ValueMember::* setting, T value) const {
    ValueMember changed = *this;
    changed.*setting = value;
    return changed;
  }

  // Of an object: its XML type where the document names none. Of a list: that, and the name of its elements.
  constexpr ValueMember Of(const char* type) const { return With(&ValueMember::typeName, type); }
  // Only in streams with at least that version word, and only written to XML of at least that document version.
  constexpr ValueMember Since(int16_t stream, int32_t document = 0) const {
    return With(&ValueMember::streamVersion, stream).With(&ValueMember::documentVersion, document);
  }
  // A member that has different places in stream and XML takes one row for each.
  constexpr ValueMember StreamOnly() const { return With(&ValueMember::inXml, false); }
  constexpr ValueMember XmlOnly() const { return With(&ValueMember::inStream, false); }
  // An empty text or list is left out of XML, as a null object always is.
  constexpr ValueMember UnlessEmpty() const { return With(&ValueMember::unlessEmpty, true); }
  // Geometries in this member and in the later ones leave their spatial reference out of XML.
  constexpr ValueMember WithoutSpatialReference() const { return With(&ValueMember::withoutSpatialReference, true); }
};

struct ValueType {
  Guid classId;
  const char* xmlType;
  std::span<const ValueMember> members;
  // The version word for each document version from 0 on, -1 where it cannot be stored. Without a table it is the
  // highest that a member names, at least 1.
  std::span<const int16_t> saveVersions = {};
};

template <class Pointer>
struct MemberPointer;
template <class Class, class Member>
struct MemberPointer<Member Class::*> {
  using Owner = Class;
  using Type = Member;
};

// All rows of a table name members of one struct, none of its bases: the table is handed that struct's address.
template <auto member, class StreamForm = AsIs, class XmlForm = StreamForm>
constexpr ValueMember MemberOf(const char* xmlName) {
  using Owner = typename MemberPointer<decltype(member)>::Owner;
  using Type = typename MemberPointer<decltype(member)>::Type;
  return {xmlName, [](void* owner) -> void* { return &(static_cast<Owner*>(owner)->*member); },
          CodecOf<Type, StreamForm>(), CodecOf<Type, XmlForm>()};
}

// The one row of a value that is a std::vector: its elements stand directly in its XML element.
template <class Vector>
constexpr ValueMember ElementsOf(const char* elementName) {
  return ValueMember{elementName, [](void* owner) { return owner; }, CodecOf<Vector>(), CodecOf<Vector>()}
      .Of(elementName)
      .With(&ValueMember::isWhole, true);
}

// `value` is the address of the struct that the type describes. The first failure ends each of these.

// The version word and the members. S_FALSE, and nothing written, when the stream's document version is too old.
HRESULT SaveMembers(const ValueType& type, const void* value, IStream* stream, bool clearDirty) noexcept;
// A version word that is unreadable or too new is E_FAIL. Members that the stream does not have keep their values.
HRESULT LoadMembers(const ValueType& type, void* value, IStream* stream) noexcept;

// The XML type and the members.
HRESULT WriteMembers(const ValueType& type, const void* value, IXMLSerializeData* data) noexcept;
// Absent members keep their values; an object without the member's interface leaves it null.
HRESULT ReadMembers(const ValueType& type, void* value, IXMLSerializeData* data) noexcept;

// Makes a plain copy of a struct a deep one: each object in it that answers IClone is replaced by its clone.
HRESULT UnshareMembers(const ValueType& type, void* value) noexcept;
bool EqualMembers(const ValueType& type, const void* a, const void* b);

}  // namespace kelvo
