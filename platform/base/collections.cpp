/*
 * Implements the arrays and sets for COM and SOAP callers with one template. List keeps the items
 * in a vector in order; a set also keeps a hash set of their identities, which must change along
 * with the vector. Elements holds what differs between values and objects: identity, equality,
 * copying and streaming. Load and CopyFrom build a new vector aside and hand it to Become, which
 * replaces the old content.
 */
#include "base/collections.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "com/storable_value.h"

namespace kelvo {

namespace {

// What differs between lists of values and lists of objects.
template <class T>
struct Elements {
  using Identity = T;
  // The fewest bytes that a saved element takes; Load passes it to ReadCount.
  static constexpr uint32_t kLeastBytes = PlainValue<T> ? sizeof(T) : sizeof(int32_t);

  static const T& IdentityOf(const T& value) { return value; }
  static bool Equal(const T& a, const T& b) { return a == b; }
  static HRESULT Copy(const T& value, T* copy) { return HandOut(value, copy); }
  static HRESULT Write(IStream* stream, const T& value, bool) { return WriteValue(stream, value); }
  static HRESULT Read(IStream* stream, T* value) { return ReadValue(stream, value); }
};

template <>
struct Elements<ComPtr<IUnknown>> {
  using Identity = IUnknown*;
  static constexpr uint32_t kLeastBytes = kObjectRecordBytes;

  // COM promises the same pointer for an object only when it is asked for IUnknown, so two
  // interfaces of one object count as one here. The key holds no reference: it stays valid because
  // the item in the list keeps the object alive.
  static IUnknown* IdentityOf(IUnknown* object) { return query<IUnknown>(object).Get(); }
  static bool Equal(IUnknown* a, IUnknown* b) { return EqualObjects(a, b); }
  static HRESULT Copy(IUnknown* object, ComPtr<IUnknown>* copy) { return CloneOrShare(object, copy->Out()); }
  static HRESULT Write(IStream* stream, IUnknown* object, bool clearDirty) {
    return SaveObject(object, stream, clearDirty);
  }
  static HRESULT Read(IStream* stream, ComPtr<IUnknown>* object) { return LoadObject(stream, object->Out()); }
};

template <class Interface, bool kIsSet>
class List : public StorableValue<List<Interface, kIsSet>, Interface> {
  using T = typename Interface::Element;
  using Traits = Elements<T>;

 public:
  static constexpr Guid kClassId = Interface::kClass;

  // A set denies the interfaces of IPersistStream, although it shares Load and Save with the
  // arrays.
  bool Answers(const Guid& iid) override { return !kIsSet || std::ranges::count(IPersistStream::kIids, iid) == 0; }

  int32_t Count() noexcept override { return static_cast<int32_t>(m_items.size()); }
  std::span<const T> Items() noexcept override { return m_items; }

  HRESULT Get(int32_t index, T* value) noexcept override {
    return index >= 0 && index < Count() ? HandOut(m_items[index], value) : E_INVALIDARG;
  }

  HRESULT Add(const T& value) noexcept override { return Insert(-1, value); }

  HRESULT Insert(int32_t index, const T& value) noexcept override {
    if (index < -1 || index > Count()) return E_INVALIDARG;
    return Guarded([&] {
      // One call both looks for the identity and records it. An array skips it, so its duplicates
      // are kept.
      if (kIsSet && !m_members.insert(Traits::IdentityOf(value)).second) return S_FALSE;
      m_items.insert(index < 0 ? m_items.end() : m_items.begin() + index, value);
      return S_OK;
    });
  }

  HRESULT Put(int32_t index, const T& value) noexcept override {
    if (index < 0) return E_INVALIDARG;
    // A set gets no gaps. With 3 items, Put at 3 appends and Put at 5 gives E_INVALIDARG, as
    // Insert allows no index above the count; an array would grow to 6, with empty elements at 3
    // and 4.
    if (kIsSet && index >= Count()) return Insert(index, value);
    return Guarded([&] {
      // `value` may lie in the list, which is about to grow.
      T copy = value;
      // The new identity goes in before the old one goes out, so a duplicate leaves the set
      // untouched. Putting an element where it already stands therefore gives S_FALSE, too.
      if (kIsSet && !m_members.insert(Traits::IdentityOf(copy)).second) return S_FALSE;
      if (index >= Count()) m_items.resize(static_cast<size_t>(index) + 1);
      // Has to come before the assignment, which may release the object whose identity is needed
      // here.
      if (kIsSet) m_members.erase(Traits::IdentityOf(m_items[index]));
      m_items[index] = std::move(copy);
      return S_OK;
    });
  }

  HRESULT Remove(int32_t index) noexcept override {
    if (index < 0 || index >= Count()) return E_INVALIDARG;
    // The identity is asked for while the item still holds its object.
    if (kIsSet) m_members.erase(Traits::IdentityOf(m_items[index]));
    m_items.erase(m_items.begin() + index);
    return S_OK;
  }

  void RemoveAll() noexcept override {
    m_members.clear();
    m_items.clear();
  }

  bool Contains(const T& value) noexcept override {
    const auto& identity = Traits::IdentityOf(value);
    if (kIsSet) return m_members.contains(identity);
    // Compares identities, so among objects only the very same one is found, not an equal one.
    return std::ranges::any_of(m_items, [&](const T& item) { return Traits::IdentityOf(item) == identity; });
  }

  HRESULT Load(IStream* stream) noexcept override {
    int32_t count = 0;
    RETURN_IF_FAILED(ReadCount(stream, Traits::kLeastBytes, &count));
    return Guarded([&] {
      // Read aside, so that a failure halfway leaves the old content in place. The vector grows
      // with what is actually read, not by the stated count.
      std::vector<T> items;
      while (count-- > 0) RETURN_IF_FAILED(Traits::Read(stream, &items.emplace_back()));
      return Become(std::move(items));
    });
  }

  HRESULT Save(IStream* stream, bool clearDirty) noexcept override {
    // Load expects the same order: the count first, then the elements.
    RETURN_IF_FAILED(WriteValue(stream, Count()));
    for (const T& item : m_items) RETURN_IF_FAILED(Traits::Write(stream, item, clearDirty));
    return S_OK;
  }

  HRESULT CopyFrom(const List& other) {
    std::vector<T> items;
    items.reserve(other.m_items.size());
    // Objects may be cloned here and then have new identities, which is why Become gathers them
    // afresh instead of copying the other set's members.
    for (const T& item : other.m_items) RETURN_IF_FAILED(Traits::Copy(item, &items.emplace_back()));
    return Become(std::move(items));
  }

  // Order counts, even in sets: a, b does not equal b, a.
  bool Equals(const List& other) const { return std::ranges::equal(m_items, other.m_items, Traits::Equal); }

 private:
  using Members = std::unordered_set<typename Traits::Identity>;

  HRESULT Become(std::vector<T> items) {
    // Filled before either field is touched, so that running out of memory here leaves the list as
    // it was.
    Members members;
    if (kIsSet) {
      for (const T& item : items) members.insert(Traits::IdentityOf(item));
    }
    m_members = std::move(members);
    m_items = std::move(items);
    return S_OK;
  }

  std::vector<T> m_items;
  // Filled in sets only.
  Members m_members;
};

template <class Interface>
constexpr ClassInfo ArrayClass(const char* name, const char* xmlType) {
  return {Interface::kClass, name, nullptr, xmlType, true, CreateInstanceOf<List<Interface, false>>};
}

template <class Interface>
constexpr ClassInfo SetClass(const char* name) {
  return {Interface::kClass, name, nullptr, nullptr, false, CreateInstanceOf<List<Interface, true>>};
}

constexpr ClassInfo kCollectionClasses[] = {
    ArrayClass<ILongArray>("LongArray", "ArrayOfInt"),
    ArrayClass<ILongLongArray>("LongLongArray", "ArrayOfLong"),
    ArrayClass<IStringArray>("StringArray", "ArrayOfString"),
    ArrayClass<IObjectArray>("ObjectArray", "ArrayOfObject"),
    SetClass<IObjectSet>("ObjectSet"),
    SetClass<IGuidSet>("GuidSet"),
};
const ClassRegistration kCollectionRegistration(kCollectionClasses);

}  // namespace

}  // namespace kelvo
