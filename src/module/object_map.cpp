/*
 * Keeps one class factory per class id, and serves factory lookups and class listings from that
 * map. Static registrations fill it while the library loads and pass each class on to the
 * platform's table. Later reads take no lock, so nothing may add a row once other threads look up.
 */
#include "module/object_map.h"

#include <map>

namespace orvane {

namespace {

// A row of the map, and the factory of its class. No Object: that would count it among the live ones.
class ClassFactory final : public IClassFactory {
 public:
  explicit ClassFactory(const ObjectMapEntry& entry)
      : m_entry(entry),
        m_progId(String("kelvoCarto.") + entry.identity->name),
        m_info{.id = entry.identity->id,
               .name = entry.identity->name,
               .progId = m_progId.c_str(),
               .xmlType = entry.identity->xmlType,
               .persistable = entry.identity->xmlType != nullptr,
               .create = entry.create} {}

  const ClassInfo& Info() const { return m_info; }

  HRESULT QueryInterface(const Guid& iid, void** object) noexcept override {
    if (!object) return E_POINTER;
    *object = iid == IidOf<IUnknown>() || iid == IidOf<IClassFactory>() ? this : nullptr;
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  uint32_t AddRef() noexcept override { return ++m_references; }
  // Zero deletes nothing, since the map owns the factory.
  uint32_t Release() noexcept override { return --m_references; }

  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** object) noexcept override {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (!outer) return m_entry.create(iid, object);
    // An outer object may ask only for the inner IUnknown. With EntryOf the refusal is
    // CLASS_E_NOAGGREGATION for a class without modes, else E_INVALIDARG.
    if (iid != IidOf<IUnknown>()) return m_entry.aggregationRefusal;
    return Guarded([&] {
      *object = m_entry.aggregate(outer);
      return S_OK;
    });
  }

  HRESULT LockServer(bool lock) noexcept override {
    g_liveObjects += lock ? 1 : -1;
    return S_OK;
  }

 private:
  ObjectMapEntry m_entry;
  // Stands before m_info, which points into this text: members are initialised in the order of
  // declaration.
  String m_progId;
  ClassInfo m_info;
  // The first is the map's.
  std::atomic<uint32_t> m_references{1};
};

// Filled while the library is loaded and only read afterwards. Never destroyed: the platform's table points into it.
std::map<Guid, ClassFactory>& Factories() {
  // Made on first use, because registrations in other files may run before the statics of this
  // one.
  static auto* factories = new std::map<Guid, ClassFactory>;
  return *factories;
}

}  // namespace

ObjectMapRegistration::ObjectMapRegistration(std::span<const ObjectMapEntry> entries) {
  for (const ObjectMapEntry& entry : entries) {
    // A repeated id keeps its first factory. Map nodes do not move, so the address of Info stays
    // valid for the platform's table.
    const ClassFactory& factory = Factories().try_emplace(entry.identity->id, entry).first->second;
    AddClasses({&factory.Info(), 1});
  }
}

IClassFactory* FindClassFactory(const Guid& classId) noexcept {
  const auto found = Factories().find(classId);
  // No reference is added for the caller.
  return found == Factories().end() ? nullptr : &found->second;
}

std::vector<ClassInfo> ServedClasses() {
  std::vector<ClassInfo> classes;
  for (const auto& [id, factory] : Factories()) classes.push_back(factory.Info());
  return classes;
}

}  // namespace orvane
