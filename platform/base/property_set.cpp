/*
 * Keeps named values in a vector in the order of their first setting and finds them through
 * PlaceOf, on which reading, setting, removing and comparing by name rest. A small set is searched
 * item by item; once more than 64 items stand outside the hash index, ExtendIndex takes them all
 * in. The index thus covers the front of the vector, and the tail behind it is still walked. Save
 * and Load pass the items through a stream, and CopyFrom copies them by way of CopyDeeply.
 */
#include "base/property_set.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "base/text.h"
#include "com/class_table.h"
#include "com/storable_value.h"

namespace kelvo {

namespace {

// Objects go through CloneOrShare, also those inside arrays of objects or variants, which are
// walked recursively; other values are simply assigned. The target is written last, so `value` and
// `copy` may be the same variant, as in the calls here, and a failure leaves it as it was.
HRESULT CopyDeeply(const Variant& value, Variant* copy) {
  if (value.Type() == VT_UNKNOWN) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(CloneOrShare(value.Object(), object.Out()));
    *copy = object;
  } else if (value.Type() == (VT_ARRAY | VT_UNKNOWN) || value.Type() == (VT_ARRAY | VT_VARIANT)) {
    const SafeArray source = value.Array();
    SafeArray array(source.ElementType());
    for (Variant item : source.Items()) {
      RETURN_IF_FAILED(CopyDeeply(item, &item));
      RETURN_IF_FAILED(array.Add(item));
    }
    *copy = array;
  } else {
    *copy = value;
  }
  return S_OK;
}

class PropertySet : public StorableValue<PropertySet, IPropertySet> {
 public:
  static constexpr Guid kClassId = kPropertySetClass;

  HRESULT GetProperty(std::string_view name, Variant* value) noexcept override {
    if (!value) return E_POINTER;
    const Variant* found = Find(name);
    *value = found ? *found : Variant();
    return found ? S_OK : E_FAIL;
  }

  HRESULT SetProperty(std::string_view name, const Variant& value) noexcept override {
    if (const size_t place = PlaceOf(name); place != kAbsent) {
      m_items[place].value = value;
      return S_OK;
    }
    // Growing the containers can throw, and an exception that left this noexcept method would end
    // the process.
    return Guarded([&] {
      if (m_items.empty()) m_items.reserve(kFirstCapacity);
      m_items.push_back({String(name), value});
      ExtendIndex();
      return S_OK;
    });
  }

  HRESULT RemoveProperty(std::string_view name) noexcept override {
    const size_t place = PlaceOf(name);
    if (place == kAbsent) return S_OK;
    if (const auto entry = m_index.find(name); entry != m_index.end()) m_index.erase(entry);
    // Items behind the removed one move up, and their places must follow: with place 2 removed, 5
    // becomes 4 and 1 stays.
    for (auto& [other, otherPlace] : m_index) otherPlace -= otherPlace > place;
    m_items.erase(m_items.begin() + static_cast<ptrdiff_t>(place));
    return S_OK;
  }

  void RemoveAll() noexcept override {
    m_index.clear();
    m_items.clear();
  }

  int32_t Count() noexcept override { return static_cast<int32_t>(m_items.size()); }

  HRESULT GetAt(int32_t index, String* name, Variant* value) noexcept override {
    if (index < 0 || index >= Count()) return E_INVALIDARG;
    if (value) *value = m_items[index].value;
    return name ? HandOut(m_items[index].name, name) : S_OK;
  }

  const Variant* Find(std::string_view name) noexcept override {
    const size_t place = PlaceOf(name);
    return place == kAbsent ? nullptr : &m_items[place].value;
  }

  std::span<const NamedValue> Items() noexcept override { return m_items; }

  HRESULT Load(IStream* stream) noexcept override {
    int32_t count = 0;
    RETURN_IF_FAILED(ReadCount(stream, sizeof(int32_t) + sizeof(VARTYPE), &count));
    // The old items go only once the count has been read. A failure after that leaves the items
    // read so far. A name that comes twice keeps its first place and takes the last value.
    RemoveAll();
    for (NamedValue item; count > 0; --count) {
      RETURN_IF_FAILED(ReadValue(stream, &item.name));
      RETURN_IF_FAILED(ReadValue(stream, &item.value));
      RETURN_IF_FAILED(SetProperty(item.name, item.value));
    }
    return S_OK;
  }

  HRESULT Save(IStream* stream, bool) noexcept override {
    RETURN_IF_FAILED(WriteValue(stream, Count()));
    for (const NamedValue& item : m_items) {
      RETURN_IF_FAILED(WriteValue(stream, item.name));
      RETURN_IF_FAILED(WriteValue(stream, item.value));
    }
    return S_OK;
  }

  HRESULT CopyFrom(const PropertySet& other) {
    std::vector<NamedValue> items = other.m_items;
    // Works on a local copy, so that a value that cannot be copied leaves this set unchanged.
    for (NamedValue& item : items) RETURN_IF_FAILED(CopyDeeply(item.value, &item.value));
    m_index = Index(other.m_index);
    m_items = std::move(items);
    return S_OK;
  }

  // In whatever order they were set.
  bool Equals(const PropertySet& other) const {
    // Names are unique within a set, so with equal sizes it is enough to look in one direction.
    return m_items.size() == other.m_items.size() && std::ranges::all_of(m_items, [&](const NamedValue& item) {
             const size_t place = other.PlaceOf(item.name);
             return place != kAbsent && other.m_items[place].value == item.value;
           });
  }

 private:
  using Index = std::unordered_map<String, size_t, NoCaseHash, NoCaseEqual>;
  static constexpr size_t kAbsent = ~size_t{0};
  static constexpr size_t kFirstCapacity = 12;
  // A row's attributes are found faster by looking at each; the index keeps a huge set from taking quadratic time.
  static constexpr size_t kMostUnindexed = 64;

  size_t PlaceOf(std::string_view name) const noexcept {
    if (const auto entry = m_index.empty() ? m_index.end() : m_index.find(name); entry != m_index.end())
      return entry->second;
    for (size_t place = m_index.size(); place < m_items.size(); ++place) {
      if (EqualNoCase(m_items[place].name, name)) return place;
    }
    return kAbsent;
  }

  void ExtendIndex() {
    // The tail stays at 64 items or fewer. When a set only grows, the 65th item brings all 65 into
    // the index, and the next extension comes at 130.
    if (m_items.size() - m_index.size() <= kMostUnindexed) return;
    for (size_t place = m_index.size(); place < m_items.size(); ++place) m_index.emplace(m_items[place].name, place);
  }

  std::vector<NamedValue> m_items;
  // Holds the first m_index.size() items.
  Index m_index;
};

constexpr ClassInfo kPropertySetClasses[] = {
    {kPropertySetClass, "PropertySet", nullptr, "PropertySet", true, CreateInstanceOf<PropertySet>}};
const ClassRegistration kPropertySetRegistration(kPropertySetClasses);

}  // namespace

HRESULT CreatePropertySet(IPropertySet** set) noexcept {
  if (set) *set = nullptr;
  return Guarded([&] { return Make<PropertySet>().CopyTo(set); });
}

}  // namespace kelvo
