/*
 * Writes values and objects to a stream as binary records, reads them back, and compares and
 * clones objects. A variant may hold an object or an array, and an object's own Save and Load may
 * come back here for its members, so the functions recurse; Nesting bounds that for each thread.
 * Records carry no length: reader and writer must agree on the width and order of each part, and a
 * change to one needs the same change in the other.
 */
#include "com/persist.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "com/class_table.h"
#include "com/error_info.h"

namespace kelvo {

static_assert(std::endian::native == std::endian::little, "streams hold values as they lie in memory");

namespace {

// Counts the records, arrays and copies that the thread is inside of. An object may hold itself.
class Nesting {
 public:
  // The constructor counts even when Check then refuses, and the destructor takes it back, so
  // early returns keep the count balanced.
  Nesting() { ++t_depth; }
  ~Nesting() { --t_depth; }

  // Level 64 still passes, 65 is refused. An object that holds an array of objects takes three
  // levels: itself, the array and the inner object.
  HRESULT Check() const { return t_depth > kDeepest ? Refuse(E_FAIL, "The objects are nested too deeply.") : S_OK; }

 private:
  static constexpr int kDeepest = 64;
  static inline thread_local int t_depth = 0;
};

HRESULT WriteCount(IStream* stream, size_t count) {
  // A count above 2147483647 is refused before anything of it is written.
  return std::in_range<int32_t>(count) ? WriteValue(stream, static_cast<int32_t>(count)) : DISP_E_OVERFLOW;
}

HRESULT WriteArray(IStream* stream, const SafeArray& array) {
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.Check());
  RETURN_IF_FAILED(WriteCount(stream, array.size()));
  // Items are whole variants, each with its own type word, even when the array has one element
  // type.
  for (const Variant& item : array.Items()) RETURN_IF_FAILED(WriteVariant(stream, item));
  return S_OK;
}

HRESULT ReadArray(IStream* stream, VARTYPE elementType, Variant* value) {
  constexpr VARTYPE kElementTypes[] = {VT_I2,   VT_I4,   VT_I8,   VT_R4,      VT_R8,
                                       VT_DATE, VT_BOOL, VT_BSTR, VT_VARIANT, VT_UNKNOWN};
  if (std::ranges::count(kElementTypes, elementType) == 0)
    return Refuse(E_FAIL, "The stream holds an unknown kind of array.");
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.Check());
  int32_t count = 0;
  // An item takes at least its type word, so the count is checked against that size.
  RETURN_IF_FAILED(ReadCount(stream, sizeof(VARTYPE), &count));
  SafeArray array(elementType);
  for (Variant item; count > 0; --count) {
    RETURN_IF_FAILED(ReadValue(stream, &item));
    RETURN_IF_FAILED(array.Add(item));
  }
  *value = array;
  return S_OK;
}

// `wrap` chooses the kind of variant where the C++ type does not tell: a String may be text or
// bytes. The value is set only after the read has succeeded.
template <class T, class Wrap>
HRESULT ReadAs(IStream* stream, Variant* value, Wrap wrap) {
  T read{};
  RETURN_IF_FAILED(ReadValue(stream, &read));
  *value = wrap(std::move(read));
  return S_OK;
}

template <class T>
HRESULT ReadAs(IStream* stream, Variant* value) {
  return ReadAs<T>(stream, value, [](T read) { return Variant(std::move(read)); });
}

HRESULT ReadObject(IStream* stream, Variant* value) {
  ComPtr<IUnknown> object;
  RETURN_IF_FAILED(LoadObject(stream, object.Out()));
  *value = object;
  return S_OK;
}

HRESULT ReadContent(IStream* stream, VARTYPE type, Variant* value) {
  switch (type) {
    case VT_EMPTY:
    case VT_NULL:
      *value = type == VT_NULL ? Variant::Null() : Variant();
      return S_OK;
    case VT_BOOL:
      return ReadAs<bool>(stream, value);
    case VT_UI1:
      return ReadAs<uint8_t>(stream, value);
    case VT_I2:
      return ReadAs<int16_t>(stream, value);
    case VT_I4:
      return ReadAs<int32_t>(stream, value);
    case VT_I8:
      return ReadAs<int64_t>(stream, value);
    case VT_R4:
      return ReadAs<float>(stream, value);
    case VT_R8:
      return ReadAs<double>(stream, value);
    case VT_DATE:
      return ReadAs<Date>(stream, value, Variant::FromDate);
    case VT_BSTR:
      return ReadAs<String>(stream, value);
    case kBytesType:
      return ReadAs<String>(stream, value, Variant::FromBytes);
    case VT_UNKNOWN:
      return ReadObject(stream, value);
    default:
      if (type & VT_ARRAY) return ReadArray(stream, type & ~VT_ARRAY, value);
      return Refuse(E_FAIL, "The stream holds an unknown kind of value.");
  }
}

// The object itself, or what stands in for it in the stream's document version.
HRESULT ObjectForVersion(IUnknown* object, IStream* stream, ComPtr<IUnknown>* saved) {
  *saved = object;
  const auto support = query<IDocumentVersionSupport>(object);
  if (!support) return S_OK;
  int32_t version = 0;
  bool supported = false;
  RETURN_IF_FAILED(stream->GetDocumentVersion(&version));
  RETURN_IF_FAILED(support->SupportsVersion(version, &supported));
  if (supported) return S_OK;
  const HRESULT result = support->ConvertForVersion(version, saved->Out());
  // E_NOTIMPL from the conversion does not stop the save; any other failure does.
  return result == E_NOTIMPL ? S_OK : result;
}

}  // namespace

HRESULT IClone::IsIdentical(IClone* other, bool* identical) noexcept {
  if (!identical) return E_POINTER;
  *identical = SameObject(this, other);
  return *identical ? S_OK : S_FALSE;
}

HRESULT ReadExactly(IStream* stream, void* buffer, uint32_t size) noexcept {
  if (!stream) return E_POINTER;
  uint32_t read = 0;
  RETURN_IF_FAILED(stream->Read(buffer, size, &read));
  // A stream may answer S_OK with fewer bytes at its end, as MemoryStream does, so the count has
  // to be compared.
  return read == size ? S_OK : STG_E_READFAULT;
}

HRESULT WriteText(IStream* stream, std::string_view text) noexcept {
  RETURN_IF_FAILED(WriteCount(stream, text.size()));
  return WriteBytes(stream, text);
}

HRESULT WriteVariant(IStream* stream, const Variant& value) noexcept {
  // The type goes first, because ReadValue chooses by it how to read the rest.
  RETURN_IF_FAILED(WriteValue(stream, value.Type()));
  switch (value.Type()) {
    case VT_BOOL:
      return WriteValue(stream, value.Boolean());
    case VT_UI1:
      // WriteValue writes as many bytes as its argument has, so the casts here and below set the
      // width that ReadContent expects: two bytes for VT_I2, not the eight of Integer().
      return WriteValue(stream, static_cast<uint8_t>(value.Integer()));
    case VT_I2:
      return WriteValue(stream, static_cast<int16_t>(value.Integer()));
    case VT_I4:
      return WriteValue(stream, static_cast<int32_t>(value.Integer()));
    case VT_I8:
      return WriteValue(stream, value.Integer());
    case VT_R4:
      return WriteValue(stream, static_cast<float>(value.Number()));
    case VT_R8:
      return WriteValue(stream, value.Number());
    case VT_DATE:
      return WriteValue(stream, value.DateValue());
    case VT_BSTR:
      return WriteText(stream, value.Text());
    case kBytesType:
      return WriteText(stream, value.Bytes());
    case VT_UNKNOWN:
      // A held object is saved with clearDirty false, whatever the caller of the outer save asked
      // for.
      return SaveObject(value.Object(), stream, false);
    default:
      // VT_EMPTY and VT_NULL have nothing after the type word.
      return value.IsArray() ? WriteArray(stream, value.Array()) : S_OK;
  }
}

HRESULT ReadValue(IStream* stream, String* text) noexcept {
  if (!text) return E_POINTER;
  int32_t size = 0;
  // The size is checked against the rest of the stream before memory is taken for it.
  RETURN_IF_FAILED(ReadCount(stream, 1, &size));
  return Guarded([&] {
    String read(size, '\0');
    RETURN_IF_FAILED(ReadExactly(stream, read.data(), size));
    *text = std::move(read);
    return S_OK;
  });
}

HRESULT ReadValue(IStream* stream, Variant* value) noexcept {
  if (!value) return E_POINTER;
  VARTYPE type = VT_EMPTY;
  RETURN_IF_FAILED(ReadValue(stream, &type));
  // Building strings and arrays may throw, which must not leave this noexcept function.
  return Guarded([&] { return ReadContent(stream, type, value); });
}

HRESULT ReadCount(IStream* stream, uint32_t bytesEach, int32_t* count) noexcept {
  if (!count) return E_POINTER;
  int32_t read = 0;
  uint64_t position = 0, size = 0;
  RETURN_IF_FAILED(ReadValue(stream, &read));
  // Moving by 0 from the current position only asks where the stream stands, which is now just
  // after the count.
  RETURN_IF_FAILED(stream->Seek(0, SeekFrom::position, &position));
  RETURN_IF_FAILED(stream->GetSize(&size));
  // The product is taken in 64 bits, so it cannot wrap. At position 24 of 100 bytes, 38 elements
  // of 2 bytes just fit (24 + 76 = 100) and 39 are refused. An element size of 0 counts as 1, so
  // that the count stays bounded.
  if (read < 0 || position + static_cast<uint64_t>(read) * std::max(bytesEach, 1u) > size) {
    return Refuse(E_FAIL, "The stream counts more elements than it holds.");
  }
  *count = read;
  return S_OK;
}

HRESULT SaveObject(IUnknown* object, IStream* stream, bool clearDirty) noexcept {
  if (!stream) return E_POINTER;
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.Check());
  ComPtr<IUnknown> saved;
  // The substitute is settled first, since class id and content must come from the same object.
  RETURN_IF_FAILED(ObjectForVersion(object, stream, &saved));
  const auto persist = query<IPersistStream>(saved);
  // This refusal comes before the first write, so it leaves no half record in the stream.
  if (saved && !persist) return E_NOINTERFACE;

  // For a null object the id stays null, and the record ends after the zero word: 16 + 4 = 20
  // bytes, which is kObjectRecordBytes.
  Guid classId;
  if (persist) RETURN_IF_FAILED(persist->GetClassID(&classId));
  RETURN_IF_FAILED(WriteValue(stream, classId));
  RETURN_IF_FAILED(WriteValue(stream, uint32_t{0}));
  return persist ? persist->Save(stream, clearDirty) : S_OK;
}

HRESULT LoadObject(IStream* stream, const Guid& iid, void** object) noexcept {
  if (!object) return E_POINTER;
  *object = nullptr;
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.Check());
  Guid classId;
  uint32_t reserved = 0;
  RETURN_IF_FAILED(ReadValue(stream, &classId));
  RETURN_IF_FAILED(ReadValue(stream, &reserved));
  if (classId == kNullGuid) return S_OK;

  const ClassInfo* info = FindClass(classId);
  // With no length in the record, the content of an unknown class cannot be skipped, so the load
  // fails here.
  if (!info || !info->persistable) return REGDB_E_CLASSNOTREG;
  ComPtr<IPersistStream> loaded;
  RETURN_IF_FAILED(CreateObject(classId, loaded.Out()));
  RETURN_IF_FAILED(loaded->Load(stream));
  // The caller gets a reference of its own; `loaded` gives up its one on return, which frees the
  // object if the interface is refused.
  return loaded->QueryInterface(iid, object);
}

int16_t SaveVersion(int32_t documentVersion, std::span<const int16_t> table) noexcept {
  // A negative version has to be caught here, as the conversion to size_t would turn it into a
  // huge one and pick the last entry. With the table {1, 1, 3}, version 1 gives 1 and version 7
  // gives 3.
  if (documentVersion < 0 || table.empty()) return -1;
  return table[std::min<size_t>(documentVersion, table.size() - 1)];
}

bool EqualObjects(IUnknown* a, IUnknown* b) noexcept {
  if (SameObject(a, b)) return true;
  const auto first = query<IClone>(a), second = query<IClone>(b);
  const Nesting nesting;
  bool equal = false;
  // A failed comparison, or one nested too deeply, counts as unequal, as do objects without
  // IClone.
  return first && second && Succeeded(nesting.Check()) && Succeeded(first->IsEqual(second, &equal)) && equal;
}

HRESULT CloneOrShare(IUnknown* object, IUnknown** copy) noexcept {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  const auto source = query<IClone>(object);
  if (!source) return ComPtr(object).CopyTo(copy);
  // Clone may come back here for the members of an object, so a cycle ends at the depth limit.
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.Check());
  ComPtr<IClone> clone;
  RETURN_IF_FAILED(source->Clone(clone.Out()));
  return query<IUnknown>(clone).CopyTo(copy);
}

}  // namespace kelvo
