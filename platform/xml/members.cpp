/*
 * Saves, loads, compares and unshares structs by walking a table of their members. Each row
 * supplies the member's address and two codecs, one for streams and one for XML. A stream has no
 * names, only a version word and then the members in table order, so saving and loading must
 * select the same rows. XML members are found by name, so there an absent one does no harm.
 */
#include "xml/members.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "xml/namespaces.h"

namespace kelvo {

namespace {

// `address` takes a plain pointer, hence the cast. The result is const again, so nothing is
// written through it here.
const void* AddressIn(const void* value, const ValueMember& member) { return member.address(const_cast<void*>(value)); }

// Members since versions 0, 2 and 3 give 3, and a table that names no version gives 1. A -1 in
// saveVersions never counts, as the search starts at 1.
int16_t HighestVersion(const ValueType& type) {
  int16_t highest = 1;
  for (const int16_t version : type.saveVersions) highest = std::max(highest, version);
  for (const ValueMember& member : type.members) highest = std::max(highest, member.streamVersion);
  return highest;
}

// A version below 1 counts as 1. A member since version 2 is thus left out at 0 and 1, while one
// since 0 or 1 is in every version.
bool IsInStream(const ValueMember& member, int16_t version) {
  return member.inStream && member.streamVersion <= std::max<int16_t>(version, 1);
}

// A namespace that we do not know is taken for the present one.
int32_t DocumentVersionOf(std::string_view xmlNamespace) {
  const int32_t version = VersionOf(xmlNamespace);
  return version < 0 ? kCurrentDocumentVersion : version;
}

HRESULT ReadMember(const ValueMember& member, void* value, IXMLSerializeData* data) {
  // A whole list has no element of its own to find, as its items are the children of `data`. The
  // cast is valid only if isWhole is set together with a SequenceCodec.
  if (member.isWhole) return static_cast<const SequenceCodec*>(member.xmlCodec)->ReadElements(value, member, data);
  int32_t index = -1;
  const HRESULT found = data->Find(member.name, &index);
  // When Find gives S_FALSE, it is returned as a success and the member keeps its value.
  return found == S_OK ? member.xmlCodec->Read(member.address(value), member, data, index) : found;
}

}  // namespace

HRESULT SaveMembers(const ValueType& type, const void* value, IStream* stream, bool clearDirty) noexcept {
  if (!stream) return E_POINTER;
  return Guarded([&] {
    int32_t documentVersion = 0;
    RETURN_IF_FAILED(stream->GetDocumentVersion(&documentVersion));
    // The version is settled before the first write, so a refusal leaves the stream as it was.
    const int16_t version =
        type.saveVersions.empty() ? HighestVersion(type) : SaveVersion(documentVersion, type.saveVersions);
    if (version < 0) return S_FALSE;
    RETURN_IF_FAILED(WriteValue(stream, version));
    for (const ValueMember& member : type.members) {
      if (!IsInStream(member, version)) continue;
      RETURN_IF_FAILED(member.streamCodec->Save(AddressIn(value, member), stream, clearDirty));
    }
    return S_OK;
  });
}

HRESULT LoadMembers(const ValueType& type, void* value, IStream* stream) noexcept {
  if (!stream) return E_POINTER;
  return Guarded([&] {
    int16_t version = 0;
    // Nothing in the stream marks where a member begins, so members of a newer version could not
    // be skipped. With 3 as the highest version, a 4 is refused.
    if (Failed(ReadValue(stream, &version)) || version > HighestVersion(type)) {
      return Refuse(E_FAIL, Format("The stream holds no %s of a known version.", type.xmlType));
    }
    for (const ValueMember& member : type.members) {
      if (IsInStream(member, version)) RETURN_IF_FAILED(member.streamCodec->Load(member.address(value), stream));
    }
    return S_OK;
  });
}

HRESULT WriteMembers(const ValueType& type, const void* value, IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  return Guarded([&] {
    String xmlNamespace;
    RETURN_IF_FAILED(data->GetNamespace(&xmlNamespace));
    // A type without an XML name leaves the element's type unset.
    if (type.xmlType) RETURN_IF_FAILED(data->SetType(xmlNamespace, type.xmlType));
    const int32_t version = DocumentVersionOf(xmlNamespace);
    for (const ValueMember& member : type.members) {
      if (!member.inXml || member.documentVersion > version) continue;
      if (member.withoutSpatialReference) RETURN_IF_FAILED(data->SetOption(kNoSpatialReference, true));
      RETURN_IF_FAILED(member.xmlCodec->Write(AddressIn(value, member), member, data));
    }
    return S_OK;
  });
}

HRESULT ReadMembers(const ValueType& type, void* value, IXMLSerializeData* data) noexcept {
  if (!data) return E_POINTER;
  return Guarded([&] {
    for (const ValueMember& member : type.members) {
      // The document version is not checked on reading: a newer member is read wherever it is
      // present.
      if (member.inXml) RETURN_IF_FAILED(ReadMember(member, value, data));
    }
    return S_OK;
  });
}

// A failure midway leaves the earlier members cloned and the later ones still shared with the
// source of the copy.
HRESULT UnshareMembers(const ValueType& type, void* value) noexcept {
  return Guarded([&] {
    for (const ValueMember& member : type.members) RETURN_IF_FAILED(member.streamCodec->Unshare(member.address(value)));
    return S_OK;
  });
}

// The stream codecs compare all rows, including those kept out of streams, and the first
// difference ends the search.
bool EqualMembers(const ValueType& type, const void* a, const void* b) {
  return std::all_of(type.members.begin(), type.members.end(), [&](const ValueMember& member) {
    return member.streamCodec->Equal(AddressIn(a, member), AddressIn(b, member));
  });
}

}  // namespace kelvo
