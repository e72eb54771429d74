/*
 * Saves and loads members in binary streams, writes and reads them as XML, and compares them or
 * gives them objects of their own. Scalars go straight to the stream or element, structs pass
 * their memory on to the functions for their member table, and sequences call the codec of their
 * element once per item. Reading XML has three outcomes: S_OK for a value, S_FALSE for an element
 * without one, and a failure. Code that calls Read must keep S_FALSE apart from S_OK, because both
 * count as success.
 */
#include "xml/codecs.h"

#include <cmath>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "com/error_info.h"
#include "xml/members.h"
#include "xml/namespaces.h"

namespace kelvo {

namespace {

// Counts structs within structs on one thread while a stream is loaded; the 65th level is refused.
constexpr int32_t kDeepestStruct = 64;

HRESULT RefuseMember(HRESULT code, const ValueMember& member) {
  return Refuse(code, Format("The element '%s' is not valid.", member.name));
}

// Serves the types that the XML data reads by itself. The plain overloads below win over this
// template for int16_t and Guid, which need a step in between.
template <class T>
HRESULT ReadScalar(T* value, const ValueMember&, IXMLSerializeData* owner, int32_t index) {
  return owner->Get(index, value);
}

HRESULT ReadScalar(int16_t* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) {
  int32_t wide = 0;
  // Compares with S_OK rather than testing for failure, so that S_FALSE also leaves before the
  // unset number is used.
  if (const HRESULT result = owner->Get(index, &wide); result != S_OK) return result;
  // Without this test 40000 would wrap to -25536.
  if (!std::in_range<int16_t>(wide)) return RefuseMember(E_INVALIDARG, member);
  *value = static_cast<int16_t>(wide);
  return S_OK;
}

HRESULT ReadScalar(Guid* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) {
  String text;
  if (const HRESULT result = owner->Get(index, &text); result != S_OK) return result;
  const std::optional<Guid> id = GuidOf(Trim(text));
  if (!id) return RefuseMember(E_INVALIDARG, member);
  *value = *id;
  return S_OK;
}

ValueMember ElementOf(const ValueMember& list) {
  ValueMember element = list;
  element.name = *list.typeName ? list.typeName : "Item";
  // Makes ObjectCodec::Read refuse an object of the wrong interface instead of dropping it from
  // the list without a word.
  element.isElement = true;
  // These flags speak of the list, not of its items. With unlessEmpty kept, the list 0, 5 would be
  // written as 5 alone and its length would change.
  element.isWhole = element.unlessEmpty = false;
  return element;
}

}  // namespace

HRESULT AsInt32::Pack(int64_t id, int32_t* stored) {
  if (!std::in_range<int32_t>(id)) {
    LogOIDConversionError(id);
    return E_ID_TOO_LARGE;
  }
  *stored = static_cast<int32_t>(id);
  return S_OK;
}

HRESULT AsInt32::Unpack(int32_t stored, int64_t* id) {
  *id = stored;
  return S_OK;
}

HRESULT AsBase64::Pack(const String& bytes, String* stored) {
  *stored = EncodeBase64(bytes);
  return S_OK;
}

// The target keeps its old bytes when the text does not decode.
HRESULT AsBase64::Unpack(const String& stored, String* bytes) {
  std::optional<String> decoded = DecodeBase64(stored);
  if (!decoded) return E_INVALIDARG;
  *bytes = std::move(*decoded);
  return S_OK;
}

template <class T>
HRESULT ScalarCodec<T>::Save(const void* value, IStream* stream, bool) const {
  return WriteValue(stream, *static_cast<const T*>(value));
}

template <class T>
HRESULT ScalarCodec<T>::Load(void* value, IStream* stream) const {
  return ReadValue(stream, static_cast<T*>(value));
}

template <class T>
HRESULT ScalarCodec<T>::Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const {
  const T& scalar = *static_cast<const T*>(value);
  // Leaves out a value equal to the default of its type, such as 0, false or an empty text.
  if (member.unlessEmpty && scalar == T{}) return S_OK;
  // Written as text because ReadScalar takes a Guid from text.
  if constexpr (std::is_same_v<T, Guid>) {
    return owner->Add(member.name, GuidText(scalar));
  } else {
    return owner->Add(member.name, scalar);
  }
}

template <class T>
HRESULT ScalarCodec<T>::Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const {
  return ReadScalar(static_cast<T*>(value), member, owner, index);
}

template <class T>
HRESULT ScalarCodec<T>::Unshare([[maybe_unused]] void* value) const {
  // Of the scalar types only a Variant can hold an object, so the others have nothing to do.
  if constexpr (std::is_same_v<T, Variant>) {
    Variant& variant = *static_cast<Variant*>(value);
    ComPtr<IUnknown> copy;
    RETURN_IF_FAILED(CloneOrShare(variant.Object(), copy.Out()));
    // Without an object there is no copy, and the variant must keep its number or text.
    if (copy) variant = copy;
  }
  return S_OK;
}

template <class T>
bool ScalarCodec<T>::Equal(const void* a, const void* b) const {
  const T &first = *static_cast<const T*>(a), &second = *static_cast<const T*>(b);
  if constexpr (std::is_same_v<T, double>) {
    // NaN is not equal to itself by ==, so a value with a NaN member would differ from its own
    // copy.
    if (std::isnan(first)) return std::isnan(second);
  }
  return first == second;
}

// The bodies of the template are in this file, so each type of ScalarMember needs its line here. A
// type added there alone would fail to link.
template class ScalarCodec<bool>;
template class ScalarCodec<int16_t>;
template class ScalarCodec<int32_t>;
template class ScalarCodec<int64_t>;
template class ScalarCodec<double>;
template class ScalarCodec<String>;
template class ScalarCodec<Guid>;
template class ScalarCodec<Variant>;

HRESULT StructCodec::Save(const void* value, IStream* stream, bool clearDirty) const {
  const HRESULT result = SaveMembers(*m_type, value, stream, clearDirty);
  // S_FALSE counts as success, and a caller that tests only for failure would go on with an
  // incomplete stream.
  return result == S_FALSE ? Refuse(E_FAIL, "A member cannot be stored in a document of this version.") : result;
}

// A struct may hold a list of its own kind, and then the stream decides how deep that goes.
HRESULT StructCodec::Load(void* value, IStream* stream) const {
  // One counter for all struct types of the thread, so structs of different kinds inside each
  // other add up.
  thread_local int32_t depth = 0;
  if (depth >= kDeepestStruct) return Refuse(E_FAIL, "The stream is nested too deeply.");
  ++depth;
  const HRESULT result = LoadMembers(*m_type, value, stream);
  // Must be reached after each increment. A way out in between would leave the count too high and
  // make the thread refuse later streams.
  --depth;
  return result;
}

HRESULT StructCodec::Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const {
  ComPtr<IXMLSerializeData> element;
  RETURN_IF_FAILED(owner->AddElement(member.name, element.Out()));
  return WriteMembers(*m_type, value, element);
}

HRESULT StructCodec::Read(void* value, const ValueMember&, IXMLSerializeData* owner, int32_t index) const {
  ComPtr<IXMLSerializeData> element;
  RETURN_IF_FAILED(owner->GetElement(index, element.Out()));
  return ReadMembers(*m_type, value, element);
}

HRESULT StructCodec::Unshare(void* value) const { return UnshareMembers(*m_type, value); }

bool StructCodec::Equal(const void* a, const void* b) const { return EqualMembers(*m_type, a, b); }

HRESULT ObjectCodec::Save(const void* value, IStream* stream, bool clearDirty) const {
  return SaveObject(m_get(value), stream, clearDirty);
}

HRESULT ObjectCodec::Load(void* value, IStream* stream) const {
  ComPtr<IUnknown> object;
  const HRESULT result = LoadObject(stream, object.Out());
  // The setter of a ComPtr accepts null, so a failed load that leaves no object still returns its
  // own error. E_NOINTERFACE is for an object of the wrong kind.
  return m_put(value, object) ? result : E_NOINTERFACE;
}

HRESULT ObjectCodec::Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const {
  return owner->AddObject(member.name, m_get(value));
}

HRESULT ObjectCodec::Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const {
  ComPtr<IUnknown> object;
  RETURN_IF_FAILED(owner->GetObject(index, PresentNamespace(), member.typeName, object.Out()));
  // Outside a list, an object of the wrong interface leaves the pointer null and ends as S_FALSE
  // below.
  if (!m_put(value, object) && member.isElement) return RefuseMember(E_NOINTERFACE, member);
  return m_get(value) ? S_OK : S_FALSE;
}

HRESULT ObjectCodec::Unshare(void* value) const {
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneOrShare(m_get(value), copy.Out()));
  return m_put(value, copy) ? S_OK : E_NOINTERFACE;
}

bool ObjectCodec::Equal(const void* a, const void* b) const { return EqualObjects(m_get(a), m_get(b)); }

HRESULT SequenceCodec::Save(const void* value, IStream* stream, bool clearDirty) const {
  const size_t size = m_access.size(value);
  // The count comes first, as Load needs it. An optional is stored the same way, with a count of 0
  // or 1.
  RETURN_IF_FAILED(WriteValue(stream, static_cast<int32_t>(size)));
  for (size_t i = 0; i < size; ++i) RETURN_IF_FAILED(m_access.element->Save(At(value, i), stream, clearDirty));
  return S_OK;
}

// Grows while it reads: an element may take far more memory than its bytes in the stream.
HRESULT SequenceCodec::Load(void* value, IStream* stream) const {
  int32_t count = 0;
  RETURN_IF_FAILED(ReadCount(stream, 1, &count));
  // An optional has one place whatever the index, so a second element would overwrite the first.
  if (m_access.isOptional && count > 1) return E_FAIL;
  m_access.resize(value, 0);
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    m_access.resize(value, i + 1);
    // The address is taken after the resize, since growing a vector may move its elements. When an
    // element fails, those loaded before it stay.
    RETURN_IF_FAILED(m_access.element->Load(m_access.at(value, i), stream));
  }
  return S_OK;
}

HRESULT SequenceCodec::Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const {
  const size_t size = m_access.size(value);
  // An empty optional leaves no element at all, while an empty list without unlessEmpty still
  // writes an empty one.
  if (size == 0 && (m_access.isOptional || member.unlessEmpty)) return S_OK;
  // The value of an optional stands under the member's own name, without an element around it.
  if (m_access.isOptional) return m_access.element->Write(At(value, 0), member, owner);
  ComPtr<IXMLSerializeData> list = owner;
  // With isWhole the items go directly into the owner.
  if (!member.isWhole) RETURN_IF_FAILED(owner->AddElement(member.name, list.Out()));
  const ValueMember element = ElementOf(member);
  for (size_t i = 0; i < size; ++i) RETURN_IF_FAILED(m_access.element->Write(At(value, i), element, list));
  return S_OK;
}

HRESULT SequenceCodec::Read(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const {
  if (m_access.isOptional) {
    // Emptied first, so a nil or failed element leaves the optional without a value and not with
    // its old one.
    m_access.resize(value, 0);
    return Append(value, member, owner, index);
  }
  ComPtr<IXMLSerializeData> list;
  RETURN_IF_FAILED(owner->GetElement(index, list.Out()));
  return ReadElements(value, member, list);
}

// Takes the items that lie directly in the given element, by position and whatever their names.
HRESULT SequenceCodec::ReadElements(void* value, const ValueMember& member, IXMLSerializeData* list) const {
  m_access.resize(value, 0);
  const ValueMember element = ElementOf(member);
  // S_FALSE is no failure here: of three items with a nil in the middle, two values remain and the
  // loop goes on.
  for (int32_t i = 0; i < list->Count(); ++i) RETURN_IF_FAILED(Append(value, element, list, i));
  return S_OK;
}

HRESULT SequenceCodec::Append(void* value, const ValueMember& member, IXMLSerializeData* owner, int32_t index) const {
  const size_t size = m_access.size(value);
  m_access.resize(value, size + 1);
  const HRESULT result = m_access.element->Read(m_access.at(value, size), member, owner, index);
  // The slot was added before the read, so anything but S_OK takes it away again.
  if (result != S_OK) m_access.resize(value, size);
  return result;
}

HRESULT SequenceCodec::Unshare(void* value) const {
  for (size_t i = 0; i < m_access.size(value); ++i) RETURN_IF_FAILED(m_access.element->Unshare(m_access.at(value, i)));
  return S_OK;
}

bool SequenceCodec::Equal(const void* a, const void* b) const {
  const size_t size = m_access.size(a);
  // Must come before the loop, which uses indexes of the first sequence on the second.
  if (size != m_access.size(b)) return false;
  for (size_t i = 0; i < size; ++i) {
    if (!m_access.element->Equal(At(a, i), At(b, i))) return false;
  }
  return true;
}

}  // namespace kelvo
